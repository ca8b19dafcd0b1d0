import { AsyncLocalStorage } from 'node:async_hooks';
import { installHostCodecs } from '../../orvel-device/native/codecs';
import { installSigners } from '../../orvel-device/runtime/signers';
import type { DataContext } from '../../sdk/context/data-context';
import { encryptData } from '../../sdk/crypto/boxes';
import { type KeySet, newKeys } from '../../sdk/crypto/keys';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { Groups } from '../../sdk/data/groups/groups';
import { createGroup } from '../../sdk/data/groups/lifecycle';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { generateGroupShare, seedGroupContextFromShare } from '../../sdk/data/groups/share';
import { signUserObject } from '../../sdk/data/users/signing';
import { type User, Users } from '../../sdk/data/users/users';
import { rpcServerCalls } from '../../sdk/events/rpc';
import { signSuccession } from '../../sdk/identity/key-succession';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { openTestUser, type TestUser, type TestUserOptions } from './user-context';

/** Someone with keys and a self-signed profile, but no stores. */
export interface Identity {
  readonly userId: string;
  readonly keys: KeySet;
  readonly user: User;
}

/** Someone signed in on a device: their stores hold their profile, and their tables sign as them. */
export interface Person extends Identity, TestUser {
  readonly personal: DataContext;
}

const secretKeysByUserId = new Map<string, string>();
const actingIdentity = new AsyncLocalStorage<Identity>();
const encryptingHandlers = new WeakSet<object>();

installHostCodecs();

export function newIdentity(name = 'Someone', userId = newid()): Identity {
  return identityOf({ userId, name }, newKeys());
}

/** The same user under a new key, which the old one has handed over to. */
export function rotated({ userId, keys, user }: Identity): Identity {
  const next = newKeys();
  const issuedAt = new Date().toISOString();
  const { signature } = signSuccession(
    { purpose: 'orvel-key-succession', userId, publicKey: next.publicKey, issuedAt },
    keys.secretKey,
  );
  const link = { publicKey: keys.publicKey, issuedAt, signature };
  return identityOf({ ...user, keySuccession: [...(user.keySuccession ?? []), link] }, next);
}

/** With an identity and a `storeId`, a second device of someone who is already signed in. */
export async function openPerson(
  who: string | Identity = 'Someone',
  options: Omit<TestUserOptions, 'userId'> = {},
): Promise<Person> {
  const identity = typeof who === 'string' ? newIdentity(who) : who;
  signAs(identity);
  const testUser = await openTestUser({ ...options, userId: identity.userId });
  const personal = testUser.userContext.userDataContext;
  await Users(personal).save({ ...identity.user });
  return { ...identity, ...testUser, personal };
}

/** From now on the tables of this user's contexts sign with this identity's key. */
export function signAs({ userId, keys }: Identity): void {
  secretKeysByUserId.set(userId, keys.secretKey);
  installSigners((id) => secretKeysByUserId.get(id) ?? '');
}

/** A host has one user, so `encryptData` is not told whose secret it gets. Inside `work`, it knows. */
export function withSecretsOf<Result>(identity: Identity, work: () => Result): Result {
  const installed = rpcServerCalls.encryptData;
  if (!encryptingHandlers.has(installed)) {
    rpcServerCalls.encryptData = async (value, groupId) => {
      const actor = actingIdentity.getStore();
      return actor && !groupId
        ? encryptData(value, actor.keys.secretKey)
        : installed(value, groupId);
    };
    encryptingHandlers.add(rpcServerCalls.encryptData);
  }
  return actingIdentity.run(identity, work);
}

/** Answers the founder's data context of the new group; its `dataContextId` is the group's id. */
export async function foundGroup(founder: Person, name = 'Group'): Promise<DataContext> {
  const { groupId } = await withSecretsOf(founder, () =>
    createGroup(founder.userContext, { name }),
  );
  return founder.userContext.getDataContext(groupId);
}

/** Puts the member's profile into the group's store and grants the role as that store's user. */
export async function addMember(
  group: DataContext,
  member: Identity,
  role: GroupMemberRole,
): Promise<GroupMember> {
  await Users(group).save({ ...member.user });
  return GroupMembers(group).signAndSave(grantTo(group.dataContextId, member, role));
}

/** Adds the person, and leaves their stores as an accepted invitation does, without the group's key. */
export async function joinGroup(
  group: DataContext,
  joiner: Person,
  role: GroupMemberRole,
): Promise<DataContext> {
  const membership = await addMember(group, joiner, role);
  const share = await generateGroupShare(group.dataContextId, group.userContext);
  const joined = joiner.userContext.getDataContext(group.dataContextId);
  await Groups(joiner.personal).save({ ...share.group });
  await seedGroupContextFromShare(joiner.userContext, share, [membership]);
  for (const user of await Users(group).list()) await Users(joined).save(user);
  return joined;
}

/** A membership as `signer` would write it elsewhere, whether or not they may. Nothing is stored. Whoever leaves is an Admin. */
export function signedMembership(
  groupId: string,
  signer: Identity,
  member: Identity,
  role: GroupMemberRole,
  changes: Partial<GroupMember> = {},
): GroupMember {
  const { signedAt = Date.now() } = changes;
  const isLeaving = signer === member && role === GroupMemberRole.None;
  const farewell = { decision: { change: 0, at: signedAt, leftAs: GroupMemberRole.Admin } };
  const row = {
    ...grantTo(groupId, member, role),
    signedAt,
    ...(isLeaving && farewell),
    ...changes,
  };
  return addSignatureToObject(row, signer.keys.secretKey);
}

function grantTo(groupId: string, { userId, keys }: Identity, role: GroupMemberRole) {
  const groupMemberId = deterministicGroupMemberId(groupId, userId);
  return { groupMemberId, groupId, userId, role, publicKey: keys.publicKey };
}

export function identityOf(
  profile: Omit<User, 'publicKey' | 'publicBoxKey'>,
  keys: KeySet,
): Identity {
  const { secretKey, ...publicKeys } = keys;
  const user = signUserObject({ ...profile, ...publicKeys }, secretKey);
  return { userId: user.userId, keys, user };
}
