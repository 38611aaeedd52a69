const MIB = 1024 * 1024;

/** Per message. User-facing texts round the sizes to "10 MB" and "25 MB". */
export const ATTACHMENT_LIMITS = {count: 8, fileBytes: 10 * MIB, totalBytes: 25 * MIB} as const;
