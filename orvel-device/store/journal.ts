/** What a write-ahead log is cut back to after a checkpoint; else it keeps its largest size for good. */
export const JOURNAL_SIZE_LIMIT_BYTES = 64 * 1024 * 1024;
