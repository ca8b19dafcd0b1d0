interface Signed {
  readonly signedAt?: number;
}

/**
 * Why a row was signed shows by how long after an earlier version it is dated. A field could not tell it: a device
 * on an earlier release checks the signature over the fields that it knows, and would refuse the row. Any other
 * date is that of a decision made then.
 */
const SIGNED_AFTER_MS = {
  /** By the program, to sign it again or to take it back. This is what `UNASKED` comes to. */
  unasked: 1,
  /** For what others had given beside an invite that has come to nothing. */
  givenBack: 50,
  /** The same as the next, by a device that knows of that other invite only by its row. Whichever knows more corrects it. */
  letInForNow: 300,
  /** For what the user had given by another invite than that. It is a grant like the one that it repeats. */
  letInAgain: 400,
  /** For the user's own word on a guest of an Admin who is none any more: the guest stays, whatever comes of an invite. */
  keptGuest: 450,
  /** For a removal that the program signs again. It comes before any change of what it ends. */
  renewedRemoval: 500,
  /**
   * By a person who changes what they saw, such as a role or a description. It yields to what others have decided
   * since, and not to what the program signs again.
   */
  change: 1000,
} as const;

/**
 * An open link decides on nobody. So what it gives is dated this much earlier, before all that anybody has decided, and yields
 * to that, whenever this device hears of it.
 */
const LINKS_EARLIER_MS = 1_750_000_000_000;
/** Another role for whoever came by a link is dated so much later, after what any other link gives. */
const ROLES_AFTER_LINKS_MS = 800_000_000_000;
/** Earlier than anything that was decided. */
const FIRST_DAY = Date.UTC(2026, 0, 1);

/** More changes that follow each other apart from everybody are not looked for. */
const MAX_CHANGES = 10;
/** So often may the program have signed either version again. */
const MAX_RENEWALS = 10;

export function isSignedUnaskedAfter(earlier: Signed, later: Signed): boolean {
  return earlier.signedAt === (later.signedAt ?? 0) - SIGNED_AFTER_MS.unasked;
}

/** The same, also if that was done several times. */
export function isRenewalOf({ signedAt: earlier = 0 }: Signed, { signedAt = 0 }: Signed): boolean {
  return signedAt > earlier && signedAt <= earlier + MAX_RENEWALS;
}

export function isGivenBackAfter(earlier: Signed, later: Signed): boolean {
  return earlier.signedAt === (later.signedAt ?? 0) - SIGNED_AFTER_MS.givenBack;
}

/** Whether the later one says what is left of the earlier, which has come to nothing. */
export function isTakenBackBy(earlier: Signed, later: Signed): boolean {
  return isSignedUnaskedAfter(earlier, later) || isGivenBackAfter(earlier, later);
}

/** Whether the program has signed the later one by itself, because of the earlier. */
export function isSignedByProgramAfter(earlier: Signed, later: Signed): boolean {
  const passedMs = (later.signedAt ?? 0) - (earlier.signedAt ?? 0);
  const { givenBack, renewedRemoval } = SIGNED_AFTER_MS;
  return isRenewalOf(earlier, later) || passedMs === givenBack || passedMs === renewedRemoval;
}

/** For what the program signs by itself: see `UNASKED`. */
export function timeOfTakingBack({ signedAt = 0 }: Signed): number {
  return signedAt + SIGNED_AFTER_MS.unasked;
}

export function timeOfGivingBack({ signedAt = 0 }: Signed): number {
  return signedAt + SIGNED_AFTER_MS.givenBack;
}

export function timeOfLettingInAgain({ signedAt = 0 }: Signed): number {
  return signedAt + SIGNED_AFTER_MS.letInAgain;
}

export function timeOfLettingInForNow({ signedAt = 0 }: Signed): number {
  return signedAt + SIGNED_AFTER_MS.letInForNow;
}

/** For the same as `letInForNow`, with all that is known. */
export function timeOfCorrecting({ signedAt = 0 }: Signed): number {
  return timeOfLettingInAgain({ signedAt: signedAt - SIGNED_AFTER_MS.letInForNow });
}

export function timeOfKeepingGuest({ signedAt = 0 }: Signed): number {
  return signedAt + SIGNED_AFTER_MS.keptGuest;
}

/** For what an open link gives at `now`. */
export function timeByLink(now: number): number {
  return Math.floor(now) - LINKS_EARLIER_MS;
}

/** Whether an open link has given it, or it changes or ends what one has given. */
export function isByLink({ signedAt = 0 }: Signed): boolean {
  return signedAt < FIRST_DAY && signedAt > FIRST_DAY - LINKS_EARLIER_MS;
}

/** Whether an open link has given it, and nobody has changed it. */
export function isGivenByLink({ signedAt = 0 }: Signed): boolean {
  return isByLink({ signedAt }) && timeAmongLinks(signedAt) === signedAt;
}

/** When it was said, which for what an open link gives is not its date. */
export function timeSaid({ signedAt = 0 }: Signed): number {
  return isByLink({ signedAt }) ? timeAmongLinks(signedAt) + LINKS_EARLIER_MS : signedAt;
}

/** Of what an open link gives, or of a change of that: as if it were dated soon after it. */
function timeAmongLinks(signedAt: number): number {
  const firstChange = FIRST_DAY - LINKS_EARLIER_MS + ROLES_AFTER_LINKS_MS;
  const isChange = isByLink({ signedAt }) && signedAt >= firstChange;
  return isChange ? signedAt - ROLES_AFTER_LINKS_MS : signedAt;
}

/**
 * For what a person decides at `now`: that, or the next moment at which it does not seem to follow any of the others. If
 * there is none within a second, somebody has seen to that.
 */
export function timeOfDecision(now: number, others: readonly Signed[]): number {
  const earliest = Math.ceil(now);
  for (let signedAt = earliest; signedAt < earliest + 1000; signedAt++) {
    const seemsToFollow = (earlier: Signed) =>
      isTakenBackBy(earlier, { signedAt }) || isTimeOfChangeTo(earlier.signedAt ?? 0, signedAt);
    if (!others.some(seemsToFollow)) return signedAt;
  }
  return earliest + 1; // `earliest` may come just after the latest version, like what the program signs
}

/** For a removal that another role has undone unheard, and that an Admin's device signs again. */
export function timeOfRenewedRemoval({ signedAt = 0 }: Signed): number {
  return signedAt + SIGNED_AFTER_MS.renewedRemoval;
}

/** It comes after the others, too. */
export function timeOfChangeTo(changed: Signed, ...others: readonly Signed[]): number {
  if (isByLink(changed)) {
    // Also then it yields to what anybody has decided on the member.
    const saidAt = timeOfChangeTo({ signedAt: timeSaid(changed) }, ...others);
    return saidAt - LINKS_EARLIER_MS + ROLES_AFTER_LINKS_MS;
  }
  const latest = Math.max(...[changed, ...others].map(({ signedAt = 0 }) => signedAt));
  const changedAt = latest + SIGNED_AFTER_MS.change;
  const now = Date.now(); // what was seen may come from a clock that is ahead of it
  return now > latest ? Math.min(changedAt, now) : changedAt;
}

/**
 * When all changes of a version are over that was signed under a clock ahead of ours, or 0 for any other. They are dated
 * after it, and so perhaps after what is decided now by somebody who has yet to hear of them.
 */
export function timeAfterChangesTo({ signedAt = 0 }: Signed): number {
  const isAhead = signedAt > Date.now() + SIGNED_AFTER_MS.change; // our own two clocks may be nearly as far apart
  return isAhead ? signedAt + (MAX_CHANGES + 1) * SIGNED_AFTER_MS.change : 0;
}

/** Whether a person has changed the earlier one. They may also have followed the appointment of another Admin. */
export function isChangeOf({ signedAt: earlier = 0 }: Signed, { signedAt = 0 }: Signed): boolean {
  return timeAmongLinks(signedAt) === timeAmongLinks(earlier) + SIGNED_AFTER_MS.change;
}

/** Whether a person has changed the very version that `end` has taken back. */
export function isChangeOfTakenBack(
  { signedAt: endedAt = 0 }: Signed,
  { signedAt = 0 }: Signed,
): boolean {
  const changed = { signedAt: timeAmongLinks(signedAt) - SIGNED_AFTER_MS.change };
  return isTakenBackBy(changed, { signedAt: timeAmongLinks(endedAt) });
}

/** Whether the date is that of a change to what was signed at `seenAt`, or to such a change. */
export function isTimeOfChangeTo(seenAt: number, signedAt: number): boolean {
  const passedMs = timeSaid({ signedAt }) - timeSaid({ signedAt: seenAt }) + MAX_RENEWALS;
  const changes = Math.floor(passedMs / SIGNED_AFTER_MS.change);
  const renewals = passedMs % SIGNED_AFTER_MS.change;
  return changes >= 1 && changes <= MAX_CHANGES && renewals < 2 * MAX_RENEWALS;
}
