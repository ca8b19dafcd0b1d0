import type { DataContext } from '../../../sdk/context/data-context';
import { signedByKey } from '../../../sdk/crypto/signatures';
import { authorityOf } from '../../../sdk/data/authority/authority';
import type { Roles } from '../../../sdk/data/authority/valid-versions';
import { signForOthers } from '../../../sdk/data/groups/approvals';
import { Groups } from '../../../sdk/data/groups/groups';
import { type GroupMember, GroupMembers, membershipOf } from '../../../sdk/data/groups/members';
import { ENDED_MEMBERSHIPS, hasLeft, isOver } from '../../../sdk/data/groups/membership';
import { opened, takeBackPublicRole } from '../../../sdk/data/groups/public-role';
import { pastVersionsOf, versionsSourceOf } from '../../../sdk/data/groups/versions-source';
import { Packages } from '../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import type { SignedRow } from '../../../sdk/data/signing/signed-save';
import type { Table } from '../../../sdk/orm/table/table';
import type { SaveOptions } from '../../../sdk/orm/types';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { pausingEvery } from '../../../sdk/util/timers';
import { deletedAt } from '../../store/past-versions';
import type { TrackedStore } from '../../store/tracked-store';
import type { SyncContext } from '../context';
import { MembershipVersions } from './membership-versions';
import { Memberships } from './memberships';

/** An Admin can have added thousands. */
const ROWS_IN_A_TURN = 10;

/** Under whom each store was looked through last: the same for as long as no row is written that has a say in it. */
const latestLeaders = new WeakMap<TrackedStore, Roles>();

/**
 * Whoever leaves ends by that what they had signed for the group and its apps, and what it had replaced would stand again: the
 * name from before, that the group is open to strangers, or that an app runs. Nobody has decided that. What they had said of
 * members outlives the farewell, and they could go on with it. So the other Admins' devices sign for all of it, and only
 * whoever is here on their word alone goes.
 */
export async function signForLeavers(context: SyncContext): Promise<void> {
  const { dataContext, store } = context;
  const { groupDataContexts } = dataContext.userContext;
  // To ask for its authority would open a group again that the user has just removed.
  if (!store.groupId || groupDataContexts.get(store.groupId) !== dataContext) return;
  const { leaders } = await Memberships.of(context, []);
  if (latestLeaders.get(store) === leaders) return;
  const { keys, roles } = await authorityOf(dataContext);
  const { userId } = dataContext.userContext;
  if ((roles.get(userId) ?? 0) >= GroupMemberRole.Admin) {
    await keepGroupRow(dataContext, store);
    // Whoever had yet to hear of a removal, and changes the group's name, carries on what that Admin had opened.
    for (const formerId of (await MembershipVersions.of(store)).userIdsOfAdmins) {
      const { publicKey = '' } = (await membershipOf(dataContext, formerId)) ?? {};
      if (!leaders.has(publicKey)) await takeBackPublicRole(dataContext, formerId, publicKey);
    }
    for (const leaver of await findLeavers(dataContext, store, leaders, keys.get(userId) ?? '')) {
      await context.exclusively(() => endPowersOf(dataContext, leaver));
    }
  }
  latestLeaders.set(store, leaders);
}

/** Whose word on others counts still, and who is not above the user. */
async function findLeavers(
  group: DataContext,
  store: TrackedStore,
  leaders: Roles,
  ownKey: string,
): Promise<GroupMember[]> {
  const { Admin, None } = GroupMemberRole;
  const { byUserId } = await MembershipVersions.of(store);
  const ended = (await GroupMembers(group).list(ENDED_MEMBERSHIPS)).filter(hasLeft);
  return ended.filter(({ signedAt = 0, publicKey = '', userId }) => {
    const role = leaders.get(publicKey) ?? None;
    const isSigned = byUserId
      .get(userId)
      ?.some((word) => word.signingKey === ownKey && isOver(word) && word.signedAt > signedAt);
    return role >= Admin && role <= (leaders.get(ownKey) ?? None) && !isSigned;
  });
}

async function endPowersOf(group: DataContext, leaver: GroupMember): Promise<void> {
  await signForOthers(group, leaver);
  await keepRowsOf(leaver, PackageVersions(group));
  await keepRowsOf(leaver, Packages(group));
  await GroupMembers(group).repeat(leaver);
}

type SignedTable<T extends SignedRow> = Table<T> & {
  signAndSave(row: NoInfer<T>, options: SaveOptions): Promise<T>;
};

/** For apps and their versions: they stay as the leaver had chosen them, unless another Admin has chosen since. */
async function keepRowsOf<T extends SignedRow>(
  { publicKey }: GroupMember,
  table: SignedTable<T>,
): Promise<void> {
  const pause = pausingEvery(ROWS_IN_A_TURN);
  const versions = (await versionsSourceOf(table)?.getLatestVersions()) ?? [];
  for (const row of versions.filter((version) => signedByKey(version) === publicKey)) {
    await pause();
    const recordId = table.getRecordId(row);
    const stored = await table.get(recordId);
    const changedAt = stored ? timeOf(stored) : await deletedAt(table, recordId);
    if (changedAt !== undefined && changedAt > timeOf(row)) continue;
    const options = { writtenAt: timeOf(row) + 1 };
    await table.signAndSave({ ...row, signature: '' }, options).catch((error) => {
      // No reason to stop, or somebody could keep their say by a row that nobody can sign.
      console.warn(`Could not keep a row of ${table.tableName}:`, error);
    });
  }
}

async function keepGroupRow(dataContext: DataContext, store: TrackedStore): Promise<void> {
  const groupId = dataContext.dataContextId;
  const groups = Groups(dataContext);
  const stored = await groups.get(groupId);
  if (!stored) return;
  const versions = await pastVersionsOf(groups, groupId);
  const fallen = versions
    .filter((version) => timeOf(version) > timeOf(stored))
    .sort((a, b) => timeOf(b) - timeOf(a));
  for (const version of fallen) {
    const isOfFounder = version.founderUserId !== stored.founderUserId; // only they can name another
    if (isOfFounder || !(await isOfLeaver(version, dataContext, store))) continue;
    const isOpener = (version.publicRole ?? 0) > (stored.publicRole ?? 0);
    const kept = isOpener ? opened(version, stored) : version;
    await groups.signAndSave(kept, { writtenAt: timeOf(version) + 1 });
    return;
  }
}

/** Whether whoever signed it has left since by their own word. */
async function isOfLeaver(
  version: SignedRow,
  group: DataContext,
  store: TrackedStore,
): Promise<boolean> {
  const { userIdsByKey } = await MembershipVersions.of(store);
  for (const userId of userIdsByKey.get(signedByKey(version) ?? '') ?? []) {
    const member = await membershipOf(group, userId);
    if (member && hasLeft(member) && timeOf(version) <= timeOf(member)) return true;
  }
  return false;
}

function timeOf({ signedAt = 0 }: Pick<SignedRow, 'signedAt'>): number {
  return signedAt;
}
