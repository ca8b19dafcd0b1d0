/*
 * Checks the incremental bookkeeping of `VerifiedRows` against `fromScratch`, a slow model that
 * works the same authority out of the complete rows. Seeded random batches of group, user and
 * membership rows go to both sides, and `comparable` brings the two answers into one form before
 * they are compared. The first test drives `VerifiedRows` directly; the second writes into the
 * data sources of a test user and asks `getGroupAuthority`. A change to the rules of authority has
 * to be made in the model as well, or the tests fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newIdentity, rotated, signedMembership } from '../../../test/support/people';
import { type SeededRandom, seededRandom, seedsToRun } from '../../../test/support/seeded-random';
import { openTestUser } from '../../../test/support/user-context';
import { addSignatureToObject, signedByKey } from '../../crypto/signatures';
import { dataSourceChain } from '../../orm/sources/data-source-chain';
import { SubscribableDataSource } from '../../orm/sources/subscribable-data-source';
import type { DataSource, Row } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { idFromKey } from '../../util/ids';
import type { Group } from '../groups/groups';
import type { GroupMember } from '../groups/members';
import { hasLeft } from '../groups/membership';
import { isSelfSignedUser, keySucceeds, sameUserIdentity, signUserObject } from '../users/signing';
import type { User } from '../users/users';
import { getGroupAuthority } from './authority';
import type { UserRows } from './current-key';
import { authorityTables } from './tables';
import type { GroupAuthority, GroupAuthorityInput, GroupSigner } from './types';
import { VerifiedRows } from './verified-rows';

const { None, Reader, Writer, Admin, Owner, Founder } = GroupMemberRole;
/**
 * Repeats are weights for `pick`: four entries in ten are Admin and two are Owner, so that many
 * members can sign for others and chains of grants form.
 */
const ROLES = [None, Reader, Writer, Admin, Admin, Admin, Admin, Owner, Owner, Founder];
const groupId = idFromKey('group');

/** Each user with their first key, a later one with and without its hand-over, and an impostor's. */
const cast = Array.from({ length: 7 }, (_, index) => {
  const first = newIdentity('First', idFromKey(`user ${index}`));
  const later = rotated(first);
  // Signed afresh with the later key, so the signature itself holds and just the link back to the
  // first key is missing.
  const user = signUserObject({ ...later.user, keySuccession: [] }, later.keys.secretKey);
  return {
    first,
    later,
    unlinked: { ...later, user },
    impostor: newIdentity('Impostor', first.userId),
  };
});

/**
 * A change without a `row` deletes whatever is stored under `id`.
 */
type Change =
  | { table: 'pinnedGroups' | 'groups'; id: string; row?: Group }
  | { table: 'personalUsers' | 'users'; id: string; row?: User }
  | { table: 'members'; id: string; row?: GroupMember };

function randomChange({ below, pick }: SeededRandom, rowsPerMember: number): Change {
  // Mostly the first key. Among the rest, `later` is listed twice, so a proper hand-over comes up
  // as often as the unlinked and the impostor's identity together.
  const version = (of = pick(cast)) =>
    below(6) > 0 ? of.first : pick([of.later, of.later, of.unlinked, of.impostor]);
  // Undefined is no gap here: it makes the default parameter of `version` apply, which picks from
  // the whole cast.
  const leader = () => (below(5) > 0 ? cast[0] : undefined);
  const unlessDeleted = <T>(row: T) => (below(10) > 0 ? row : undefined);
  // Of twenty values, 0 and 1 change a group row, 2 to 5 a user row, and the other fourteen a
  // membership.
  const kind = below(20);
  if (kind < 2) {
    const founderUserId = version(leader()).userId;
    const fields = { groupId, name: '', description: '', publicKey: '', publicBoxKey: '' };
    const unsigned = { ...fields, founderUserId, publicRole: pick(ROLES) };
    // The signer is drawn apart from `founderUserId` above, so a row may name one founder and be
    // signed by somebody else.
    const row = addSignatureToObject(unsigned, version(leader()).keys.secretKey);
    const table = pick(['pinnedGroups', 'groups'] as const);
    // As an older program leaves it, without the founder's key.
    const isWithKey = table === 'pinnedGroups' && below(3) > 0;
    // Drawn once more on its own, and added to the row after signing, so the signature does not
    // cover it.
    const founderKey = isWithKey ? version(leader()).keys.publicKey : undefined;
    return {
      table,
      id: groupId,
      row: unlessDeleted({ ...row, ...(founderKey && { founderKey }) }),
    };
  }
  if (kind < 6) {
    const { user } = version();
    // Now and then the signature is missing, so that a row which proves nothing about its user
    // also gets stored.
    const row = below(8) > 0 ? { ...user } : { ...user, signature: undefined };
    return { table: pick(['personalUsers', 'users']), id: user.userId, row: unlessDeleted(row) };
  }
  const member = version();
  // The id depends on the user and a small number. With `rowsPerMember` at 1, a new row replaces
  // the member's former one; with 3, up to three rows compete for one member. An impostor shares
  // the ids of the user they pose as.
  const id = idFromKey(`${member.userId} ${below(rowsPerMember)}`);
  const signer = version(below(3) === 0 ? cast[0] : undefined);
  const row = signedMembership(groupId, signer, member, pick(ROLES), {
    groupMemberId: id,
    signedAt: 1,
    deleted: below(12) === 0,
    // Now and then for somebody else's key, so that two users hold one.
    publicKey: (below(5) > 0 ? member : version()).keys.publicKey,
  });
  return { table: 'members', id, row: unlessDeleted(row) };
}

/** Mostly one change at a time, sometimes several, after a start that gives the group a founder. */
function* randomBatches(seed: number, count: number, rowsPerMember: number): Generator<Change[]> {
  const random = seededRandom(seed);
  const { userId, user } = cast[0]!.first;
  const names = { name: '', description: '', publicKey: '', publicBoxKey: '', signature: '' };
  // The pinned row has no `founderKey`, so the founder's key has to come from the user row in the
  // same batch.
  yield [
    { table: 'pinnedGroups', id: groupId, row: { ...names, groupId, founderUserId: userId } },
    { table: 'users', id: userId, row: { ...user } },
  ];
  for (let step = 0; step < count; step++) {
    // Three batches in five hold a single change. The longer ones let several changes pile up
    // before the authority is asked for.
    const length = random.pick([1, 1, 1, 2, 6]);
    yield Array.from({ length }, () => randomChange(random, rowsPerMember));
  }
}

/**
 * None stands both for a row that is no farewell and for one that states no role, so callers test
 * for more than None.
 */
function leftAs(row: GroupMember): GroupMemberRole {
  return hasLeft(row) ? (row.decision?.leftAs ?? None) : None;
}

/** The rules in their plainest form: everybody, from the start, pass after pass. */
function fromScratch(
  { pinnedGroup, group, members }: Omit<GroupAuthorityInput, 'users'>,
  stores: readonly [records: readonly User[], inGroup: readonly User[]],
) {
  const idsOfUsers = stores.flat().map(({ userId }) => userId);
  // One entry for each user with a row in either store; an id found in both collapses into one.
  const userRows = new Map(idsOfUsers.map((userId) => [userId, storedOf(userId)]));
  function storedOf(userId: string): UserRows {
    const [record, inGroup] = stores.map((rows) => rows.find((row) => row.userId === userId));
    return { record, inGroup };
  }
  const rowsOf = (userId: string) => stores.flat().filter((row) => row.userId === userId);
  // Goes from a granted key to the one in the group's own row, provided that row succeeds it. Our
  // record is not consulted, and without a fitting row the key stays as it is.
  const followed = (userId: string, key: string) => {
    const { inGroup } = storedOf(userId);
    return inGroup && keySucceeds(inGroup, key) ? inGroup.publicKey : key;
  };
  // `stores.flat()` lists our records before the group's rows, so `findLast` prefers the group's
  // row and falls back to the record if that one is not theirs or not signed.
  const signedRow = (userId: string, isTheirs: (row: User) => boolean) =>
    rowsOf(userId).findLast((row) => isTheirs(row) && isSelfSignedUser(row));
  // The first row, our record if there is one, fixes who the user is. Another row counts if it
  // shows the same identity, or if its key differs and one of the two succeeds the other. The
  // assertions on `record` hold because `isTheirs` runs just for rows that exist.
  const onRecord = (userId: string) => {
    const [record] = rowsOf(userId);
    const isTheirs = (row: User) =>
      sameUserIdentity(row, record!) ||
      (row.publicKey !== record!.publicKey &&
        (keySucceeds(row, record!.publicKey) || keySucceeds(record!, row.publicKey)));
    return signedRow(userId, isTheirs);
  };
  // The pinned key speaks for the founder whom the pinned row names. Anybody else, or a pinned row
  // without a key, goes by the user's signed row, and without one the key is undefined.
  const keyOfFounder = (userId: string) =>
    userId === pinnedGroup?.founderUserId && pinnedGroup.founderKey
      ? followed(userId, pinnedGroup.founderKey)
      : onRecord(userId)?.publicKey;

  // The founder is settled in two steps. If the pinned row names A and the group row, signed with
  // A's key, names B, then B is the founder. Signed with another key, the same row changes nothing
  // and A remains.
  const pinnedKey = pinnedGroup && keyOfFounder(pinnedGroup.founderUserId);
  const isByPinned = group && pinnedKey && signedByKey(group) === pinnedKey;
  const founderUserId = isByPinned ? group.founderUserId : pinnedGroup?.founderUserId;
  const founderKey = founderUserId && keyOfFounder(founderUserId);

  // Lowest role first, then by id. As the first row admitted for a user settles their role, a
  // Reader row goes before an Admin row when both signers already count. Filtering makes a copy,
  // so sorting leaves `members` alone.
  const candidates = members
    .filter((row) => !row.deleted)
    .sort((a, b) => a.role - b.role || (a.groupMemberId < b.groupMemberId ? -1 : 1));
  // The founder has returned when our record succeeds the key of a membership but not the founder
  // key. Without a record or a known founder key, nobody is readmitted.
  const readmitsFounder = ({ userId, publicKey }: GroupMember) => {
    const { record } = storedOf(userId);
    const isTheirs = (key: string | undefined) => !!record && !!key && keySucceeds(record, key);
    return userId === founderUserId && isTheirs(publicKey) && !!founderKey && !isTheirs(founderKey);
  };
  const hasReturned = members.some(readmitsFounder);
  const leavers = new Map<string, GroupMember>();
  for (const row of [...members].sort(
    (a, b) => leftAs(a) - leftAs(b) || (a.groupMemberId < b.groupMemberId ? -1 : 1),
  )) {
    // For the founder a farewell counts only under a key that readmits them. Of several farewells
    // by one user, the one with the lowest role is kept, as the rows are sorted by it.
    const mayLeave = row.userId !== founderUserId || readmitsFounder(row);
    if (leftAs(row) > None && mayLeave && !leavers.has(row.userId)) leavers.set(row.userId, row);
  }
  const roles = new Map<string, GroupMemberRole>();
  const keys = new Map<string, string>();
  // A returned founder gets no role here and has to be admitted through a membership, like the
  // others.
  if (founderUserId && !hasReturned) roles.set(founderUserId, Founder);
  if (founderUserId && !hasReturned && founderKey) keys.set(founderUserId, founderKey);
  // All who may sign with a key, since two users can hold the same one. Leavers still sign with
  // the role they left with. The founder key keeps its Founder entry after a return, and the
  // returned founder's new key is then listed among the members'.
  const signersOf = (key: string | undefined) => [
    ...(key && key === founderKey ? [{ signer: founderUserId!, signerRole: Founder }] : []),
    ...[...leavers.values()]
      .filter(({ publicKey }) => publicKey === key)
      .map((row) => ({ signer: row.userId, signerRole: leftAs(row) })),
    ...[...keys]
      .filter(([userId, held]) => held === key && (userId !== founderUserId || hasReturned))
      .map(([signer]) => ({ signer, signerRole: roles.get(signer)! })),
  ];
  // The signer needs Admin at least, and no less than the role given: an Admin can make an Admin
  // but not an Owner, and a Writer cannot even make a Reader.
  const mayGrant = (row: Group | GroupMember, role: number) =>
    signersOf(signedByKey(row)).some(({ signerRole }) => signerRole >= Math.max(Admin, role));
  // Repeats until a pass admits nobody, because a signer may come later in the order than those
  // they let in. If the founder admits B, and B admits C, whose row sorts first, pass one adds B,
  // pass two C, and pass three ends the loop. Starting at -1 makes the first pass run even with no
  // roles.
  for (let before = -1; before < roles.size; ) {
    before = roles.size;
    for (const row of candidates) {
      const { userId, publicKey, role } = row;
      if (roles.has(userId) || leavers.has(userId) || !mayGrant(row, role)) continue;
      if (userId === founderUserId && !readmitsFounder(row)) continue;
      const { record } = storedOf(userId);
      const isReturned = userId === founderUserId;
      const latest = record && keySucceeds(record, publicKey!) ? record.publicKey : publicKey!;
      // Someone with the role None gets an entry in `roles` but no key, and so cannot sign for
      // others. A returned founder's key is followed through our record, not through the group's
      // row.
      if (role > None) keys.set(userId, isReturned ? latest : followed(userId, publicKey!));
      roles.set(userId, role);
    }
  }
  // Worked out after the loop, since `mayGrant` reads the finished roles and keys.
  const isAccepted =
    group &&
    group.founderUserId === founderUserId &&
    (isByPinned || mayGrant(group, group.publicRole ?? None));
  const signersByKey = new Map(
    [...keys.values(), founderKey, ...[...leavers.values()].map((row) => row.publicKey)].flatMap(
      (key) => {
        const [first, ...others] = signersOf(key);
        // Strictly greater, so that at equal roles the earlier of `signersOf` stays: the founder,
        // then leavers, then members in the order of admission.
        const higher = (best: GroupSigner, one: GroupSigner) =>
          one.signerRole > best.signerRole ? one : best;
        return first ? [[key!, others.reduce(higher, first)]] : [];
      },
    ),
  );
  const shown = new Map<string, User>();
  for (const userId of userRows.keys()) {
    // A key that signs its own membership vouches for nobody, so such rows are left out, as are
    // deleted ones. With a granted key, a user's row must succeed one of them; without any,
    // `onRecord` decides.
    const grantedKeys = members
      .filter((row) => row.userId === userId && !row.deleted && row.publicKey !== signedByKey(row))
      .map((row) => row.publicKey!);
    if (userId === founderUserId && founderKey) grantedKeys.push(founderKey);
    const isGranted = (row: User) => grantedKeys.some((key) => keySucceeds(row, key));
    const row = grantedKeys.length > 0 ? signedRow(userId, isGranted) : onRecord(userId);
    if (row) shown.set(userId, row);
  }
  // Done after `shown` is filled, and just for the rows handed out: the group's row of a returned
  // founder gives way to our record.
  if (hasReturned && userRows.has(founderUserId!)) {
    const { record } = storedOf(founderUserId!);
    userRows.set(founderUserId!, { record, inGroup: record });
  }
  const accepted = isAccepted ? group : undefined;
  const publicRole = accepted?.publicRole ?? None;
  const counted = { roles, keys, signersByKey, founderUserId, founderKey };
  return { groupId, publicRole, ...counted, group: accepted, users: shown, userRows };
}

/**
 * `grantedKeys` is dropped because it keeps the key of the membership written last for each user,
 * which the final rows alone do not tell.
 */
function comparable({
  roles,
  keys,
  signersByKey,
  users,
  userRows,
  grantedKeys: _withOneRowForEach,
  ...rest
}: Omit<GroupAuthority, 'grantedKeys'> & Partial<GroupAuthority>): object {
  // Strict `deepEqual` ignores the order of entries in a Map but not in an array. Roles and keys
  // are therefore spread into arrays below, where the order of admission has to agree too.
  const unordered = {
    signersByKey: new Map(signersByKey),
    users: new Map(users),
    userRows: new Map(userRows),
  };
  return { ...rest, ...unordered, roles: [...roles], keys: [...keys] };
}

test('rows that are changed one by one agree with one pass over everything, in order too', () => {
  for (const seed of seedsToRun(60)) {
    const verified = new VerifiedRows(groupId);
    const groups = new Map<string, Group | undefined>();
    const users = { personalUsers: new Map<string, User>(), users: new Map<string, User>() };
    const members = new Map<string, GroupMember>();
    const answers: [GroupAuthority, ReturnType<typeof fromScratch>][] = [];
    for (const batch of randomBatches(seed, 80, 3)) {
      for (const { table, id, row } of batch) {
        if (table === 'members') {
          setOrDelete(members, id, row);
          verified.setMembership(id, row);
        } else if (table === 'users' || table === 'personalUsers') {
          setOrDelete(users[table], id, row);
          // `setUserRows` takes both rows of a user at once, so the one that did not change is
          // looked up and passed along.
          const [record, inGroup] = [users.personalUsers.get(id), users.users.get(id)];
          verified.setUserRows(id, { record, inGroup });
        } else if (table === 'groups' || table === 'pinnedGroups') {
          groups.set(table, row);
          verified.setGroupRows(groups.get('pinnedGroups'), groups.get('groups'));
        }
      }
      // Asked once for a whole batch, so that a batch of six tests what several pending changes do
      // together.
      const expected = fromScratch(
        {
          groupId,
          pinnedGroup: groups.get('pinnedGroups'),
          group: groups.get('groups'),
          members: [...members.values()],
        },
        [[...users.personalUsers.values()], [...users.users.values()]],
      );
      answers.push([verified.authority(), expected]);
    }
    // Compared only now, which also shows that no later change reached into an earlier answer.
    for (const [kept, expected] of answers) {
      assert.deepEqual(comparable(kept), comparable(expected), `repeat with SEED=${seed}`);
    }
  }
});

test('the authority follows whatever reaches the stores', async () => {
  for (const seed of seedsToRun(4)) {
    const { userContext, close } = await openTestUser();
    const tables = authorityTables(userContext.getDataContext(groupId));
    for (const batch of randomBatches(seed, 100, 1)) {
      // Started before the rows arrive and left running, so that an answer still in the making
      // overlaps with the changes. Its content is not compared, as it may show the state before or
      // after them.
      const overlapping = getGroupAuthority(userContext, groupId);
      for (const { table, id, row } of batch) await arrive(tables[table].dataSource, id, row);
      // Read back from the tables, so the model judges what was really stored.
      const expected = fromScratch(
        {
          groupId,
          pinnedGroup: await tables.pinnedGroups.get(groupId),
          group: await tables.groups.get(groupId),
          members: await tables.members.list(),
        },
        [await tables.personalUsers.list(), await tables.users.list()],
      );
      const kept = await getGroupAuthority(userContext, groupId);
      assert.deepEqual(comparable(kept), comparable(expected), `repeat with SEED=${seed}`);
      // Awaited so that a failure in it fails the test, and so that it has ended before the next
      // batch or `close`.
      await overlapping;
    }
    close();
  }
});

function setOrDelete<T>(rows: Map<string, T>, id: string, row: T | undefined): void {
  if (row) rows.set(id, row);
  else rows.delete(id);
}

/** Past every rule of the table, as a row from another device. */
async function arrive(top: DataSource, id: string, row: Row | undefined): Promise<void> {
  const layers = dataSourceChain(top);
  // Writing at this layer instead of `top` passes by the layers above it. A chain without such a
  // layer makes the call below throw.
  const reporter = layers.find((layer) => layer instanceof SubscribableDataSource)!;
  await (row ? reporter.save(row) : reporter.delete(id));
}
