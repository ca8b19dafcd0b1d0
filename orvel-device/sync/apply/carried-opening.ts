import { signedByKey } from '../../../sdk/crypto/signatures';
import { authorityOf } from '../../../sdk/data/authority/authority';
import { type Group, Groups, groupsTableName } from '../../../sdk/data/groups/groups';
import { membershipOf } from '../../../sdk/data/groups/members';
import { hasLeft } from '../../../sdk/data/groups/membership';
import { opened, openingsAmong } from '../../../sdk/data/groups/public-role';
import { isSignedUnaskedAfter, timeOfTakingBack } from '../../../sdk/data/signing/signed-after';
import { isSignedByUser } from '../../../sdk/data/users/signing';
import { UNASKED } from '../../../sdk/orm/unasked';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { textToValue } from '../../store/change';
import { HELD } from '../../store/change-log';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';

const VERSIONS = `SELECT appliedAt, value FROM ChangeTrackingV2
  WHERE tableName = '${groupsTableName}' AND recordId = ? AND value IS NOT NULL
    AND coalesce(supersededAt, 0) <> ${HELD} ORDER BY appliedAt`;
const NEVER = Number.POSITIVE_INFINITY;

interface Version {
  readonly row: Group;
  /** When it came to this store, or was signed here. */
  readonly appliedAt: number;
  /** When this store heard that others had taken the role of an Admin from its signer. */
  readonly voidSince: number;
}

/**
 * Whoever changes the name of a group signs for how far it is open to strangers too, and decides nothing about that.
 * Others may have closed it by then, or removed the Admin who had opened it and would read on as a stranger. So once this
 * device hears of that, its user's word leaves the group only as far open as somebody has decided who still has a say.
 */
export async function takeBackCarriedOpening(context: SyncContext): Promise<void> {
  const { dataContext } = context;
  const groups = Groups(dataContext);
  const stored = await groups.get(dataContext.dataContextId);
  if (!stored?.publicRole) return;

  const versions = await versionsOf(context, stored.groupId);
  const me = await dataContext.userContext.getMe();
  const ownVersions = versions.filter(({ row }) => isSignedByUser(row, me));
  const carried = carriedOn(ownVersions, versions);
  const own = latestOf(ownVersions);
  if (!own?.publicRole || !carried.has(own)) return;
  const counts = ({ row, appliedAt, voidSince }: Version) =>
    !isLater(row, own) && (row.publicRole ? voidSince === NEVER : appliedAt < voidSince);
  const decisions = openingsAmong(versions.filter(counts).map(({ row }) => row));
  const decision = decisions.findLast((row) => !carried.has(row));
  if ((decision?.publicRole ?? GroupMemberRole.None) >= own.publicRole) return;
  const closed = opened(own, decision);
  if (own.signature === stored.signature) await groups.signAndSave(closed, UNASKED);
  else await groups.signBeneath(closed, timeOfTakingBack(own)); // or others would take it for a decision
}

async function versionsOf(context: SyncContext, groupId: string): Promise<Version[]> {
  const changes = context.store.db.allSync<{ appliedAt: number; value: string }>(VERSIONS, [
    groupId,
  ]);
  const voidSinceByKey = new Map<string, number>();
  const versions: Version[] = [];
  for (const { appliedAt, value } of changes) {
    const row = textToValue(value) as Group;
    const key = signedByKey(row) ?? '';
    const voidSince = voidSinceByKey.get(key) ?? (await whenRoleWasTaken(context, key));
    voidSinceByKey.set(key, voidSince);
    versions.push({ row, appliedAt, voidSince });
  }
  return versions;
}

/** Never from whoever is an Admin still, under whatever key, or has left by their own word. */
async function whenRoleWasTaken(
  { dataContext, store }: SyncContext,
  publicKey: string,
): Promise<number> {
  const known = await MembershipVersions.of(store);
  const { roles, signersByKey } = await authorityOf(dataContext);
  const userIds = [...(known.userIdsByKey.get(publicKey) ?? [])];
  const held = [signersByKey.get(publicKey)?.signerRole, ...userIds.map((id) => roles.get(id))];
  if (held.some((role = GroupMemberRole.None) => role >= GroupMemberRole.Admin)) return NEVER;
  const times: number[] = [];
  for (const userId of userIds) {
    const member = await membershipOf(dataContext, userId);
    if (!member || hasLeft(member)) continue;
    times.push(
      ...known.standing(member).map(({ changeId }) => store.log.signedRowCameAt(changeId)),
    );
  }
  return Math.min(NEVER, ...times);
}

/** Those that only say what stood here when they were signed, whatever has come since, or that the program has signed. */
function carriedOn(ownVersions: readonly Version[], versions: readonly Version[]): Set<Group> {
  const isCarriedOn = ({ row, appliedAt }: Version) => {
    if (!row.publicRole) return false;
    const known = versions.filter((it) => it.appliedAt < appliedAt && it.voidSince > appliedAt);
    const isByProgram = versions.some((it) => isSignedUnaskedAfter(it.row, row));
    return isByProgram || latestOf(known)?.publicRole === row.publicRole;
  };
  return new Set(ownVersions.filter(isCarriedOn).map(({ row }) => row));
}

function latestOf(versions: readonly Version[]): Group | undefined {
  let latest: Group | undefined;
  for (const { row } of versions) if (isLater(row, latest)) latest = row;
  return latest;
}

function isLater(row: Group, other: Group | undefined): boolean {
  return (row.signedAt ?? 0) > (other?.signedAt ?? 0);
}
