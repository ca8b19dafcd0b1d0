interface WebSocketLike {
  readonly bufferedAmount: number;
  on(event: 'ping', listener: () => void): unknown;
  terminate(): void;
}

/** Either end of an Engine.IO session under Node. Its types call the WebSocket private. */
interface EngineLike {
  readonly transport: object;
  on(event: 'ping', listener: () => void): unknown;
}

// Days of ordinary pings, and a few megabytes of ours.
const MAX_UNREAD_PONGS = 10_000;

/** The libraries answer every ping by themselves, and keep the answers that the peer does not read. */
export function boundUnreadPongs(engine: EngineLike): void {
  const transport: { ws?: WebSocketLike; socket?: WebSocketLike } = engine.transport;
  const webSocket = transport.ws ?? transport.socket;
  if (!webSocket) return;
  let unreadCount = 0;
  const count = () => {
    unreadCount = webSocket.bufferedAmount > 0 ? unreadCount + 1 : 0;
    if (unreadCount > MAX_UNREAD_PONGS) webSocket.terminate();
  };
  webSocket.on('ping', count);
  engine.on('ping', count);
}
