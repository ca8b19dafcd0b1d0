// Members whose keys are replaced while they are apart, and who hear of it by whatever road comes first:
// by a rotation, or by a recovery on a new device. Others make up profiles for them meanwhile.
import assert from 'node:assert/strict';
import { cpSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { finishRotation } from '../../orvel-device/identity/finish-rotation';
import { inheritFromRetiredKeys, leaveRetiredKey } from '../../orvel-device/identity/retired-key';
import { localGroupAccess } from '../../orvel-device/sync/group-access';
import { newKeys } from '../../sdk/crypto/keys';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { Packages } from '../../sdk/data/packages/packages';
import { Users } from '../../sdk/data/users/users';
import { getTrustLevelFn } from '../../sdk/device-links/trust';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import { setAnchorFetcher, setRegistryAnchor } from '../../sdk/identity/anchor-hooks';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { dbsFolder, userFilePrefix } from '../../server/database/paths';
import { anchorAt, anchored, listing } from '../support/anchors';
import { approveJoiner } from '../support/approve-joiner';
import { silenceConsole } from '../support/console';
import { openGroupStore } from '../support/group-store';
import { notesMetaData } from '../support/notes-table';
import { packageRow } from '../support/package-rows';
import {
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  type Person,
  rotated,
  signAs,
  signedMembership,
  withSecretsOf,
} from '../support/people';
import { scratchFolder } from '../support/scratch';
import { playSeeds, type SeededRandom, seededRandom } from '../support/seeded-random';
import { votesDefinition } from '../support/signed-table';
import { forgeChange, type Interceptor, type SyncedStore } from '../support/synced-stores';

const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;
const MAX_ROTATIONS = 6;
const MAX_RECOVERIES = 2;
process.env.ORVEL_RECOVERY_DELAY_MS = '0'; // nobody contests them

/** What the program refuses to its user, too, what a removed member can no longer read, and a lost line. */
const REFUSAL =
  /not authorized|end your own|founder's role|go with your role|not shared|Only Admin|higher than your own|another key|not confirmed|line is lost/;

/** A copy of a device's databases, and the keychain of that time. */
interface Backup {
  readonly folder: string;
  readonly deviceId: string;
  readonly identity: Identity;
}

class Device {
  deviceId = newid();
  backup: Backup | undefined;
  readonly stores = new Map<string, SyncedStore>();
  readonly now: () => number;
  identity: Identity;
  person!: Person;

  constructor(identity: Identity, now: () => number) {
    this.identity = identity;
    this.now = now;
  }

  async start(user = this.identity.user): Promise<void> {
    const { userId, keys } = this.identity;
    const localUser = localGroupAccess(userId, () => this.person.userContext);
    const options = { storeId: this.deviceId, storeOptions: { now: this.now, localUser } };
    this.person = await openPerson({ ...this.identity, user }, options);
    await this.person.userContext.syncUserAndGroupObjects(userId, keys);
    Users(this.person.personal).dataChanged.subscribe(() => {
      for (const { sync } of this.stores.values()) sync.noteAuthorityChange();
    });
    for (const groupId of this.stores.keys()) await this.open(groupId);
  }

  async open(groupId: string): Promise<void> {
    this.stores.set(groupId, await openGroupStore(this.person, groupId, this.deviceId));
  }

  async stop(): Promise<void> {
    for (const { sync } of this.stores.values()) await sync.dispose();
    this.person.close();
  }

  /** As a host does it once the anchors list the new key. */
  async rotate(): Promise<void> {
    const { userId, keys, user } = this.identity;
    const next = { userId, keys: newKeys(), user };
    signAs(next);
    const rotation = {
      oldSecretKey: keys.secretKey,
      newSecretKey: next.keys.secretKey,
      issuedAt: new Date(this.now()).toISOString(),
    };
    await withSecretsOf(next, () => finishRotation(this.person.userContext, rotation));
    this.identity = { ...next, user: (await Users(this.person.personal).get(userId))! };
    await this.stop();
    await this.start();
  }

  /** On a new device: nothing is left of the old one, nor of its key. */
  async recover(): Promise<void> {
    await this.stop();
    this.stores.clear();
    this.deviceId = newid();
    const { userId, user } = this.identity;
    this.identity = anchored(newIdentity(user.name, userId), ...(user.anchors ?? []));
    await this.start();
  }

  async backUp(): Promise<void> {
    await this.stop();
    this.backup = { folder: scratchFolder(), deviceId: this.deviceId, identity: this.identity };
    copyStores(this.deviceId, dbsFolder(), this.backup.folder);
    await this.start();
  }

  /** First under the key of that time, which leaves itself to the newest. Then the user signs in with that. */
  async putBack({ folder, deviceId, identity }: Backup): Promise<void> {
    await this.stop();
    this.stores.clear();
    this.deviceId = deviceId;
    copyStores(deviceId, folder, dbsFolder());
    const { userId, keys, user } = identity;
    const [oldPublicKey, newPublicKey] = [keys.publicKey, this.identity.keys.publicKey];
    if (oldPublicKey !== newPublicKey) {
      const { userContext, close } = await openPerson(identity, { storeId: deviceId });
      const notice = { userId, oldPublicKey, newPublicKey, detectedAt: '' };
      await leaveRetiredKey({ userContext, keys }, notice);
      close();
    }
    await this.start(user);
    const { userContext } = this.person;
    const account = { userContext, keys: this.identity.keys };
    await withSecretsOf(this.identity, () => inheritFromRetiredKeys(account));
    this.identity = { ...this.identity, user: (await userContext.getMe())! };
    for (const groupId of userContext.groupIds()) await this.open(groupId);
  }

  async lets({ deviceId, identity }: Device): Promise<boolean> {
    const { keys, userId } = this.identity;
    const rate = getTrustLevelFn({ userId, ...keys }, undefined, this.person.userContext);
    const { publicKey, publicBoxKey, name } = identity.user;
    const remote = { userId: identity.userId, publicKey, publicBoxKey, deviceId, userName: name };
    return (await rate(remote, true)) >= TrustLevel.Unknown;
  }
}

function copyStores(deviceId: string, from: string, to: string): void {
  const namesIn = (folder: string) =>
    readdirSync(folder).filter((name) => name.startsWith(userFilePrefix(deviceId)));
  for (const name of namesIn(to)) rmSync(join(to, name));
  for (const name of namesIn(from)) cpSync(join(from, name), join(to, name));
}

class KeyHistory {
  readonly #random: SeededRandom;
  readonly #devices: Device[];
  readonly #groupIds: string[] = [];
  #retired: Identity[] = [];
  readonly #recoveredUserIds = new Set<string>();
  readonly #lostKeys = new Set<string>();
  readonly #accomplice = newIdentity('Accomplice');
  readonly #hasThief: boolean;
  #time = Date.now();

  constructor(seed: number) {
    this.#random = seededRandom(Math.imul(seed, 0x9e3779b1));
    this.#hasThief = seed % 3 === 0;
    this.#devices = ['Ann', 'Bob', 'Cat', 'Dan']
      .slice(0, 3 + this.#random.below(2))
      .map((name) => new Device(anchored(newIdentity(name), anchorAt(name)), () => this.#time));
  }

  async run(): Promise<void> {
    const { below, pick } = this.#random;
    setAnchorFetcher(async (_anchor, userId) => {
      const { identity } = this.#devices.find((device) => device.identity.userId === userId)!;
      return listing(identity, 0);
    });
    // Not everybody has heard which anchors a user has.
    setRegistryAnchor(anchorAt);
    for (const device of this.#devices) await device.start();
    for (let count = 1 + below(2); count > 0; count--) await this.#found(pick(this.#devices));
    await this.#meetAll();
    for (let steps = 15 + below(25); steps > 0; steps--) {
      this.#time += 1 + below(3000);
      const [device, other] = [pick(this.#devices), pick(this.#devices)];
      const step = pick([
        () => this.#decide(device, other, pick(this.#groupIds)),
        () => this.#write(device, pick(this.#groupIds)),
        () => this.#meet(device, other),
        () => this.#meet(device, other, below(4)),
        () => this.#rotate(device),
        () => (below(3) > 0 ? this.#misname(device, other) : this.#recover(device)),
        () => this.#impersonate(device, other, pick(this.#groupIds)),
        () => this.#backUpOrPutBack(device),
      ])();
      await step.catch((error) => assert.match(error.message, REFUSAL));
    }
    if (this.#hasThief) for (const groupId of this.#groupIds) await this.#forge(groupId);
    for (let before = ''; before !== this.#progress(); ) {
      before = this.#progress();
      await this.#meetAll();
      // A key that somebody has just come to know decides about rows that are here already.
      for (const { stores } of this.#devices)
        for (const { sync } of stores.values()) await sync.settle();
    }
    for (const groupId of this.#groupIds) await this.#assertAgreed(groupId);
    for (const device of this.#devices) await device.stop();
  }

  #progress(): string {
    const stores = this.#devices.flatMap((device) => [...device.stores.values()]);
    return stores.map(({ sync }) => sync.store.log.latestAppliedAt()).join();
  }

  async #found(founder: Device): Promise<void> {
    const { dataContextId: groupId } = await foundGroup(founder.person);
    this.#groupIds.push(groupId);
    await founder.open(groupId);
    for (const device of this.#devices) {
      const role = this.#random.pick([Writer, Writer, Admin, Owner]);
      // The others may join later, when somebody has put in a profile for them.
      const joins = device !== founder && this.#random.below(4) > 0;
      if (joins) await this.#admit(founder, device, groupId, role);
    }
  }

  async #admit(by: Device, joiner: Device, groupId: string, role: GroupMemberRole): Promise<void> {
    const { userId, publicKey, publicBoxKey } = joiner.identity.user;
    const request = {
      ...{ groupId, role, joiner: { userId, publicKey, publicBoxKey } },
      ...{ approverKeys: by.identity.keys, approverDeviceId: by.deviceId },
    };
    const approval = await withSecretsOf(by.identity, () =>
      approveJoiner(by.person.userContext, request),
    );
    const { userContext } = joiner.person;
    await withSecretsOf(joiner.identity, () =>
      importGroupApproval(userContext, approval, joiner.identity.keys),
    );
    await userContext.syncMyUserToAllGroups();
    if (!joiner.stores.has(groupId)) await joiner.open(groupId);
  }

  async #rotate(device: Device): Promise<void> {
    if (this.#retired.length === MAX_ROTATIONS) return;
    this.#retired.push(device.identity);
    await device.rotate();
  }

  async #recover(device: Device): Promise<void> {
    const { userId } = device.identity;
    if (this.#recoveredUserIds.add(userId).size > MAX_RECOVERIES) return;
    // The group may never have heard of the key that is lost, and go by an earlier one.
    this.#retired = this.#retired.filter((retired) => retired.userId !== userId);
    // What nobody else has goes with the device.
    for (const other of this.#devices) await this.#meet(other, device);
    // Nor could anybody tell afterwards whether the lost key was theirs: the anchors list it no longer.
    if (!(await this.#isKeyKnown(device))) await this.#meetAll();
    for (const other of this.#devices) if (other !== device) other.backup = undefined;
    this.#lostKeys.add(device.identity.keys.publicKey);
    await device.recover();
  }

  async #backUpOrPutBack(device: Device): Promise<void> {
    const { backup } = device;
    if (!backup) return device.backUp();
    // What nobody else has goes with the databases that make way.
    for (const other of this.#devices) await this.#meet(other, device);
    this.#time += 60_000; // the others have read its log up to now
    device.backup = undefined;
    await device.putBack(backup);
  }

  /** To everybody with whom the user shares a group. */
  async #isKeyKnown({ identity, stores }: Device): Promise<boolean> {
    const { userId, publicKey } = identity.user;
    const copies = this.#devices.flatMap((other) =>
      [...stores.keys()].flatMap((groupId) => other.stores.get(groupId) ?? []),
    );
    const profiles = await Promise.all(
      copies.map(({ dataContext }) => Users(dataContext).get(userId)),
    );
    return profiles.every((profile) => profile?.publicKey === publicKey);
  }

  /** A member passes on a made-up or outdated profile under somebody's id, or a delete, dated ahead. */
  async #impersonate(device: Device, other: Device, groupId: string): Promise<void> {
    const { below, pick } = this.#random;
    const { identity, deviceId } = pick(this.#devices);
    const { user } = newIdentity('Impostor', other.identity.userId);
    const former = this.#retired.find((retired) => retired.userId === user.userId)?.user;
    const profiles = [user, former, other.identity.user];
    const value = pick([
      ...profiles,
      ...profiles.map((one) => one && { ...one, signature: undefined }),
    ]);
    const op = value ? ('set' as const) : ('delete' as const);
    const createdAt = this.#time + below(120_000);
    const content = { tableName: 'Users', recordId: user.userId, op, value, createdAt };
    const { userId, keys } = identity;
    await device.stores.get(groupId)?.receive([forgeChange(content, this.#time)], {
      ...{ userId, deviceId, publicKey: keys.publicKey },
    });
  }

  /** Gives a made-up user a role under somebody else's key. */
  async #misname(device: Device, other: Device): Promise<void> {
    if (this.#hasThief) return; // that role would not go when its key is replaced
    const { pick } = this.#random;
    const groupId = pick(this.#groupIds);
    const store = device.stores.get(groupId);
    const [userId, { publicKey }] = [newid(), other.identity.user];
    const grant = { userId, publicKey, groupId, role: pick([Reader, Writer, Admin]) };
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    if (store) await GroupMembers(store.dataContext).signAndSave({ groupMemberId, ...grant });
  }

  async #decide(device: Device, other: Device, groupId: string): Promise<void> {
    const store = device.stores.get(groupId);
    if (device === other || !store) return;
    const { below, pick } = this.#random;
    const { dataContext } = store;
    const [members, groups] = [GroupMembers(dataContext), Groups(dataContext)];
    const packages = Packages(dataContext);
    const [own, member] = await Promise.all(
      [device, other].map(({ identity: { userId } }) =>
        members.get(deterministicGroupMemberId(groupId, userId)),
      ),
    );
    const group = await groups.get(groupId);
    const app = (await packages.get(groupId)) ?? packageRow({ packageId: groupId });
    const leaving = { deleted: true, role: None };
    const role = pick([Reader, Writer, Writer, Admin, Admin, Owner]);
    await pick<() => Promise<unknown>>([
      async () => member && members.signAndSave({ ...member, deleted: false, role }),
      async () => member && members.delete(member),
      () => this.#admit(device, other, groupId, role),
      async () => group && groups.signAndSave({ ...group, name: `${below(1000)}` }),
      () => packages.signAndSave({ ...app, disabled: below(2) > 0 }),
      async () => own && below(3) === 0 && members.signAndSave({ ...own, ...leaving }),
    ])();
  }

  async #write(device: Device, groupId: string): Promise<void> {
    const store = device.stores.get(groupId);
    if (!store) return;
    const [notes, votes] = await tablesOf(store);
    const weight = this.#random.below(1000);
    if (weight % 2 > 0) await notes.save({ noteId: newid(), title: `${weight}` });
    else await votes.save({ voter: store.userId, poll: 'lunch', weight });
  }

  /** The line may be lost after so many answers. */
  async #meet(one: Device, other: Device, answers = Infinity): Promise<void> {
    if (one === other || !(await one.lets(other)) || !(await other.lets(one))) return;
    let left = answers;
    const line: Interceptor = async (_name, request, pass) => {
      if (left-- <= 0) throw new Error('The line is lost');
      return pass(answers < Infinity && request.limit ? { ...request, limit: 3 } : request);
    };
    const turns = [one, other, one, other, one, other];
    for (const [turn, device] of turns.entries()) {
      for (const [groupId, ours] of device.stores) {
        const theirs = turns[(turn + 1) % 2]!.stores.get(groupId);
        if (!theirs) continue;
        await ours.meet(theirs, await theirs.sync.mayRead(ours), line);
      }
    }
  }

  async #meetAll(): Promise<void> {
    this.#time += 60_000;
    for (const one of this.#devices)
      for (const other of this.#devices) await this.#meet(one, other);
  }

  /** A thief with retired keys has members pass on what he signs, when nobody can vouch for it any more. */
  async #forge(groupId: string): Promise<void> {
    const { pick } = this.#random;
    for (const victim of this.#retired) {
      const signedAt = pick([this.#time, this.#time - 30_000]);
      const grant = signedMembership(groupId, victim, this.#accomplice, pick([Writer, Owner]), {
        signedAt,
      });
      const profile = pick([victim, rotated(victim)]).user;
      const changes = [
        { tableName: 'GroupMembers', recordId: grant.groupMemberId, value: grant },
        { tableName: 'Users', recordId: victim.userId, value: profile },
      ].map((content) => forgeChange({ ...content, createdAt: signedAt }, this.#time));
      const { identity, deviceId } = pick(this.#devices);
      const { userId, keys } = identity;
      const sender = { userId, deviceId, publicKey: keys.publicKey };
      await pick(this.#devices).stores.get(groupId)?.receive(changes, sender);
    }
  }

  async #assertAgreed(groupId: string): Promise<void> {
    const joined = this.#devices.filter(({ stores }) => stores.has(groupId));
    const presentKeys = new Set(this.#devices.map(({ identity }) => identity.keys.publicKey));
    const views = await Promise.all(
      joined.map((device) => viewOf(device, groupId, this.#recoveredUserIds, presentKeys)),
    );
    // The founder's, or after a recovery that of the highest member: nobody there has lost a role unheard.
    const rankOf = ({ authority, keys, userId, publicKey }: View) =>
      keys.get(userId) === publicKey ? (authority.roles[userId] ?? None) : None;
    const [highest] = views.sort((a, b) => rankOf(b) - rankOf(a));
    if (!highest || rankOf(highest) < Reader) return;
    const { authority, keys, rows } = highest;
    assert.equal(authority.roles[this.#accomplice.userId], undefined);
    for (const view of views) {
      // Whoever let them in again may have lost the right to, so that an earlier grant stands.
      const isForLostKey = this.#lostKeys.has(keys.get(view.userId) ?? '');
      const role = isForLostKey ? None : (authority.roles[view.userId] ?? None);
      if (role >= Reader) assert.deepEqual(view.authority, authority);
      if (role >= Reader) assert.equal(keys.get(view.userId), view.publicKey);
      // What a Reader wrote before their role was lowered may have reached nobody.
      if (role >= Writer) assert.deepEqual(view.rows, rows);
    }
  }
}

type View = Awaited<ReturnType<typeof viewOf>>;

/**
 * Nothing proves to a device that joins later whose key it was that a member has lost, nor to one that
 * never took somebody's grant that they have been a member.
 */
async function viewOf(
  { identity, person, stores }: Device,
  groupId: string,
  recoveredUserIds: ReadonlySet<string>,
  presentKeys: ReadonlySet<string>,
) {
  const { founderKey, founderUserId, group, publicRole, roles, keys, users } =
    await getGroupAuthority(person.userContext, groupId);
  // Others know a founder who has returned by the grant alone.
  const members = [...keys.keys()].filter((userId) => userId !== founderUserId);
  const names = members.map((userId) => [userId, users.get(userId)?.name]);
  // Whoever was out when a key was lost may know the one before it, and no anchor lists either any more.
  const isPresent = ([userId, key = '']: [string, string | undefined]) =>
    !recoveredUserIds.has(userId) || presentKeys.has(key);
  const [notes, votes] = await tablesOf(stores.get(groupId)!);
  const apps = await Packages(stores.get(groupId)!.dataContext).list();
  const provenVotes = (await votes.list()).filter(
    ({ voter }) => !recoveredUserIds.has(String(voter)) && roles.has(String(voter)),
  );
  return {
    userId: identity.userId,
    publicKey: identity.keys.publicKey,
    authority: {
      ...{ founderKey, publicRole, names: Object.fromEntries(names) },
      roles: Object.fromEntries(roles),
      keys: Object.fromEntries([...keys].filter(isPresent)),
    },
    keys,
    rows: [group, apps, await notes.list(), provenVotes],
  };
}

function tablesOf(store: SyncedStore) {
  return Promise.all([store.table(notesMetaData()), store.table(votesDefinition(['poll']))]);
}

test('a group goes on, and agrees, while the keys of its members are replaced', async () => {
  silenceConsole();
  await playSeeds(20, 'replaced-keys', (seed) => new KeyHistory(seed).run());
});
