/**
 * Turns a requested invite lifetime into a permitted one, and tells when an invite has run out.
 */
const DAY_MS = 86_400_000;

export const INVITE_EXPIRY = Object.freeze({
  contactDefaultMs: 7 * DAY_MS,
  profileDefaultMs: 365 * DAY_MS,
  groupApproveDefaultMs: 7 * DAY_MS,
  groupOpenDefaultMs: DAY_MS,
  groupMaxMs: 30 * DAY_MS,
  contactMaxMs: 365 * DAY_MS,
});

export function clampInviteExpiry(
  requestedMs: number | null | undefined,
  { defaultMs, maxMs }: { defaultMs: number; maxMs: number },
): number {
  const lifetimeMs = requestedMs ?? defaultMs;
  // Infinity gets the default and not the limit, like zero, negative numbers and NaN.
  return Number.isFinite(lifetimeMs) && lifetimeMs > 0 ? Math.min(lifetimeMs, maxMs) : defaultMs;
}

export function isInviteExpired(
  token: { readonly expiresAt: string },
  now: Date | number = Date.now(),
): boolean {
  // The instant of `expiresAt` itself already counts as expired.
  return Date.parse(token.expiresAt) <= Number(now);
}
