export const LOOPBACK_ADDRESS = '127.0.0.1';

/** The contents of a file travel inside one call. */
export const MAX_MESSAGE_BYTES = 1_000_000_000;

/** The WebSocket library otherwise gives up on a message of some 600 MB, for its many pieces. */
export const WEBSOCKET_LIMITS = { maxPayload: MAX_MESSAGE_BYTES, maxBufferedChunks: 0 };

/** Whether a command-line call means the personal store by this, in place of a group id. */
export function isPersonalStoreName(name: string | null | undefined): boolean {
  return !name || name === 'personal' || name === 'me';
}
