/** Calls travel here and are answered. A transport has at most one handler on it. */
export const CONTRACT_REQUEST_CHANNEL = 'contractCall';
export const CONTRACT_CALL_RPC = CONTRACT_REQUEST_CHANNEL;

/** Notifications travel back here. Every handler sees every one. */
export const CONTRACT_NOTIFY_CHANNEL = 'contractNotify';
