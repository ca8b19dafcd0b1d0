// People who work on two devices each, apart for months at times, and what each of them meant. The other
// trials compare devices with each other; this one knows which decision ought to stand.
import assert from 'node:assert/strict';
import { AsyncLocalStorage } from 'node:async_hooks';
import { test } from 'node:test';
import { finishRotation } from '../../orvel-device/identity/finish-rotation';
import { inheritFromRetiredKeys, leaveRetiredKey } from '../../orvel-device/identity/retired-key';
import type { InviteContext } from '../../orvel-device/invites/invite-context';
import { InviteRows } from '../../orvel-device/invites/invite-rows';
import { inviteDirectly } from '../../orvel-device/invites/issuing';
import { applyMessage } from '../../orvel-device/invites/receiving';
import { renewInvites, tidyInvites } from '../../orvel-device/invites/upkeep';
import { installSigners } from '../../orvel-device/runtime/signers';
import { groupAccessRules, localGroupAccess } from '../../orvel-device/sync/group-access';
import { newKeys } from '../../sdk/crypto/keys';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { GroupMembers } from '../../sdk/data/groups/members';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { Device as LocalDevice } from '../../sdk/device-links/device';
import { getTrustLevelFn } from '../../sdk/device-links/trust';
import { buildGroupApproval } from '../../sdk/group-approval/build-approval';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import { setAnchorFetcher } from '../../sdk/key-resolution/anchor-hooks';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import {
  deterministicGroupMemberId,
  idFromKey,
  isDeterministicPvarId,
  newid,
} from '../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../support/anchors';
import { notesMetaData } from '../support/notes-table';
import {
  foundGroup,
  type Identity,
  newIdentity,
  type Person,
  withSecretsOf,
} from '../support/people';
import { seededRandom, seedsToRun } from '../support/seeded-random';
import { votesDefinition } from '../support/signed-table';
import { type Interceptor, SyncedStore } from '../support/synced-stores';
import { openTestUser } from '../support/user-context';

const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;
const [MINUTE_MS, HOUR_MS, DAY_MS] = [60_000, 3_600_000, 86_400_000];

const LIST = 'list';
/** Where two acted apart, either may stand. With this set, the later must, whatever the clocks said. */
const LATER_COUNTS = !!process.env.LATER_COUNTS;

/**
 * Holds the device on whose behalf code runs, across awaits and in background work begun there.
 * The replaced Date and the signers both ask it.
 */
const acting = new AsyncLocalStorage<Device>();
followClocks();

/** Each device reads its own clock, also in what it does in the background. */
function followClocks(): void {
  const RealDate = Date;
  const now = () => Math.floor(acting.getStore()?.now() ?? RealDate.now());
  // Without arguments, new Date() takes the device's time. Given arguments pass unchanged, so
  // stored dates can still be parsed, and the results are real Date objects. Outside any run the
  // real clock answers.
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, args) => Reflect.construct(target, args.length > 0 ? args : [now()]),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
}

/** Somebody with two devices, and the key that they have now. */
interface Human {
  identity: Identity;
  readonly devices: Device[];
}

class Device {
  readonly deviceId = newid();
  readonly name: string;
  readonly human: Human;
  readonly stores = new Map<string, SyncedStore>();
  /**
   * Kept by the trial beside the stores, and untouched by a restart, as the data on a disk would
   * be.
   */
  readonly #knownByStoreId = new Map<string, Set<Act>>();
  /**
   * The key this device works with. It may lag behind that of its human after a rotation on the
   * other device, until pairAgain.
   */
  identity: Identity;
  /**
   * Assigned in start, which has to come before anything that uses the stores or the invites.
   */
  person!: Person;
  skewMs = 0;
  readonly #world: { time: number };

  constructor(world: { time: number }, human: Human, name: string) {
    this.#world = world;
    this.human = human;
    this.identity = human.identity;
    this.name = name;
  }

  readonly now = () => this.#world.time + this.skewMs;

  /** What has reached this copy of the store. */
  knownOf(storeId: string): Set<Act> {
    // Hands out the set itself and not a copy: what a caller adds is known from then on.
    const known = this.#knownByStoreId.get(storeId) ?? new Set();
    this.#knownByStoreId.set(storeId, known);
    return known;
  }

  /**
   * Built anew at each access, so it has the present keys and user context after a rotation or a
   * restart. The cast hides that just these members are there.
   */
  get inviteContext(): InviteContext {
    const { userContext } = this.person;
    const { userId, keys, user } = this.identity;
    const localDevice = new LocalDevice(userId, this.deviceId, keys, { userName: user.name });
    const rows = new InviteRows(userContext);
    const syncEngine = { links: [] }; // as at a start, before any other device is reached
    return { userContext, localDevice, rows, syncEngine } as unknown as InviteContext;
  }

  run<Result>(work: () => Promise<Result>): Promise<Result> {
    // The identity is read as the work begins. Work for a device has to go through here, or it
    // would run on the real clock and without that user's secrets.
    return acting.run(this, () => withSecretsOf(this.identity, work));
  }

  /** In the order of a host's start: all that it does by itself comes before it reads any other device. */
  async start(groupIds: readonly string[] = [...this.stores.keys()]): Promise<void> {
    await this.run(async () => {
      const { userId, keys, user } = this.identity;
      // Given as a function, because person is assigned only after the store has been opened.
      const localUser = localGroupAccess(userId, () => this.person.userContext);
      const storeOptions = { now: this.now, localUser };
      const opened = await openTestUser({ userId, storeId: this.deviceId, storeOptions });
      const { userContext } = opened;
      const personal = userContext.userDataContext;
      this.person = { ...this.identity, ...opened, personal };
      // Saved just once, so a later start does not overwrite what has become of the row.
      if (!(await Users(personal).get(userId))) await Users(personal).save({ ...user });
      await userContext.syncUserAndGroupObjects(userId, keys);
      await inheritFromRetiredKeys({ userContext, keys });
      // The stores that are open again after a restart include the personal one, and the set keeps
      // that from being opened twice.
      for (const storeId of new Set([userId, ...groupIds])) await this.open(storeId);
      await renewInvites(this.inviteContext);
      await this.keepUp();
    });
  }

  /** What a host does by itself while it runs. */
  async keepUp(): Promise<void> {
    await tidyInvites(this.inviteContext);
    for (const { sync } of this.stores.values()) await sync.deleteOldHistoryIfDue();
  }

  /** The list's id is of an earlier generation until a newer version of the program reads it. */
  async moveList(): Promise<void> {
    const variables = PersistentVars(this.person.personal);
    const row = await variables.findOne({ name: LIST });
    // A list that was moved already is left alone, so this may run at every restart.
    if (row && !isDeterministicPvarId(row.persistentVarId)) await variables.migrateLegacyId(row);
  }

  async open(storeId: string): Promise<void> {
    const { userId, keys } = this.identity;
    const store = await SyncedStore.open({
      ...{ user: this.person, deviceId: this.deviceId, publicKey: keys.publicKey },
      groupId: storeId === userId ? null : storeId,
      rules: groupAccessRules(() => this.identity.keys),
    });
    this.stores.set(storeId, store);
    // Notes and pages belong to groups, so the personal store gets neither table.
    for (const metaData of [notesMetaData(), votesDefinition(['poll'])]) {
      if (storeId !== userId) await store.table(metaData);
    }
  }

  async stop(): Promise<void> {
    // The stores stop syncing before their databases close. They stay in the map, from which the
    // next start takes what to open.
    for (const { sync } of this.stores.values()) await sync.dispose();
    this.person.close();
  }

  async restart(): Promise<void> {
    await this.stop();
    await this.start();
    await this.run(() => this.moveList());
  }

  async rotate(): Promise<void> {
    const { userId, keys, user } = this.identity;
    const next = { userId, keys: newKeys(), user };
    const issuedAt = new Date(this.now()).toISOString();
    const rotation = { oldSecretKey: keys.secretKey, newSecretKey: next.keys.secretKey, issuedAt };
    // Set before the run, so the rotation is finished with the secrets of the new key.
    this.identity = next;
    await this.run(() => finishRotation(this.person.userContext, rotation));
    // The rotation leaves a new row for the user, while next still holds the old one. Passing the
    // result to the human is what lets the other device notice the new key in pairAgain.
    this.identity = { ...next, user: (await Users(this.person.personal).get(userId))! };
    this.human.identity = this.identity;
    await this.restart();
  }

  /** The anchors tell it of a newer key, and its user signs in with that. */
  async pairAgain(): Promise<void> {
    const { userId, keys } = this.identity;
    const { identity } = this.human;
    if (keys.publicKey === identity.keys.publicKey) return;
    const [oldPublicKey, newPublicKey] = [keys.publicKey, identity.keys.publicKey];
    const notice = { userId, oldPublicKey, newPublicKey, detectedAt: '' };
    // The notice is left under the old key, which needs the store still open. Then the identity
    // changes, and start lets the new key inherit what was left.
    await this.run(() => leaveRetiredKey({ userContext: this.person.userContext, keys }, notice));
    await this.stop();
    this.identity = identity;
    await this.start();
  }

  async lets({ deviceId, identity }: Device): Promise<boolean> {
    const { keys, userId } = this.identity;
    // One direction only: whether this device, by what its own store says, accepts the other with
    // the key that one holds now. A meeting asks both.
    const rate = getTrustLevelFn({ userId, ...keys }, undefined, this.person.userContext);
    const { publicKey, publicBoxKey, name } = identity.user;
    const remote = { userId: identity.userId, publicKey, publicBoxKey, deviceId, userName: name };
    return this.run(async () => (await rate(remote, true)) >= TrustLevel.Unknown);
  }
}

/** What somebody did, and all that their device had by then. */
interface Act {
  readonly thing: string;
  readonly value: string;
  readonly kind: 'change' | 'removal' | 'invite';
  /**
   * The true time of the world. What the device's clock was off by stands beside it in skewMs.
   */
  readonly at: number;
  readonly skewMs: number;
  /**
   * A copy from the moment before the act. Whether one decision was made in view of another is
   * judged by this and not by time.
   */
  readonly knew: ReadonlySet<Act>;
  readonly line: string;
}

const TOPICS = ['note', 'page', 'setting', 'list', 'role'] as const;
const TROUBLES = ['restart', 'rotate', 'clock'] as const;

/** Names no outcome of an earlier one, so a history can be played again without some of them. */
interface Step {
  readonly what: (typeof TOPICS)[number] | (typeof TROUBLES)[number] | 'meet';
  readonly afterMs: number;
  /**
   * A place in the list of devices: 0 and 1 are Ann's desk and laptop, 2 and 3 Bob's, 4 and 5
   * Cat's.
   */
  readonly by: number;
  readonly other: number;
  /**
   * From 0 to 999, of which each decision takes its own remainder. With 7, a role step keeps up
   * first (7 % 2 is 1), concerns Dan (7 % 3 is 1) and asks for Reader (7 % 5 is 2).
   */
  readonly choice: number;
}

/** A history has few topics and troubles, so that they meet often. */
function stepsOf(seed: number): Step[] {
  const { below, pick } = seededRandom(Math.imul(seed, 0x9e3779b1));
  const topics = [pick(TOPICS), pick(TOPICS)];
  // Each trouble is in or out by an even chance. If none is in, its share of the steps goes to the
  // topics.
  const troubles = TROUBLES.filter(() => below(2) > 0);
  // Gives 20 to 49 steps. Of eight entries for what happens, three are meetings, one is a trouble
  // and four are the two topics, which may be the same. A pause lasts from one minute to 60 days,
  // and half the entries for who acts are Ann's devices.
  return Array.from({ length: 20 + below(30) }, () => ({
    what: pick([
      ...topics,
      ...topics,
      pick(troubles.length > 0 ? troubles : topics),
      'meet',
      'meet',
      'meet',
    ]),
    afterMs: pick([MINUTE_MS, HOUR_MS, DAY_MS, 20 * DAY_MS]) * (1 + below(3)),
    by: pick([0, 0, 1, 1, 2, 3, 4, 5]),
    other: pick([0, 0, 1, 1, 2, 3, 4, 5]),
    choice: below(1000),
  }));
}

class History {
  time = Date.now();
  readonly lines: string[] = [];
  #startedAt = this.time;
  readonly #acts: Act[] = [];
  /**
   * Guests have no devices. Their answers are made up in answerInvites.
   */
  readonly #guests = ['Dan', 'Eve'].map((name) => newIdentity(name));
  /**
   * One open invite for each guest: a later one replaces the earlier, which then gets no answer.
   */
  readonly #openInvites = new Map<Identity, { by: Device; inviteNonce: string }>();
  readonly #humans: Human[] = ['Ann', 'Bob', 'Cat'].map((name) => {
    const human: Human = { identity: anchored(newIdentity(name), anchorAt(name)), devices: [] };
    for (const kind of ['desk', 'laptop'])
      human.devices.push(new Device(this, human, `${name}'s ${kind}`));
    return human;
  });
  readonly #devices = this.#humans.flatMap(({ devices }) => devices);
  readonly #refusals: string[] = [];
  #groupId = '';

  /** Answers what stands against somebody's will. */
  async play(steps: readonly Step[]): Promise<string[]> {
    // Answers with the identity that the human has now, so a device that still holds an older key
    // can learn of the newer.
    setAnchorFetcher(async (_anchor, userId) =>
      listing(this.#humans.find(({ identity }) => identity.userId === userId)!.identity, 0),
    );
    try {
      await this.#begin();
      for (const step of steps) {
        // Answers come before the pause and not after it. Of the possible pauses, those of 20, 40
        // and 60 days reach the limit; after shorter ones, a choice divisible by three decides.
        const isTimeToAnswer = step.afterMs >= 10 * DAY_MS || step.choice % 3 === 0;
        if (isTimeToAnswer) await this.#answerInvites();
        this.time += step.afterMs;
        const device = this.#devices[step.by]!;
        if (step.choice % 2 > 0) await device.run(() => device.keepUp());
        // Everybody keeps the role for all that they do here.
        await this.#take(step).catch((error) => {
          // A refused step does not end the history. It is kept, and counts as a fault at the end.
          this.#refusals.push(`${this.#tell(device, 'is refused')}: ${error.message}`);
        });
      }
      await this.#answerInvites();
      return await this.#end();
    } finally {
      // Also after a failure in the middle, when some devices may not have started. Their errors
      // would hide the first one.
      for (const device of this.#devices) await device.stop().catch(() => {});
    }
  }

  async #begin(): Promise<void> {
    for (const device of this.#devices) await device.start();
    installSigners((userId) => {
      // Signs for the user of the acting device alone. Code that signs outside of run finds no
      // device here and throws.
      const { identity } = acting.getStore()!;
      return identity.userId === userId ? identity.keys.secretKey : '';
    });
    const [founder] = this.#devices as [Device];
    await founder.run(async () => {
      this.#groupId = (await foundGroup(founder.person)).dataContextId;
      await founder.open(this.#groupId);
    });
    // Bob becomes an Owner and Cat an Admin, each on the desk. The laptops join further down,
    // through their own user's desk.
    for (const [index, role] of [Owner, Admin].entries()) {
      const joiner = this.#humans[index + 1]!.devices[0]!;
      const { userId, publicKey, publicBoxKey } = joiner.identity.user;
      // Approving and joining are separate runs, since each needs the clock and the secrets of its
      // own device.
      const approval = await founder.run(() =>
        buildGroupApproval(founder.person.userContext, {
          ...{ groupId: this.#groupId, role, joiner: { userId, publicKey, publicBoxKey } },
          ...{ approverKeys: founder.identity.keys, approverDeviceId: founder.deviceId },
        }),
      );
      await joiner.run(async () => {
        const { userContext } = joiner.person;
        // The approval brings the group into the user's context. Only then can the user be entered
        // there and the store be opened.
        await importGroupApproval(userContext, approval, joiner.identity.keys);
        await userContext.syncMyUserToAllGroups();
        await joiner.open(this.#groupId);
      });
    }
    await this.#setRole(founder, this.#guests[0]!, Reader); // the other may be invited later
    await this.#answerInvites();
    for (const { devices } of this.#humans) {
      const [desk, laptop] = devices as [Device, Device];
      await desk.run(async () => {
        // A random id makes this a list of the earlier generation, which moveList will find. Saved
        // before the devices meet, it is one row on both.
        const row = { persistentVarId: newid(), name: LIST, scope: 'user' } as const;
        await PersistentVars(desk.person.personal).save({ ...row, value: { value: 'empty' } });
      });
      // The laptop learns of the group from the personal store, so this meeting has to come before
      // it opens the group.
      await this.#meet(desk, laptop);
      await laptop.run(() => laptop.open(this.#groupId));
    }
    await this.#meetAll();
    this.time += 400 * DAY_MS; // so that no clock is ever behind the accounts
    this.#startedAt = this.time;
    // Drops the story of the set-up, while the acts recorded in it, such as Dan's invite, stay and
    // are judged at the end.
    this.lines.length = 0;
  }

  async #take({ what, by, other, choice }: Step): Promise<void> {
    const device = this.#devices[by]!;
    switch (what) {
      case 'meet':
        return this.#meet(device, this.#devices[other]!);
      case 'role': {
        // None stands twice, so two of five choices take the role away. The next line picks Dan
        // for two of three choices and Eve for the third.
        const role = [None, None, Reader, Writer, Admin][choice % 5]!;
        await this.#setRole(device, this.#guests[choice % 3 > 0 ? 0 : 1]!, role);
        // An invite is on both devices of whoever made it before it is answered.
        if (choice % 2 > 0) for (const own of device.human.devices) await this.#meet(device, own);
        return;
      }
      case 'restart':
        this.#tell(device, 'is started again');
        return device.restart();
      case 'rotate':
        // The device may still hold an older key. It takes over the present one first, so that
        // keys follow each other in one line.
        await device.pairAgain();
        this.#tell(device, 'replaces the key');
        return device.rotate();
      case 'clock':
        return this.#changeClock(device, choice);
      default:
        return this.#write(device, what);
    }
  }

  /** Sometimes both devices of a user go wrong, as after a power cut. */
  #changeClock(device: Device, choice: number): void {
    const wrong = this.#devices.filter(({ skewMs }) => skewMs !== 0);
    // If any clock is wrong, this step sets all of them right; otherwise it makes some wrong. With
    // choice 12 and all clocks right, 12 % 5 is 2 and 12 % 4 is 0, so both devices of that user go
    // 720 hours ahead.
    const hours = wrong.length > 0 ? 0 : [1, 9, 24 * 30, 24 * 365, -24 * 30][choice % 5]!;
    const changed = choice % 4 === 0 ? device.human.devices : [device];
    for (const one of wrong.length > 0 ? wrong : changed) {
      one.skewMs = hours * HOUR_MS;
      this.#tell(
        one,
        hours === 0 ? 'has the right time again' : `has a clock ${hours} hours ahead`,
      );
    }
  }

  async #write(device: Device, topic: string): Promise<void> {
    const store = device.stores.get(this.#groupId)!;
    const { userId, user } = device.human.identity;
    // Numbered by the acts so far, so the value found at the end tells which act it came from.
    const value = `text ${this.#acts.length}`;
    const isOwn = topic === 'page' || topic === 'list';
    await device.run(async () => {
      if (topic === 'note') {
        const notes = await store.table(notesMetaData());
        await notes.save({ noteId: idFromKey('note'), title: value });
      } else if (topic === 'page') {
        const pages = await store.table(votesDefinition(['poll']));
        await pages.save({ voter: userId, poll: 'page', note: value });
      } else {
        const [{ personal }, name] = [device.person, topic === 'list' ? LIST : 'colour'];
        const variables = PersistentVars(topic === 'list' ? personal : store.dataContext);
        const scope = topic === 'list' ? 'user' : 'group';
        // A row that exists keeps its id, so a list of the earlier generation is saved under its
        // old id until it is moved.
        const row = (await variables.findOne({ name })) ?? { persistentVarId: '', name, scope };
        await variables.save({ ...row, value: { value } });
      }
    });
    // These words are a key as well as text: end, mayStand and read find the topic and its owner
    // by how they begin and end. A change of wording must be made there too.
    const thing = isOwn ? `the ${topic} of ${user.name}` : `the ${topic}`;
    // Noted after the write, so one that was refused leaves no act behind.
    this.#note(device, { thing, value, kind: 'change' });
  }

  async #setRole(device: Device, guest: Identity, role: GroupMemberRole): Promise<void> {
    const held = await this.#roleOf(device, guest);
    // Confirming the role that this device already sees is no decision, and leaves no act.
    if (role === held) return;
    await device.run(async () => {
      const members = GroupMembers(device.person.userContext.getDataContext(this.#groupId));
      const groupMemberId = deterministicGroupMemberId(this.#groupId, guest.userId);
      const { userId, keys } = guest;
      const grant = { groupMemberId, groupId: this.#groupId, userId, publicKey: keys.publicKey };
      // A role is taken away by deleting the row and altered by signing it again, while somebody
      // who has none must be invited.
      if (role === None) await members.delete(groupMemberId);
      else if (held !== None) await members.signAndSave({ ...grant, role });
      else await this.#invite(device, guest, role);
    });
    // From Reader to None is a removal, from None to Reader an invite, from Reader to Admin a
    // change. mayStand treats the three differently.
    const kind = role === None ? 'removal' : held === None ? 'invite' : 'change';
    this.#note(device, { thing: `the role of ${guest.user.name}`, value: `${role}`, kind });
  }

  async #invite(device: Device, guest: Identity, role: GroupMemberRole): Promise<void> {
    const { personal } = device.person;
    const { userId } = guest;
    if (!(await Users(personal).get(userId))) await Users(personal).save({ ...guest.user });
    // The guest's row and a trust level of Known are in place before the invite is made.
    await setUserTrustLevel(userId, TrustLevel.Known, personal);
    const { nonce } = await inviteDirectly(device.inviteContext, {
      ...{ groupId: this.#groupId, userId, role },
    });
    this.#openInvites.set(guest, { by: device, inviteNonce: nonce! });
  }

  /** Guests always accept, and their answer reaches the device that has invited them. */
  async #answerInvites(): Promise<void> {
    for (const [guest, { by, inviteNonce }] of this.#openInvites) {
      const { userId, publicKey, publicBoxKey } = guest.user;
      const sender = { userId, publicKey, publicBoxKey };
      const groupId = this.#groupId;
      const answer = { inviteNonce, groupId, by: sender, byDeviceId: newid() };
      await by.run(async () => {
        const message = { kind: 'invite-accepted', ...answer } as const;
        // The answer is applied directly on the inviting device. The others hear of it when they
        // meet that device.
        await applyMessage(by.inviteContext, { message, sender, box: {} as never });
        const group = by.person.userContext.getDataContext(groupId);
        // The guest may have no role in spite of the answer, as when the invite was withdrawn
        // before. Then no user row is put into the group.
        if ((await this.#roleOf(by, guest)) > None) await Users(group).save({ ...guest.user });
      });
      this.#tell(by, `hears that ${guest.user.name} accepts`);
    }
    this.#openInvites.clear();
  }

  async #roleOf(device: Device, { userId }: Identity): Promise<GroupMemberRole> {
    // Asks for the authority that the store yields, and not for a row of the members. Whoever is
    // missing from it has the role None.
    const { roles } = await device.run(() =>
      getGroupAuthority(device.person.userContext, this.#groupId),
    );
    return roles.get(userId) ?? None;
  }

  #note(device: Device, { thing, value, kind }: Pick<Act, 'thing' | 'value' | 'kind'>): void {
    const line = this.#tell(device, `${kind}: ${thing} is "${value}"`);
    // Lists travel with the personal store and all else with the group's, so what is known is kept
    // apart in the same way.
    const known = device.knownOf(
      thing.startsWith('the list') ? device.identity.userId : this.#groupId,
    );
    const { time: at } = this;
    const { skewMs } = device;
    // Copied before the act itself is added. Otherwise every act would know itself, and mayStand
    // would find none that is last.
    const act: Act = { thing, value, kind, at, skewMs, knew: new Set(known), line };
    this.#acts.push(act);
    known.add(act);
  }

  #tell({ name }: Device, what: string): string {
    const line = `${this.#day()} ${name}, ${what}`;
    this.lines.push(line);
    return line;
  }

  #day(): string {
    return `day ${((this.time - this.#startedAt) / DAY_MS).toFixed(2)}:`;
  }

  async #meet(one: Device, other: Device): Promise<void> {
    // A device does not meet itself, so callers may loop over all of them. A clock that is wrong
    // here is off by an hour or more, so its device meets just those that are wrong by the same
    // amount.
    if (one === other || Math.abs(one.skewMs - other.skewMs) > 5 * MINUTE_MS) return;
    // Both take over the newest key of their user first, since the question of trust below depends
    // on the keys.
    for (const device of [one, other]) await device.pairAgain();
    if (!(await one.lets(other)) || !(await other.lets(one))) {
      this.lines.push(`${this.#day()} ${one.name} and ${other.name} do not trust each other`);
      return;
    }
    this.#tell(one, `meets ${other.name}`);
    for (const [ours, theirs] of [
      [one, other],
      [other, one],
    ] as const) {
      for (const [storeId, store] of ours.stores) {
        const source = theirs.stores.get(storeId);
        // Stores go by id, so devices of different people share the group alone and pass over each
        // other's personal stores.
        if (!source) continue;
        // The request is answered in a run of the other device, with its clock and secrets,
        // although ours is the one that asks.
        const line: Interceptor = (_name, request, pass) => theirs.run(() => pass(request));
        const isAll = await ours.run(() => store.pullFrom(source, line));
        // Knowledge passes on only when everything was pulled. After a partial pull nothing is
        // claimed, so no act is taken to have been made in view of something that was not there.
        if (isAll) for (const act of theirs.knownOf(storeId)) ours.knownOf(storeId).add(act);
        else this.lines.push(`${this.#day()} ${ours.name} has to wait for some of that`);
      }
    }
  }

  async #meetAll(): Promise<void> {
    this.time += HOUR_MS;
    const count = this.lines.length;
    // Comparing names gives each pair once, 15 for the six devices. News may need a pair that has
    // already met, so one pass need not be enough.
    for (const one of this.#devices)
      for (const other of this.#devices) if (one.name < other.name) await this.#meet(one, other);
    // Cuts off what these meetings reported, to keep the story readable.
    this.lines.length = count;
  }

  async #end(): Promise<string[]> {
    for (const device of this.#devices) {
      // Devices with different clocks would refuse to meet, and then could not come to rest
      // together.
      device.skewMs = 0;
      await device.run(() => device.keepUp());
    }
    this.lines.push(`${this.#day()} all meet`);
    const progress = () =>
      this.#devices
        .map(({ stores }) => stores.get(this.#groupId)!.sync.store.log.latestAppliedAt())
        .join();
    // Ends after a round in which no device applied anything new to its group's store. Ten rounds
    // may run, and needing an eleventh fails.
    for (let before = '', round = 0; before !== progress(); round++) {
      assert.ok(round < 10, 'the devices never come to rest');
      before = progress();
      await this.#meetAll();
    }
    const faults = [...this.#refusals];
    for (const thing of new Set(this.#acts.map((act) => act.thing))) {
      const readers = this.#devices.filter(
        ({ human }) => !thing.startsWith('the list') || thing.endsWith(human.identity.user.name),
      );
      const values = await Promise.all(readers.map((device) => this.#read(device, thing)));
      const standing = this.#mayStand(thing);
      const [value] = values;
      // Three questions in order: do the devices agree, is the agreed value one that may stand,
      // and was it preferred to something clearly later. The first that fails is the fault
      // reported for this thing.
      if (new Set(values).size > 1) faults.push(`${thing} differs: ${values.join(', ')}`);
      else if (!standing.some((act) => act.value === value)) {
        const meant = standing.map(({ line }) => line).join(' or ');
        faults.push(`${thing} is "${value}" on all devices, and not as meant: ${meant}`);
      } else {
        const later = this.#overruled(standing, value);
        if (later)
          faults.push(`${thing} is "${value}" on all devices, over the later: ${later.line}`);
      }
    }
    return faults;
  }

  /** The acts that nobody has acted upon, without the changes of a role that was taken away. */
  #mayStand(thing: string): Act[] {
    const acts = this.#acts.filter((act) => act.thing === thing);
    // Say Ann writes A, Bob has seen it and writes B, and Cat, who has heard of neither, writes C.
    // A is out because Bob knew it, while B and C may both stand.
    const last = acts.filter((act) => !acts.some(({ knew }) => knew.has(act)));
    const removals = last.filter(({ kind }) => kind === 'removal');
    // Whoever was invited again since has the role by that invite.
    const isOver = ({ kind, knew }: Act) =>
      kind === 'change' &&
      removals.some((removal) =>
        acts.every((act) => act.kind !== 'invite' || !knew.has(act) || removal.knew.has(act)),
      );
    // If Ann removes Dan while Bob, apart from her, makes him an Admin, Bob's change is dropped
    // and the removal stands. It is kept if Bob knew of an invite that Ann had not heard of.
    return last.filter((act) => !isOver(act));
  }

  /** What was done a day or more after all that says so, on a device that had not heard of it. */
  #overruled(standing: readonly Act[], value: unknown): Act | undefined {
    // Nothing is claimed where an invite or a removal may stand, or where a clock was behind.
    const isOpen = standing.some(({ kind, skewMs }) => kind !== 'change' || skewMs < 0);
    if (!LATER_COUNTS || isOpen) return undefined;
    const latest = standing.reduce((one, other) => (other.at > one.at ? other : one));
    // With the latest act on day 10, a value from day 9.5 passes, and one from day 8 is reported
    // as having won over the later act.
    const isRecent = standing.some((act) => act.value === value && act.at > latest.at - DAY_MS);
    return isRecent ? undefined : latest;
  }

  async #read(device: Device, thing: string): Promise<string | undefined> {
    const store = device.stores.get(this.#groupId)!;
    const owner = this.#humans.find(({ identity }) => thing.endsWith(` of ${identity.user.name}`));
    const guest = this.#guests.find(({ user }) => thing.endsWith(` of ${user.name}`));
    if (guest) return `${await this.#roleOf(device, guest)}`;
    // Comes before the question of an owner, because the list of Ann also ends in her name and
    // would be read as her page.
    if (thing.startsWith('the list')) {
      const variables = PersistentVars(device.person.personal);
      return (await variables.findOne({ name: LIST }))?.value.value as string | undefined;
    }
    if (owner) {
      const pages = await store.table(votesDefinition(['poll']));
      return (await pages.findOne({ voter: owner.identity.userId }))?.note as string | undefined;
    }
    if (thing === 'the note')
      return (await (await store.table(notesMetaData())).get(idFromKey('note')))?.title as string;
    // What is left is the group's setting, which is stored under the name colour.
    const setting = await PersistentVars(store.dataContext).findOne({ name: 'colour' });
    return setting?.value.value as string | undefined;
  }
}

interface Outcome {
  readonly steps: readonly Step[];
  readonly faults: readonly string[];
  readonly lines: readonly string[];
}

async function outcomeOf(steps: readonly Step[]): Promise<Outcome> {
  const history = new History();
  const faults = await history.play(steps);
  return { steps, faults, lines: history.lines };
}

/** Leaves out whatever the first fault does not need. */
async function shortened(outcome: Outcome): Promise<Outcome> {
  // Leaving out steps changes the numbers of the texts and what follows the colon, so neither is
  // compared. Both "the note differs: text 3, text 5" and "the note differs: text 1, text 2"
  // become "the note differs".
  const outlineOf = (fault = '') => fault.replace(/text \d+/g, 'text').split(':')[0];
  const outline = outlineOf(outcome.faults[0]);
  let shortest = outcome;
  // Tries to drop large pieces first and then smaller ones: for 40 steps, pieces of 20, 10, 5, 2
  // and 1.
  for (let size = outcome.steps.length >> 1; size > 0; size >>= 1) {
    for (let from = 0; from < shortest.steps.length; ) {
      const shorter = await outcomeOf(shortest.steps.toSpliced(from, size));
      // After a successful cut the place stays the same, as the steps behind it have moved up.
      // Otherwise the piece is needed and is passed over.
      if (shorter.faults.some((fault) => outlineOf(fault) === outline)) shortest = shorter;
      else from += size;
    }
  }
  return shortest;
}

for (const seed of seedsToRun(20)) {
  test(`what the people of history ${seed} meant stands`, async (t) => {
    // Mocked through the test's own context, so the console is itself again when the test ends.
    for (const level of ['log', 'warn', 'error'] as const) t.mock.method(console, level, () => {});
    const outcome = await outcomeOf(stepsOf(seed));
    if (outcome.faults.length === 0) return;
    // Shortening plays the history many times over, so it is done only when a seed was asked for.
    // The message then gives the faults first and the story after them.
    const { faults, lines } = process.env.SEED ? await shortened(outcome) : outcome;
    const hint = `A shorter history: SEED=${seed} npm test -- last-word`;
    assert.fail([...faults, ...lines, hint].join('\n'));
  });
}
