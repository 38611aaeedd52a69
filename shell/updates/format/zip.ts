/** The part of the ZIP format (PKWARE APPNOTE) that the archive reader and writer share. */

export const LOCAL_HEADER = 0x04034b50;
export const CENTRAL_HEADER = 0x02014b50;
export const EOCD_SIGNATURE = 0x06054b50;

export const LOCAL_HEADER_BYTES = 30;
export const CENTRAL_HEADER_BYTES = 46;
export const EOCD_BYTES = 22;

export const METHOD_STORED = 0;
export const METHOD_DEFLATE = 8;

/** A field holding its maximum defers to a ZIP64 record. */
export const MAX_U16 = 0xffff;
export const MAX_U32 = 0xffffffff;

export const invalidArchive = (reason: string, cause?: unknown) =>
  new Error(`Invalid renderer archive: ${reason}`, {cause});
