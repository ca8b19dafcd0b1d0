/** Offered to callers that split their data for a device connection. */
export const DEFAULT_MAX_CHUNK_SIZE = 1024 * 1024;

/** The traffic of one link, counted as it is on the wire. */
export interface SocketStats {
  bytesSent: number;
  bytesReceived: number;
  messagesSent: number;
  messagesReceived: number;
  startTime: number;
  lastSampleTime: number;
  lastSampleBytesSent: number;
  lastSampleBytesReceived: number;
}

export function createSocketStats(): SocketStats {
  const now = Date.now();
  return {
    bytesSent: 0,
    bytesReceived: 0,
    messagesSent: 0,
    messagesReceived: 0,
    startTime: now,
    lastSampleTime: now,
    lastSampleBytesSent: 0,
    lastSampleBytesReceived: 0,
  };
}
