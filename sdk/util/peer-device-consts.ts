/** What the devices of a network agree on. Times are in milliseconds. */
export const PeerDeviceConsts = Object.freeze({
  MAX_CONNECTIONS: 30,
  RESYNC_INTERVAL: 60_000,
  ELECTION_SETTLE_DELAYS_MS: Object.freeze([10_000, 30_000]),
  NOTIFY_CHANGE_DELAY: 100,
  CHANGES_PAGE_SIZE: 100,
  RETRY_COUNT: 2,
  TIMEOUT_MIN: 3000,
  TIMEOUT_MAX: 30_000,
  NETWORK_INFO_CACHE_TIME: 1000,
  CLOCK_SKEW_TOLERANCE_MS: 300_000,
  CHANGE_TIMESTAMP_TOLERANCE_MS: 600_000,
});

export const CONNECTION_CLOSED_MESSAGE = 'connection has been closed';
