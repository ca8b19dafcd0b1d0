import { Worker } from 'node:worker_threads';

const CHECKS = 4;
const WATCH = `
  const { beats, checkMs, checks } = require('node:worker_threads').workerData;
  let last;
  let missed = 0;
  setInterval(() => {
    missed = beats[0] === last ? missed + 1 : 0;
    last = beats[0];
    if (missed >= checks) process.kill(process.pid, 'SIGKILL');
  }, checkMs);
`;

/** Ends the process once its event loop has stood still for that long: the WebRTC library can lock up for good. */
export function endWhenStuck(limitMs = 20_000): void {
  const checkMs = limitMs / CHECKS;
  const beats = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  setInterval(() => beats[0]!++, checkMs / 2).unref();
  const workerData = { beats, checkMs, checks: CHECKS };
  new Worker(WATCH, { eval: true, workerData }).unref();
}
