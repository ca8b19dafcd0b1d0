/** Asked of the cloud service without arguments. It answers `{ version }`, the newest release. */
export const LATEST_APP_VERSION_RPC = 'getLatestAppVersion';
