/** The part of the ZIP format (PKWARE APPNOTE) that the archive reader and writer share. */
export const ZIP = {
  LOCAL_HEADER: 0x04034b50,
  CENTRAL_HEADER: 0x02014b50,
  EOCD_SIGNATURE: 0x06054b50,

  LOCAL_HEADER_BYTES: 30,
  CENTRAL_HEADER_BYTES: 46,
  EOCD_BYTES: 22,

  METHOD_STORED: 0,
  METHOD_DEFLATE: 8,

  /** A field holding its maximum defers to a ZIP64 record. */
  MAX_U16: 0xffff,
  MAX_U32: 0xffffffff,
} as const;

export const invalidArchive = (reason: string, cause?: unknown) =>
  new Error(`Invalid renderer archive: ${reason}`, {cause});
