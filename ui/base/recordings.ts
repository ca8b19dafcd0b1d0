import { Listeners } from '../../sdk/util/listeners';

/** Notified whenever an app starts to record sound or film. */
export const recordingStarted = new Listeners('Listener to recordings failed');

/** Makes each recorder say when it starts: the browser tells only whoever has made it. */
export function followRecordings(): void {
  const { start } = MediaRecorder.prototype;
  MediaRecorder.prototype.start = function (...options) {
    start.apply(this, options);
    recordingStarted.notify();
  };
}
