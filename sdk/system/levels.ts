/** How far a user or a device is trusted. Like the other scales, it compares by number. */
export const TrustLevel = {
  Malicious: -20,
  Untrusted: -10,
  Unknown: 0,
  NewUser: 10,
  NewDevice: 20,
  Known: 30,
  Trusted: 50,
  Self: 100,
} as const;
export type TrustLevel = (typeof TrustLevel)[keyof typeof TrustLevel];

/** A membership with the role `None` blocks its user. */
export const GroupMemberRole = {
  None: 0,
  Reader: 20,
  Writer: 40,
  Admin: 60,
  Owner: 80,
  Founder: 100,
} as const;
export type GroupMemberRole = (typeof GroupMemberRole)[keyof typeof GroupMemberRole];

/** Whether a signer may give this role: only an Admin may, and no more than they have. */
export function mayGrant(signerRole: number, granted: number): boolean {
  return signerRole >= GroupMemberRole.Admin && signerRole >= granted;
}

export const AccessLevel = {
  None: 0,
  Reader: 20,
  Writer: 40,
  Admin: 60,
  Owner: 80,
  Self: 100,
} as const;
/** The names are presets: every whole number between them is a level too. */
export type AccessLevel = number;

export const MIN_ACCESS_LEVEL: AccessLevel = AccessLevel.None;
export const MAX_ACCESS_LEVEL: AccessLevel = AccessLevel.Self;
export const DEFAULT_ACCESS_LEVEL: AccessLevel = AccessLevel.Self;

/** What is no whole number counts as the default, which is the strictest. */
export function resolveAccessLevel(value: unknown): AccessLevel {
  if (typeof value !== 'number' || !Number.isInteger(value)) return DEFAULT_ACCESS_LEVEL;
  return Math.min(Math.max(value, MIN_ACCESS_LEVEL), MAX_ACCESS_LEVEL);
}

export function accessLevelFromGroupRole(role: number): AccessLevel {
  return role === GroupMemberRole.Founder ? AccessLevel.Self : role;
}

export function listAccessLevelPresets(): { value: AccessLevel; label: string }[] {
  return Object.entries(AccessLevel).map(([label, value]) => ({ value, label }));
}

export function getRoleLabel(value: number): string {
  return labelOn(GroupMemberRole, value);
}

export function getAccessLevelLabel(level: AccessLevel): string {
  return labelOn(AccessLevel, level);
}

/** The name of the highest step at or below the value, with "+" for a value above it. */
function labelOn(scale: Readonly<Record<string, number>>, value: number): string {
  const step = Object.entries(scale).findLast(([, stepValue]) => stepValue <= value);
  if (!step) return 'None';
  const [name, stepValue] = step;
  return stepValue === value ? name : `${name}+`;
}
