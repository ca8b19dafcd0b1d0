import { getPublicKeyFromObjectSignature } from '../../sdk/crypto/signatures';
import type { GroupMember } from '../../sdk/data/groups/signed-membership';
import { subjectOf } from '../../sdk/data/groups/versions';
import type { Row } from '../../sdk/orm/types';
import { GroupMemberRole } from '../../sdk/system/levels';
import { resultOr } from '../../sdk/util/errors';
import { isPlainObject } from '../../sdk/util/plain-object';
import {
  type Change,
  type ChangePlace,
  compareChanges,
  isWholeRow,
  pathToField,
  takeValue,
} from './change';

/**
 * Picks the changes that count: the latest for the whole row, and for each field the latest after that, whatever their
 * order. In a ranked table it is the latest whole row of each signer: roles decide which of them stands.
 */
export function activeOf(changes: readonly Change[], isRanked = false): Change[] {
  if (changes.length < 2) return [...changes];
  const compare = isRanked ? compareVersions : compareChanges;
  const latestByKey = new Map<string, Change>();
  for (const change of changes) {
    const key = isRanked ? readVersion(change).subject : change.path;
    const rival = latestByKey.get(key);
    if (!rival || compare(change, rival) > 0) latestByKey.set(key, change);
  }
  const latest = [...latestByKey.values()];
  const whole = isRanked ? undefined : wholeRowOf(latest);
  return whole ? latest.filter((change) => compareChanges(change, whole) >= 0) : latest;
}

/**
 * A key for a version of a ranked row: who has signed it, on what, and with what right. Somebody's next version replaces
 * only the last one with the same key.
 */
export function signerAndSubjectOf(row: Row = {}): string {
  const signer = getPublicKeyFromObjectSignature(row);
  if ('groupMemberId' in row) return `${signer} ${subjectOf(row as GroupMember)}`;
  // A Writer may add a dev version, and an app without a selected version, and only an Owner open a group that far.
  const isOwners = Number(row.publicRole) > GroupMemberRole.Admin;
  const isRelease = row.versionTag !== 'dev';
  const selectsVersion = Boolean(row.activePackageVersionId);
  return [signer, isOwners, isRelease, selectsVersion].join(' ');
}

/** A version of a ranked row, as it was written, or a membership as it was read from that. */
type Version = Change | (ChangePlace & Pick<GroupMember, 'role' | 'deleted'>);

/**
 * The one order of a ranked row's versions on every device. Two who change a role while apart date that alike, and
 * anybody can pass on what one of them has signed under a later id. So the one that lets people do less comes last.
 */
export function compareVersions(a: Version, b: Version): number {
  return a.createdAt - b.createdAt || roleIn(b) - roleIn(a) || compareChanges(a, b);
}

/** The role that the version gives its member, or strangers. */
function roleIn(version: Version): number {
  return 'value' in version ? readVersion(version).role : roleOf(version);
}

function roleOf({ deleted, role, publicRole }: Row): number {
  return (!deleted && Number(role ?? publicRole)) || 0;
}

/** What was read of each version. An Admin can sign thousands for one member, and each is compared with all others. */
const readVersions = new WeakMap<Change, { role: number; subject: string }>();

function readVersion(change: Change) {
  const known = readVersions.get(change);
  if (known) return known;
  const row = foldIfPossible([change]) ?? {};
  const version = { role: roleOf(row), subject: signerAndSubjectOf(row) };
  readVersions.set(change, version);
  return version;
}

export function wholeRowOf(active: readonly Change[]): Change | undefined {
  return active.find(isWholeRow);
}

/** Whether `change` adds nothing to `active`: it is among them, or one of them overrules it. */
export function isDominated(change: Change, active: readonly Change[], isRanked = false): boolean {
  if (isRanked) {
    const rivals = active.filter((other) => compareVersions(other, change) >= 0);
    if (rivals.length === 0) return false;
    const { subject } = readVersion(change);
    return rivals.some((other) => readVersion(other).subject === subject);
  }
  return active.some(
    (other) =>
      (isWholeRow(other) || other.path === change.path) && compareChanges(other, change) >= 0,
  );
}

/** Puts the version first that the stored row is: `wholeRowOf` and `fold` go by it. */
export function latestFirst(active: readonly Change[], stored: Row | undefined): Change[] {
  const stands = (change: Change) =>
    stored ? foldIfPossible([change])?.signature === stored.signature : change.op === 'delete';
  return active.length < 2 ? [...active] : [...active].sort((a, b) => +stands(b) - +stands(a));
}

/** The row that a record's active changes make: none without a whole row, or after a delete. */
export function fold(active: readonly Change[]): Row | undefined {
  const whole = wholeRowOf(active);
  if (whole?.op !== 'set') return undefined;
  const row = takeValue(whole);
  if (!isPlainObject(row)) throw new Error(`Change ${whole.changeId} holds no row`);
  for (const change of active) {
    if (change.path === whole.path) continue;
    if (change.value === null) delete row[pathToField(change.path)];
    else row[pathToField(change.path)] = takeValue(change);
  }
  return row;
}

/** The row, or nothing where its changes make none: one record in the recovery queue must not stop work on many. */
export function foldIfPossible(active: readonly Change[]): Row | undefined {
  return resultOr(undefined, () => fold(active));
}
