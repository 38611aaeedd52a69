const MIB = 1024 * 1024;

/** Limits on one snapshot: file count, bytes per file and total bytes. */
export const LIMITS = Object.freeze({files: 100_000, fileBytes: 32 * MIB, totalBytes: 256 * MIB});

export const CHANGED = "This checkout changed since review. Refresh the Git snapshot before exporting.";
export const UNREADABLE = "Some source files could not be reviewed safely. Refresh the Git snapshot.";
