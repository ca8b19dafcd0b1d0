export const LOOPBACK_ADDRESS = '127.0.0.1';

/** The contents of a file travel inside one call. */
export const MAX_MESSAGE_BYTES = 1_000_000_000;

/** The WebSocket library otherwise gives up on a message of some 600 MB, for its many pieces. */
export const WEBSOCKET_LIMITS = { maxPayload: MAX_MESSAGE_BYTES, maxBufferedChunks: 0 };

/** Where a command-line call takes a group id, these stand for the personal store. */
export function isPersonalStoreName(name: string | null | undefined): boolean {
  return !name || name === 'personal' || name === 'me';
}
