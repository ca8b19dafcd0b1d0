/** Thrown when this machine can't show a window. The message tells its user why, in one sentence. */
export class NoWindowError extends Error {
  constructor(reason: string) {
    super(`Orvel runs without its window: ${reason}.`);
  }
}
