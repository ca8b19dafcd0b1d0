/*
 * Checks how signed rows turn into roles and keys, with every row built in memory and no store
 * involved. Three identities and one group id are shared by the tests, which change neither. Each
 * test signs its own group and membership rows, passes them through `authorityOf` to
 * `computeGroupAuthority`, and then looks at the resulting maps directly or asks
 * `roleInGroupAuthority` and `groupSigner` about them. Because `authorityOf` supplies a pinned
 * group signed by the founder, a test names only what differs from that.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type Identity,
  newIdentity,
  rotated,
  signedMembership,
} from '../../../test/support/people';
import { addSignatureToObject } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { newid } from '../../util/ids';
import type { Group } from '../groups/groups';
import type { GroupMember } from '../groups/members';
import { signUserObject } from '../users/signing';
import { computeGroupAuthority } from './compute';
import { groupSigner, roleInGroupAuthority } from './queries';
import type { GroupAuthorityInput } from './types';

const { None, Reader, Writer, Admin, Owner, Founder } = GroupMemberRole;
const groupId = newid();
const [founder, ann, bob] = [newIdentity(), newIdentity(), newIdentity()];

/**
 * The changes go in before signing, so the signature covers them. The row names `founder` as its
 * founder even when somebody else signs, unless the changes say otherwise.
 */
function groupRow(signer: Identity, changes: Partial<Group> = {}): Group {
  const row = { groupId, name: 'G', description: '', publicKey: 'k', publicBoxKey: 'b' };
  const unsigned = { ...row, founderUserId: founder.userId, ...changes };
  return addSignatureToObject(unsigned, signer.keys.secretKey);
}

const grant = signedMembership.bind(undefined, groupId);

function authorityOf(input: Partial<GroupAuthorityInput>) {
  const users = [founder.user, ann.user, bob.user];
  const pinnedGroup = groupRow(founder);
  // `input` is spread last, so an explicit `pinnedGroup: undefined` replaces the default instead
  // of falling back to it.
  return computeGroupAuthority({ groupId, pinnedGroup, members: [], users, ...input });
}

test('without a personal copy nobody counts, whatever the group store says', () => {
  const group = groupRow(founder, { publicRole: Reader });
  // Both rows are properly signed by the founder, so nothing but the absent personal copy can
  // account for the empty result.
  const members = [grant(founder, founder, Founder), grant(founder, ann, Admin)];
  const authority = authorityOf({ pinnedGroup: undefined, group, members });
  assert.deepEqual([...authority.roles], []);
  assert.equal(authority.group, undefined);
  assert.equal(groupSigner(authority, group), undefined);
  assert.equal(roleInGroupAuthority(authority, founder.userId), None);
});

test('only the pinned founder hands the group over, and keeps nothing by it', () => {
  const members = [grant(founder, ann, Owner), grant(ann, bob, Writer)];
  // Ann is a rightful Owner here, and even so her signature cannot name a new founder: the row is
  // dropped as a whole.
  const seized = authorityOf({ members, group: groupRow(ann, { founderUserId: ann.userId }) });
  assert.equal(seized.founderUserId, founder.userId);
  assert.equal(seized.group, undefined);

  const handed = authorityOf({ members, group: groupRow(founder, { founderUserId: ann.userId }) });
  assert.equal(handed.group?.founderUserId, ann.userId);
  // The former founder has no entry left, Ann rises from Owner to Founder, and Bob's role under
  // her signature still counts.
  assert.deepEqual(
    [...handed.roles],
    [
      [ann.userId, Founder],
      [bob.userId, Writer],
    ],
  );
});

test('a membership counts only under the signature of someone who may grant it', () => {
  const byAdmin = (row: GroupMember) => [grant(founder, ann, Admin), row];
  // The last item is Bob's expected role. `undefined` means that he has no entry at all, which
  // differs from an entry of `None`, as a blocked user has.
  const cases: [string, GroupMember[], number | undefined][] = [
    ['by an Admin', byAdmin(grant(ann, bob, Admin)), Admin],
    ['above the signer', byAdmin(grant(ann, bob, Owner)), undefined],
    ['by a Writer', [grant(founder, ann, Writer), grant(ann, bob, Reader)], undefined],
    ['by each other', [grant(bob, ann, Admin), grant(ann, bob, Admin)], undefined],
    ['altered', [{ ...grant(founder, bob, Reader), role: Owner }], undefined],
    ['removed', [grant(founder, bob, Writer, { deleted: true })], undefined],
    ['for another group', [grant(founder, bob, Writer, { groupId: newid() })], undefined],
    ['for no key', [grant(founder, bob, Writer, { publicKey: undefined })], undefined],
    [
      'twice',
      [grant(founder, bob, Owner), grant(founder, bob, Reader, { groupMemberId: newid() })],
      Reader,
    ],
  ];
  for (const [name, members, role] of cases) {
    assert.equal(authorityOf({ members }).roles.get(bob.userId), role, name);
  }
});

test('strangers and members with another key get the public role, blocked users nothing', () => {
  const authority = authorityOf({
    group: groupRow(founder, { publicRole: Reader }),
    members: [grant(founder, ann, Admin), grant(ann, bob, None)],
  });
  assert.equal(roleInGroupAuthority(authority, newid()), Reader);
  assert.equal(roleInGroupAuthority(authority, ann.userId, ann.keys.publicKey), Admin);
  // A role is bound to the member's key: with Bob's key, Ann is treated like a stranger and gets
  // Reader instead of Admin.
  assert.equal(roleInGroupAuthority(authority, ann.userId, bob.keys.publicKey), Reader);
  // A block goes by user id, so naming another key does not win back the public role.
  assert.equal(roleInGroupAuthority(authority, bob.userId, ann.keys.publicKey), None);
  assert.equal(groupSigner(authority, groupRow(bob)), undefined);
  assert.deepEqual(groupSigner(authority, groupRow(ann)), {
    signer: ann.userId,
    signerRole: Admin,
  });
});

test('a role under the key of somebody else takes nothing from those whom they let in', () => {
  // Ann's keys under a new user id, so that one key belongs to two members.
  const stranger = { ...ann, userId: newid() };
  const members = [grant(founder, ann, Owner), grant(ann, bob, Writer)];
  for (const role of [Reader, Admin, None]) {
    const authority = authorityOf({ members: [grant(founder, stranger, role), ...members] });
    assert.equal(authority.roles.get(bob.userId), Writer);
    const { signer, signerRole } = groupSigner(authority, groupRow(ann), stranger.userId)!;
    // The third argument picks the stranger among the holders of the key, but only while they have
    // a role. With `None`, which is falsy, the signature is put down to Ann as Owner.
    assert.deepEqual([signer, signerRole], role ? [stranger.userId, role] : [ann.userId, Owner]);
  }
});

test('a group row cannot make public a role above its signer', () => {
  const members = [grant(founder, ann, Admin), grant(founder, bob, Writer)];
  const publicRoleBy = (signer: Identity, publicRole: GroupMemberRole) =>
    authorityOf({ members, group: groupRow(signer, { publicRole }) }).publicRole;
  assert.equal(publicRoleBy(ann, Admin), Admin);
  // A role that is too high is ignored, not lowered to the signer's own.
  assert.equal(publicRoleBy(ann, Owner), None);
  assert.equal(publicRoleBy(bob, Reader), None);
});

test('a grant follows a key through its hand-overs, up to a broken link', () => {
  const members = [grant(founder, ann, Writer)];
  const latest = rotated(rotated(ann));
  const followed = authorityOf({ members, users: [founder.user, latest.user] });
  assert.equal(followed.keys.get(ann.userId), latest.keys.publicKey);

  const keySuccession = latest.user.keySuccession?.map((link, index) =>
    index === 1 ? { ...link, issuedAt: 'another time' } : link,
  );
  // Signed anew with the latest key, so that the profile itself holds and only its second link is
  // broken.
  const broken = signUserObject({ ...latest.user, keySuccession }, latest.keys.secretKey);
  const ended = authorityOf({ members, users: [founder.user, broken] });
  // The intact first link does not help: the key is either the profile's own or the one granted,
  // never one in between.
  assert.equal(ended.keys.get(ann.userId), ann.keys.publicKey);
  assert.equal(roleInGroupAuthority(ended, ann.userId, latest.keys.publicKey), None);
});

test('a group goes by the earlier key until its own profile has the new one', () => {
  const next = rotated(founder);
  const { signature: _, ...onRecord } = next.user; // as a handshake leaves it
  const members = [grant(founder, ann, Admin)];
  // Order matters: of one user's rows, the first is taken as our own record and the last as the
  // group's profile.
  const before = authorityOf({ members, users: [onRecord, founder.user] });
  assert.equal(before.roles.get(ann.userId), Admin);
  assert.equal(roleInGroupAuthority(before, founder.userId, next.keys.publicKey), Founder);
  const after = authorityOf({ members, users: [onRecord, next.user] });
  // Ann's grant bears the earlier key, which stops counting once the group's profile has moved on.
  assert.equal(after.roles.get(ann.userId), undefined);
});

test('a founder who lost their key and was let in again can be removed like any other member', () => {
  // The same user id with unrelated keys: no hand-over links them to the first ones.
  const returned = newIdentity('Founder', founder.userId);
  const pinnedGroup = { ...groupRow(founder), founderKey: founder.keys.publicKey };
  const users = [returned.user, ann.user, founder.user];
  for (const [role, deleted] of [
    [Writer, false],
    [None, true],
    [None, false],
  ] as const) {
    const members = [grant(founder, ann, Admin), grant(ann, returned, role, { deleted })];
    const authority = authorityOf({ pinnedGroup, users, members });
    assert.equal(roleInGroupAuthority(authority, founder.userId), role);
    // Ann was made Admin with the lost key, and that stands whatever role the returned founder has
    // now.
    assert.equal(authority.roles.get(ann.userId), Admin);
  }
});

test('the first row of a user fixes their key, even when it is unsigned', () => {
  const impostor = newIdentity('Impostor', founder.userId);
  const known = { ...founder.user, signature: undefined };
  const members = [grant(impostor, ann, Owner)];
  const swapped = authorityOf({ members, users: [known, impostor.user] });
  assert.deepEqual([...swapped.roles], [[founder.userId, Founder]]);
  // The unsigned row yields no key, yet it keeps the impostor's signed row from supplying one.
  assert.equal(swapped.keys.size, 0);
  // A signed row with the same key as the first is accepted, and the key then counts.
  const completed = authorityOf({ users: [known, founder.user] });
  assert.equal(completed.keys.get(founder.userId), founder.keys.publicKey);
});
