/*
 * Turns a socket's running byte and message counters into totals and rates. The recent rates are
 * measured against a baseline kept in the same `SocketStats` object, so one caller's sample can
 * change what the next caller sees.
 */
import type { SocketStats } from './wire/socket-stats';

/** Rates are in bytes a second. */
export interface ConnectionStats {
  bytesSent: number;
  bytesReceived: number;
  messagesSent: number;
  messagesReceived: number;
  elapsedMs: number;
  avgSendRate: number;
  avgReceiveRate: number;
  sendRate: number;
  receiveRate: number;
  sendRateMBps: number;
  receiveRateMBps: number;
}

const SAMPLE_WINDOW_MS = 10_000;
const MIB = 1024 * 1024;

/** The totals, and the rates since the last sample. A window that is over starts anew. */
export function sampleConnectionStats(stats: SocketStats): ConnectionStats {
  const { bytesSent, bytesReceived, messagesSent, messagesReceived } = stats;
  const now = Date.now();
  const elapsedMs = now - stats.startTime;
  const windowMs = now - stats.lastSampleTime;
  const sendRate = perSecond(bytesSent - stats.lastSampleBytesSent, windowMs);
  const receiveRate = perSecond(bytesReceived - stats.lastSampleBytesReceived, windowMs);
  // The rates above have to be worked out before the baseline moves, or they would come out as
  // zero. A younger baseline stays, so frequent callers don't shrink each other's window.
  if (windowMs >= SAMPLE_WINDOW_MS) {
    stats.lastSampleTime = now;
    stats.lastSampleBytesSent = bytesSent;
    stats.lastSampleBytesReceived = bytesReceived;
  }
  return {
    bytesSent,
    bytesReceived,
    messagesSent,
    messagesReceived,
    elapsedMs,
    avgSendRate: perSecond(bytesSent, elapsedMs),
    avgReceiveRate: perSecond(bytesReceived, elapsedMs),
    sendRate,
    receiveRate,
    sendRateMBps: sendRate / MIB,
    receiveRateMBps: receiveRate / MIB,
  };
}

function perSecond(bytes: number, ms: number): number {
  // A sample in the same millisecond as its baseline gives 0, not `NaN` or `Infinity`.
  return ms > 0 ? bytes / (ms / 1000) : 0;
}
