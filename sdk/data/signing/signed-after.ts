interface Signed {
  readonly signedAt?: number;
}

// Of an app's row and its releases, the latest stands. So what must yield to a decision that others have made meanwhile is
// dated soon after the version that it replaces.

/** So often may the program have signed a version again. */
const MAX_RENEWALS = 10;
const CHANGED_AFTER_MS = 1000;

/** Whether the program has signed the later one by itself, perhaps several times. */
export function isRenewalOf({ signedAt: earlier = 0 }: Signed, { signedAt = 0 }: Signed): boolean {
  return signedAt > earlier && signedAt <= earlier + MAX_RENEWALS;
}

/** For a person who changes no more than the description of what they saw. It does not yield to what the program signs. */
export function timeOfChangeTo({ signedAt = 0 }: Signed): number {
  const now = Date.now(); // what was seen may come from a clock that is ahead of it
  return now > signedAt ? Math.min(signedAt + CHANGED_AFTER_MS, now) : signedAt + CHANGED_AFTER_MS;
}
