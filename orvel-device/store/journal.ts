/** A checkpoint cuts a longer write-ahead log to this. It would keep its largest size for good. */
export const JOURNAL_SIZE_LIMIT_BYTES = 64 * 1024 * 1024;
