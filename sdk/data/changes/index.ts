export * from './change-record';
export * from './change-tracking-table';
export * from './count-changes';
export * from './device-sync-infos';
export * from './recovery-entry';
export * from './recovery-queue-table';
