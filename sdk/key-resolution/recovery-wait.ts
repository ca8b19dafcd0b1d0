import { claimToText, type KeyClaim, type KeyResolution } from '../data/key-resolutions';
import { environmentDelayMs } from '../util/environment';
import { unrefTimer } from '../util/timers';

export const DEFAULT_RECOVERY_DELAY_MS = 3 * 24 * 60 * 60 * 1000;

/** A timer set for longer fires at once. The check that it starts sets the next one. */
const MAX_TIMER_MS = 2 ** 31 - 1;

const timersByClaim = new Map<string, ReturnType<typeof setTimeout>>();

/** How long the holder of the key on record has to contest a recovery. */
export function recoveryDelayMs(): number {
  return environmentDelayMs('ORVEL_RECOVERY_DELAY_MS') ?? DEFAULT_RECOVERY_DELAY_MS;
}

/** The end of the waiting time, in milliseconds since the epoch. Not a number when the row's time cannot be read. */
export function recoveryReadyAt({ firstSeenAt, listedSince }: KeyResolution): number {
  return Date.parse(listedSince ?? firstSeenAt) + recoveryDelayMs();
}

export function isRecoveryDue(resolution: KeyResolution): boolean {
  return !resolution.contested && Date.now() >= recoveryReadyAt(resolution);
}

/** Runs `check` when the wait is over, or `intervalMs` is, in place of the claim's earlier timer. */
export function startRecoveryTimer(
  claim: KeyClaim,
  resolution: KeyResolution,
  check: () => Promise<unknown>,
  intervalMs = MAX_TIMER_MS,
): void {
  cancelRecoveryTimer(claim);
  const waitMs = Math.max(0, recoveryReadyAt(resolution) - Date.now());
  if (Number.isNaN(waitMs)) return;
  const fire = () => {
    timersByClaim.delete(claimToText(claim));
    if (claim.dataContext.userContext.disposed) return;
    check().catch((error) => console.error(`Recovery check failed for ${claim.userId}`, error));
  };
  const timer = unrefTimer(setTimeout(fire, Math.min(waitMs, intervalMs)));
  timersByClaim.set(claimToText(claim), timer);
}

export function cancelRecoveryTimer(claim: KeyClaim): void {
  clearTimeout(timersByClaim.get(claimToText(claim)));
  timersByClaim.delete(claimToText(claim));
}
