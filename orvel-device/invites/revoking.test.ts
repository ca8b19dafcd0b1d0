import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Groups } from '../../sdk/data/groups/groups';
import { type GroupMember, GroupMembers } from '../../sdk/data/groups/members';
import { readGroupSecretKey, saveGroupSecretKey } from '../../sdk/data/groups/secret-key';
import type { Invite } from '../../sdk/data/invites';
import { Users } from '../../sdk/data/users/users';
import type { OrvelInvite } from '../../sdk/invites/shapes';
import { newInviteNonce } from '../../sdk/invites/tokens';
import { ASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicGroupMemberId, newid } from '../../sdk/util/ids';
import { openGroupStore } from '../../test/support/group-store';
import { askByLink, inviteContextOf } from '../../test/support/invite-context';
import {
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
  withSecretsOf,
} from '../../test/support/people';
import { converge, forgeChange, SyncedStore } from '../../test/support/synced-stores';
import { noteReading } from '../sync/apply/next-keys';
import { approveRequest, denyRequest } from './approving';
import type { InviteContext } from './invite-context';
import { inviteIdOf } from './invite-rows';
import { issueGroupLink } from './links';
import { applyMessage } from './receiving';
import { revoke } from './revoking';
import { tidyInvites } from './upkeep';

const { None, Reader, Writer, Admin } = GroupMemberRole;
const [HOUR_MS, DAY_MS] = [3_600_000, 86_400_000];

type Name = 'ann' | 'laptop' | 'phone' | 'bob';

interface Leader {
  readonly context: InviteContext;
  readonly store: SyncedStore;
  readonly personal: SyncedStore;
}

/** Ann, who has three devices, and Bob lead a group. They may invite Dan. Each step takes an hour. */
class Leaders {
  readonly dan = newIdentity('Dan');
  readonly #eve = newIdentity('Eve');
  readonly #setTime: (time: number) => void;
  #time = Date.now();
  #leaders!: Record<'ann', Leader> & Partial<Record<Name, Leader>>;
  readonly #invites = new Map<string, Invite>();
  readonly #links = new Map<string, OrvelInvite>();
  #requestId = '';

  constructor(setTime: (time: number) => void) {
    this.#setTime = setTime;
  }

  /** Ann's other devices are there if the steps name them. */
  async found(steps = ''): Promise<void> {
    const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
    const group = await foundGroup(ann);
    const a = await openGroupStore(ann, group.dataContextId);
    await joinGroup(group, bob, Admin);
    const b = await openGroupStore(bob, group.dataContextId);
    const { dataContextId } = group;
    const secretKey = await readGroupSecretKey(ann.userContext, dataContextId, ann.keys.secretKey);
    const row = await Groups(bob.personal).get(dataContextId);
    await withSecretsOf(bob, () =>
      saveGroupSecretKey(bob.personal, dataContextId, secretKey, row!, ASKED),
    );
    const leads = async (person: Person, store: SyncedStore): Promise<Leader> => {
      const personal = await SyncedStore.open({ user: person, groupId: null });
      return { context: inviteContextOf(person), store, personal };
    };
    this.#leaders = { ann: await leads(ann, a), bob: await leads(bob, b) };
    const another = async (): Promise<Leader> => {
      const device = await openPerson(ann, { storeId: newid() });
      const personal = await SyncedStore.open({ user: device, groupId: null });
      await converge(this.#leaders.ann.personal, personal);
      const store = await openGroupStore(device, group.dataContextId);
      await store.pullFrom(a);
      const context = inviteContextOf(device);
      return { context, store, personal };
    };
    for (const name of ['laptop', 'phone'] as const) {
      if (steps.includes(name)) this.#leaders[name] = await another();
    }
    await this.meet();
  }

  /** The roles that Dan has with each of them, once they have met. */
  async play(steps: string): Promise<GroupMemberRole[]> {
    await this.act(steps);
    await this.meet();
    return Promise.all(Object.values(this.#leaders).map(({ store }) => this.#roleIn(store)));
  }

  async act(steps: string): Promise<void> {
    for (const step of steps.split(', ')) {
      this.#pass(HOUR_MS);
      const [name = '', what = '', role, at = role] = step.split(' ');
      if (name === 'clock') this.#pass(Number(what) * DAY_MS);
      else if (name === 'meet') await this.meet(what.split('+').filter(Boolean) as Name[]);
      else if (name === 'eve') await this.#receiveRemoval(this.#eve, Date.now());
      else if (name === 'hear') await this.#hear(Object.values(this.#leaders));
      else if (step === 'dan leaves') await this.#receiveRemoval(this.dan, Date.now());
      else if (what === 'asks') await this.#ask(role as Name);
      else if (what === 'comes') await this.#come(this.#leaders[role as Name]!);
      else if (name === 'dan') await this.#answer(what as 'accepts', role as Name, at as Name);
      else if (step.endsWith('revokes the link')) await this.#revokeLink(name as Name);
      else if (what === 'revokes') await this.#revoke(name as Name, role as Name);
      else await this.#decide(name as Name, what, Number(role) as GroupMemberRole);
    }
  }

  roleAt(name: Name): Promise<GroupMemberRole> {
    return this.#roleIn(this.#leaders[name]!.store);
  }

  latestWrites(): number[] {
    return Object.values(this.#leaders).map(({ store }) => store.sync.store.log.latestAppliedAt());
  }

  async statusOf(name: Name) {
    const { inviteId } = this.#invites.get(name)!;
    return (await this.#leaders[name]!.context.rows.get(inviteId))?.status;
  }

  /** By somebody whom Bob has made a Writer again, and dated just after Bob's invite. */
  async forgeRemoval(): Promise<void> {
    const { ann, bob } = this.#leaders;
    const mo = newIdentity('Mo');
    for (const [{ store }, role] of [
      [ann, Admin],
      [bob!, Writer],
    ] as const) {
      await this.#members(store).signAndSave(this.#grant(store, role, mo));
      await this.meet();
    }
    await this.#receiveRemoval(mo, this.#invites.get('bob')!.createdAt.getTime() + 1);
  }

  /** Ann's first device gets it. */
  async #receiveRemoval(by: Identity, signedAt: number): Promise<void> {
    const { store } = this.#leaders.ann;
    const dated = { deleted: true, signedAt };
    const value = signedMembership(store.dataContext.dataContextId, by, this.dan, None, dated);
    const about = { tableName: 'GroupMembers', recordId: value.groupMemberId };
    await store.receive([forgeChange({ ...about, value, createdAt: signedAt })], by.user);
  }

  /** All of them, or those who are named. */
  async meet(names: readonly Name[] = []): Promise<void> {
    const everybody = Object.keys(this.#leaders) as Name[];
    const present = names.length > 0 ? names : everybody;
    const leaders = present.map((name) => this.#leaders[name]!);
    const ofAnn = present.filter((name) => name !== 'bob').map((name) => this.#leaders[name]!);
    for (let round = 0; round < 3; round++) {
      await this.#hear(leaders);
      await converge(...ofAnn.map(({ personal }) => personal));
      for (const { context } of leaders) await tidyInvites(context.rows);
    }
  }

  /** Of what the others have written, before any program has looked at what follows. */
  async #hear(leaders: readonly Leader[]): Promise<void> {
    await converge(...leaders.map(({ store }) => store));
  }

  async #decide(name: Name, what: string, role: GroupMemberRole): Promise<void> {
    const { context, store } = this.#leaders[name]!;
    const members = this.#members(store);
    if (what === 'invites') this.#invites.set(name, await this.#invite(context, members, role));
    else if (what === 'admits' || what === 'opens') {
      await this.#handOut(name, role, what === 'opens' ? 'open' : 'approve');
      await this.#ask(name);
    } else if (what === 'receives') {
      await this.#handOut(name, role, 'approve');
      this.#requestId = await askByLink(context, this.#links.get(name)!, this.dan);
    } else if (what === 'approves') {
      await approveRequest(context, await context.rows.pending(this.#requestId));
      await Users(store.dataContext).save({ ...this.dan.user });
    } else if (what === 'denies') {
      await denyRequest(context, await context.rows.pending(this.#requestId));
    } else if (what === 'links') await this.#handOut(name, role, 'open');
    else if (what === 'gives') await members.signAndSave(this.#grant(store, role));
    else if (what === 'lowers') {
      const { userId } = this.#leaders.bob!.context.userContext;
      await members.signAndSave({ ...(await members.findOne({ userId }))!, role });
    } else if (what === 'appoints') await members.signAndSave(this.#grant(store, role, this.#eve));
    else if (what === 'vanishes') delete this.#leaders[name];
    else if (what === 'removes') await members.delete(this.#grant(store, None).groupMemberId);
    else if (what === 'leaves') {
      const own = await members.findOne({ userId: context.userContext.userId });
      const farewell = { ...own!, role: None, deleted: true };
      await members.signAndSave(farewell);
      await this.#leaders.ann.store.pullFrom(store);
      delete this.#leaders[name];
    } else if (what === 'waits') {
      this.#pass((role || 8) * DAY_MS);
      noteReading(store.sync.store, { publicKey: 'member' }, 0); // who knows nothing new
      await store.sync.settle();
      await tidyInvites(context.rows);
    }
  }

  /** Their own invite, or that of another device of theirs. */
  async #revoke(name: Name, issuer = name) {
    const { context } = this.#leaders[name]!;
    return revoke(context, await context.rows.pending(this.#invites.get(issuer)!.inviteId));
  }

  /** By which Dan has asked last. */
  async #revokeLink(name: Name): Promise<void> {
    const { context } = this.#leaders[name]!;
    const { parentInviteId = '' } = await context.rows.pending(this.#requestId);
    await revoke(context, (await context.rows.get(parentInviteId))!);
  }

  async #invite(
    context: InviteContext,
    members: ReturnType<typeof GroupMembers>,
    role: GroupMemberRole,
  ) {
    const { userId, keys } = this.dan;
    const groupId = members.groupId!;
    const grant = { groupId, userId, publicKey: keys.publicKey, role };
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    const nonce = newInviteNonce();
    await members.signAndSave({ ...grant, groupMemberId }, { invite: { id: nonce } });
    return context.rows.add({
      ...{ inviteId: inviteIdOf.issued(nonce), nonce, groupId, role, epoch: 0 },
      ...{ direction: 'out', type: 'group', mode: 'direct', counterpart: senderOf(this.dan) },
      expiresAt: new Date(Date.now() + 7 * DAY_MS),
    });
  }

  async #handOut(name: Name, role: GroupMemberRole, mode: 'approve' | 'open'): Promise<void> {
    const { context, store } = this.#leaders[name]!;
    const terms = { groupId: store.dataContext.dataContextId, role, mode, uses: 1 } as const;
    this.#links.set(name, (await issueGroupLink(context, terms)).token);
  }

  /** By the link that they have handed out last. */
  async #ask(name: Name): Promise<void> {
    const { context, store } = this.#leaders[name]!;
    const request = await context.rows.get(
      await askByLink(context, this.#links.get(name)!, this.dan),
    );
    if (request?.status === 'pending') await approveRequest(context, request);
    await Users(store.dataContext).save({ ...this.dan.user });
  }

  /** Whoever says yes comes, and brings their profile to the device that gets the letter. */
  async #answer(what: 'accepts' | 'declines', name: Name, at: Name): Promise<void> {
    const { context } = this.#leaders[at]!;
    const by = senderOf(this.dan);
    const about = { inviteNonce: this.#invites.get(name)!.nonce!, by };
    const box = { contents: 'a', nonce: 'a', fromPublicKey: '' };
    const message =
      what === 'accepts'
        ? ({ kind: 'invite-accepted', ...about, byDeviceId: newid() } as const)
        : ({ kind: 'invite-decline', ...about } as const);
    await applyMessage(context, { message, sender: by, box });
    if (what === 'accepts') await this.#come(this.#leaders[at]!);
  }

  /** Also without a word to whoever has invited him. */
  async #come({ store }: Leader): Promise<void> {
    await Users(store.dataContext).save({ ...this.dan.user });
  }

  #grant(
    { dataContext }: SyncedStore,
    role: GroupMemberRole,
    { userId, keys } = this.dan,
  ): Omit<GroupMember, 'signature'> {
    const groupId = dataContext.dataContextId;
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    return { groupMemberId, groupId, userId, publicKey: keys.publicKey, role };
  }

  #roleIn(store: SyncedStore): Promise<GroupMemberRole> {
    return this.#members(store).roleOf(this.dan.userId);
  }

  #members({ dataContext }: SyncedStore) {
    return GroupMembers(dataContext);
  }

  #pass(ms: number): void {
    this.#time += ms;
    this.#setTime(this.#time);
  }
}

function senderOf({ userId, keys: { publicKey, publicBoxKey } }: Identity) {
  return { userId, publicKey, publicBoxKey };
}

test('an invite that comes to nothing takes back what it gave, and nothing else', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { setTime } = t.mock.timers;
  for (const [steps, role] of [
    // Her clock was a year ahead when she invited him first.
    [
      'clock 365, ann invites 40, dan accepts ann, clock -365, ann removes, ann invites 20, dan declines ann',
      None,
    ],
    // What an open link gives is no decision, also where the user had taken one on another device.
    ['ann invites 20, dan accepts ann, ann removes, laptop opens 40', None],
    [
      'bob invites 40, dan accepts bob, bob removes, ann invites 40, ann revokes, ann opens 40',
      None,
    ],
    ['ann invites 60, dan accepts ann, laptop opens 40, meet bob+laptop', Admin],
    [
      'bob invites 40, dan accepts bob, bob gives 20, ann invites 40, ann revokes, ann opens 40',
      Reader,
    ],
    ['ann opens 40, laptop opens 20', Reader],
    ['ann opens 40, ann removes, ann gives 20, laptop invites 40, laptop revokes', Reader],
    [
      'bob invites 40, dan accepts bob, meet ann+bob, ann removes, ann gives 20, laptop invites 40, dan declines laptop',
      Reader,
    ],
    [
      'ann opens 40, meet ann+bob, bob gives 20, laptop invites 60, meet ann+laptop, dan declines laptop',
      Reader,
    ],
    [
      'laptop admits 40, laptop removes, meet bob+laptop, bob invites 40, dan accepts bob, ann opens 20',
      Writer,
    ],
    ['ann admits 40, ann removes, bob opens 40, phone opens 40', None],
    // Nor does an older link bring him back, though the laptop has yet to hear of the removal, and he declines its invite.
    ['bob opens 40, meet ann+bob, ann removes, laptop invites 20, dan declines laptop', None],
    // Her laptop hears from Bob that he has declined her invite, before the desk has told it of that.
    [
      'laptop opens 60, ann invites 40, dan declines ann, laptop gives 40, meet ann+bob, meet laptop+bob',
      Writer,
    ],
    // He has come to Bob, and his yes has yet to reach her.
    ['ann invites 20, meet, dan comes bob, meet, ann waits', Reader],
    // He may come back once he has left, and what he had before is over.
    ['ann invites 60, dan accepts ann, meet, dan leaves, ann opens 40', Writer],
    ['ann admits 60, meet, dan leaves, ann invites 20, ann revokes, ann admits 20', Reader],
    // He stays where the other Admin had let him in, also once that one is none any more.
    [
      'bob invites 40, dan accepts bob, ann invites 20, dan declines ann, meet, ann lowers 20',
      Writer,
    ],
    ['bob opens 40, ann invites 20, dan declines ann, meet, ann lowers 20', Writer],
    ['bob invites 20, dan accepts bob, meet, ann lowers 20, ann waits 61', Reader],
    // Each has invited him, not knowing of the other's invite.
    ['ann invites 40, bob invites 20, dan accepts ann, bob revokes', Writer],
    ['bob invites 20, ann invites 40, dan accepts ann, bob revokes', Writer],
    ['ann invites 40, bob invites 20, meet, dan declines ann, dan declines bob', None],
    ['ann invites 40, bob invites 20, meet, dan declines bob, dan declines ann', None],
    ['ann invites 40, bob invites 20, dan declines ann, dan declines bob', None],
    ['ann invites 40, bob invites 40, meet, dan declines bob, meet, dan declines ann', None],
    ['ann invites 40, bob invites 20, meet, dan declines ann, dan accepts bob', Reader],
    [
      'bob invites 60, dan accepts bob, ann invites 40, dan declines ann, ann invites 40, dan declines ann',
      Admin,
    ],
    // A change of the role that he had by the invite.
    ['bob invites 20, meet, ann gives 40, bob revokes', None],
    ['bob invites 20, meet, ann gives 40, meet, bob revokes', None],
    ['bob invites 20, meet, ann gives 60, dan declines bob', None],
    ['ann invites 20, bob invites 20, meet, ann gives 40, dan accepts ann, bob revokes', Reader],
    // A removal ends both.
    ['ann invites 40, bob invites 20, meet, ann removes, dan declines bob', None],
    ['ann invites 40, meet, ann removes, bob invites 20, dan declines bob', None],
    // Two devices of Ann have invited him.
    ['ann invites 20, dan accepts ann, laptop invites 40, dan declines laptop', Reader],
    // So has Bob, in vain, before he heard of either.
    [
      'ann invites 20, dan accepts ann, laptop invites 40, dan declines laptop, bob invites 40, dan declines bob',
      Reader,
    ],
    // She hears of both before one of them comes to nothing.
    [
      'ann invites 20, dan accepts ann, laptop invites 60, meet ann+laptop, ann revokes laptop',
      Reader,
    ],
    ['ann invites 60, dan accepts ann, laptop invites 20, meet, dan declines laptop ann', Admin],
    // Her laptop has made him an Admin, after another one, by whose date his role does not show what it changes.
    [
      'laptop invites 20, dan accepts laptop, ann invites 20, dan declines ann, laptop appoints 60, laptop gives 60',
      Admin,
    ],
    // He has come by a link, perhaps after a removal, or has another role since.
    ['ann admits 20, laptop invites 60, meet ann+laptop, laptop revokes', Reader],
    [
      'ann admits 20, ann removes, meet, ann admits 20, laptop invites 60, dan declines laptop',
      Reader,
    ],
    ['ann admits 20, meet ann+bob, bob gives 40, laptop invites 60, dan declines laptop', Writer],
    // Bob has let him in by a link, with a higher role than she had offered.
    ['ann invites 20, meet, bob admits 40, dan declines ann', Writer],
    ['ann invites 20, meet, bob opens 40, meet, ann revokes', Writer],
    // He has come by an open link. Bob has yet to hear that he has declined her invite.
    ['ann invites 20, meet ann+bob, dan declines ann, bob opens 20', Reader],
    // He was invited before he came by her link, or since she had made it.
    ['ann invites 40, ann opens 20, dan declines ann', Reader],
    [
      'bob invites 20, dan declines bob, meet, ann invites 40, ann opens 20, dan declines ann',
      Reader,
    ],
    ['ann invites 20, ann opens 20, meet ann+bob, bob gives 40, dan declines ann', Reader],
    ['ann invites 20, meet ann+laptop, ann opens 20, dan accepts ann, laptop revokes ann', Reader],
    ['ann links 20, ann invites 40, ann gives 60, dan declines ann, dan asks ann', Reader],
    // The laptop has heard of his yes, and neither of the role that he has by it nor of a removal since.
    [
      'ann invites 20, dan accepts ann, laptop invites 60, meet ann+laptop, dan declines laptop',
      Reader,
    ],
    [
      'ann invites 20, dan accepts ann, ann removes, laptop invites 60, meet ann+laptop, laptop revokes',
      None,
    ],
    ['ann invites 20, laptop invites 60, meet ann+laptop, ann revokes ann', Admin],
    [
      'bob invites 20, ann invites 60, meet ann+laptop, meet ann+bob, dan accepts ann laptop, ann revokes, dan declines bob, meet ann+bob',
      None,
    ],
    // A role that was changed falls with the invite by which he had come, though the laptop had not heard that he had.
    ['ann invites 40, meet, dan accepts ann, meet ann+bob, bob gives 20, laptop revokes ann', None],
    // His new role is dated after that of another Admin, and so after the end of an invite.
    [
      'bob invites 40, ann invites 20, dan accepts ann, meet, ann appoints 60, ann gives 60, dan declines bob',
      Admin,
    ],
    // The same where he has never come.
    ['bob invites 20, meet, ann appoints 60, ann gives 60, dan declines bob', None],
    [
      'bob invites 20, meet, ann appoints 60, ann gives 60, meet, ann appoints 20, dan declines bob',
      None,
    ],
    // The laptop hears of the role that she gave him last, and not of what her invite had given.
    [
      'bob invites 40, dan accepts bob, meet laptop+bob, ann invites 20, meet ann+bob, ann gives 60, bob waits',
      Admin,
    ],
    // Both devices say at once what that has left, and only one of them knows of the role that she gave him.
    [
      'bob invites 60, dan accepts bob, meet ann+bob, laptop invites 20, ann gives 40, dan declines laptop',
      Writer,
    ],
    [
      'bob invites 60, dan accepts bob, meet ann+bob, laptop invites 20, ann gives 40, laptop revokes',
      Writer,
    ],
    // He has said yes to a device that had yet to hear that the invite was revoked.
    ['ann invites 40, meet ann+laptop, laptop revokes ann, dan accepts ann', None],
    // Or to one that hears of the end by way of Bob, before it hears that she has revoked the invite.
    [
      'ann invites 40, meet ann+laptop, dan accepts ann, laptop revokes ann, meet laptop+bob, meet ann+bob',
      None,
    ],
    // Or to one on which it had run out, unless she has revoked it since. The first answer decides.
    ['ann invites 40, ann waits, dan accepts ann, dan declines ann', Writer],
    ['ann invites 40, ann waits, ann revokes, dan accepts ann', None],
    [
      'ann invites 20, dan accepts ann, ann waits, ann waits, ann waits, ann waits, ann waits, laptop invites 60, meet ann+laptop, laptop waits, dan declines laptop',
      Reader,
    ],
    // She never hears that the laptop had changed the role before it took that back, and the invite's row is gone since.
    [
      'ann invites 40, meet ann+laptop, dan accepts ann, laptop gives 60, laptop revokes ann, laptop waits, laptop waits, laptop waits, laptop waits, laptop waits',
      None,
    ],
    // The same once they have met. He must not be back by declining another invite.
    [
      'ann invites 40, meet ann+laptop, dan accepts ann, laptop gives 60, laptop revokes ann, meet ann+laptop, laptop waits, laptop waits, laptop waits, laptop waits, laptop waits, laptop invites 20, dan declines laptop',
      None,
    ],
    // She has changed the role there that she had taken back here.
    ['ann invites 40, meet ann+laptop, ann revokes, laptop gives 20', None],
    [
      'bob invites 20, dan accepts bob, ann invites 40, meet ann+laptop, ann revokes, laptop gives 60',
      Reader,
    ],
    // She knew that Bob's role was left.
    [
      'bob invites 20, dan accepts bob, ann invites 40, dan declines ann, meet, ann gives 60',
      Admin,
    ],
    [
      'bob invites 20, ann invites 40, meet ann+laptop, dan accepts bob, meet ann+bob, ann revokes, laptop gives 60',
      Reader,
    ],
    ['ann invites 40, meet ann+laptop, ann revokes, laptop appoints 60, laptop gives 60', None],
    [
      'ann invites 40, meet ann+laptop, ann revokes, dan accepts ann, laptop appoints 60, laptop gives 60',
      None,
    ],
    // The laptop has raised what he had by the invite that he has declined.
    [
      'bob invites 20, dan accepts bob, ann invites 60, meet ann+laptop, dan declines ann, meet laptop+bob, laptop gives 40',
      Reader,
    ],
    // Two devices of Ann have invited him after a removal of which both, or all but her phone, had heard.
    [
      'ann invites 20, dan accepts ann, ann removes, meet, ann invites 20, dan accepts ann, laptop invites 40, dan declines laptop',
      Reader,
    ],
    [
      'ann invites 20, dan accepts ann, ann removes, meet, ann invites 20, dan accepts ann, meet ann+phone, ann removes, meet ann+laptop, laptop invites 40, dan declines laptop, meet laptop+phone',
      None,
    ],
    // The laptop had removed him again, and keeps no row by which it could still judge his earlier yes.
    [
      'ann invites 20, dan accepts ann, ann removes, meet, ann invites 60, meet ann+laptop, dan accepts ann, laptop removes, laptop invites 40, dan declines laptop, bob waits, bob waits, bob waits, bob waits, bob waits',
      None,
    ],
    // He was back before he was removed once more, and let in again since.
    [
      'ann invites 20, dan accepts ann, ann removes, ann invites 20, dan accepts ann, ann removes, ann invites 20, dan accepts ann, laptop invites 40, dan declines laptop',
      Reader,
    ],
    // An invite that he had declined between two removals had not let him in again.
    [
      'bob invites 20, dan accepts bob, bob removes, meet, ann invites 40, meet ann+laptop, dan declines ann, bob removes, meet ann+bob, ann invites 20, dan accepts ann, laptop invites 40, dan declines laptop',
      Reader,
    ],
    // The laptop had removed him, of which only the end of its later invite tells her, and has never come back.
    [
      'ann invites 20, dan accepts ann, ann removes, ann invites 20, dan accepts ann, ann waits, ann waits, ann waits, ann waits, ann waits, meet ann+laptop, laptop removes, laptop invites 40, dan declines laptop, meet laptop+bob, laptop vanishes',
      None,
    ],
    // He has accepted her invite after Bob's, or before it, or Bob has lowered him since.
    [
      'bob invites 20, dan accepts bob, ann invites 40, dan accepts ann, laptop invites 60, dan declines laptop',
      Writer,
    ],
    [
      'ann invites 20, dan accepts ann, bob invites 40, dan accepts bob, laptop invites 60, dan declines laptop',
      Writer,
    ],
    [
      'ann invites 40, dan accepts ann, meet ann+bob, bob gives 20, laptop invites 60, dan declines laptop',
      Reader,
    ],
    // So have she and Bob, and only her laptop had yet to hear of it.
    [
      'ann invites 20, dan accepts ann, ann removes, meet, bob invites 20, dan accepts bob, ann invites 40, dan declines ann',
      Reader,
    ],
    [
      'ann invites 20, dan accepts ann, bob removes, meet ann+bob, bob invites 20, dan accepts bob, ann invites 40, dan declines ann, meet ann+bob, meet ann+laptop',
      Reader,
    ],
    // The row of the invite by which he had come is gone since.
    [
      'ann invites 20, dan accepts ann, ann waits, ann waits, ann waits, ann waits, ann waits, laptop invites 40, dan declines laptop',
      Reader,
    ],
    [
      'ann invites 40, dan accepts ann, ann waits, ann waits, ann waits, ann waits, ann waits, meet ann+bob, bob gives 20, laptop invites 60, dan declines laptop',
      Reader,
    ],
    [
      'ann invites 20, dan accepts ann, ann waits, ann waits, ann waits, ann waits, ann waits, laptop invites 40, meet ann+laptop, dan accepts laptop ann, laptop revokes',
      Reader,
    ],
    // Her laptop had changed his role, and never hears of the removal before her next invite.
    [
      'bob invites 60, dan accepts bob, bob removes, meet, bob invites 60, dan accepts bob, meet, ann removes, laptop gives 40, ann invites 20, meet ann+laptop, dan declines ann',
      None,
    ],
    // Nor has her desk heard of the one between Bob's invite and her own.
    [
      'bob invites 20, dan accepts bob, bob removes, meet bob+laptop, bob invites 40, dan accepts bob, meet bob+laptop, laptop removes, laptop invites 20, meet ann+laptop, dan declines laptop ann',
      None,
    ],
    // He has said yes to one that was revoked, and after a month no row tells of it any more.
    [
      'ann invites 20, meet ann+laptop, dan declines ann laptop, laptop invites 20, meet ann+laptop, laptop revokes, dan accepts laptop, bob waits, bob waits, bob waits, bob waits, bob waits',
      None,
    ],
    // Bob has removed him too, of which only the end of his invite tells her.
    [
      'ann invites 20, dan accepts ann, ann removes, meet, ann invites 20, dan accepts ann, meet, bob removes, bob invites 40, dan declines bob, meet, ann invites 60, dan declines ann',
      None,
    ],
    // Her laptop had yet to hear that she had removed him after Bob's invite, and has said what hers had left.
    [
      'ann invites 20, dan accepts ann, meet, laptop removes, meet laptop+bob, bob invites 20, dan accepts bob, meet ann+bob, ann removes, laptop invites 40, dan declines laptop, meet laptop+bob',
      None,
    ],
    // Eve has removed him, and had yet to hear that she was no Admin any more. So he has never been out.
    [
      'ann appoints 60, ann admits 40, meet, bob appoints 20, eve removes, ann invites 40, meet, dan declines ann',
      Writer,
    ],
    [
      'ann appoints 60, ann invites 20, ann revokes, ann admits 20, meet, ann gives 40, meet, bob appoints 20, eve removes, meet ann',
      Writer,
    ],
    // She has let him in again in the list of members, after a second removal.
    [
      'ann invites 20, dan accepts ann, meet, ann removes, meet, ann invites 20, dan accepts ann, ann removes, ann gives 20, laptop invites 40, dan declines laptop',
      Reader,
    ],
    [
      'ann invites 20, dan accepts ann, ann removes, ann invites 20, dan accepts ann, ann removes, ann gives 20, laptop invites 40, meet ann+laptop, dan declines laptop',
      Reader,
    ],
    // The one that knows of his removal has yet to be heard.
    ['ann invites 20, dan accepts ann, ann removes, laptop invites 40, dan declines laptop', None],
    [
      'ann invites 20, dan accepts ann, meet ann+phone, ann removes, laptop invites 40, dan declines laptop, meet laptop+phone',
      None,
    ],
    [
      'ann invites 20, dan accepts ann, meet ann+bob, bob removes, laptop invites 40, dan declines laptop, meet laptop+ann',
      None,
    ],
  ] as const) {
    const leaders = new Leaders(setTime.bind(t.mock.timers));
    await leaders.found(steps);
    assert.deepEqual(new Set(await leaders.play(steps)), new Set([role]), steps);
  }
});

test('whoever has come by one device stays when an invite of another was in vain, also while the first is off', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const isMember = 'ann invites 20, dan accepts ann';
  const hasInvitedToo = 'laptop invites 60, meet ann+laptop';
  for (const [steps, atLaptop, role] of [
    [`${isMember}, ${hasInvitedToo}, laptop revokes`, Reader, Reader],
    [`${isMember}, ${hasInvitedToo}, dan declines laptop`, Reader, Reader],
    [`ann opens 20, ${hasInvitedToo}, laptop revokes`, Reader, Reader],
    [`ann admits 20, ${hasInvitedToo}, dan declines laptop`, Reader, Reader],
    // Only her first device knows what was said of him since.
    [`${isMember}, ann gives 40, ${hasInvitedToo}, laptop revokes`, Writer, Writer],
    [`${isMember}, meet ann+bob, bob gives 40, ${hasInvitedToo}, laptop revokes`, Reader, Writer],
    [
      `${isMember}, bob invites 40, dan accepts bob, ${hasInvitedToo}, laptop revokes`,
      Reader,
      Writer,
    ],
    [`${isMember}, meet ann+bob, bob removes, ${hasInvitedToo}, laptop revokes`, Reader, None],
    [`${isMember}, ${hasInvitedToo}, ann removes, laptop revokes`, Reader, None],
    [`${isMember}, ann removes, ${hasInvitedToo}, laptop revokes`, None, None],
    [`ann admits 20, ann removes, ${hasInvitedToo}, laptop revokes`, None, None],
    [`${isMember}, ann removes, ${isMember}, ${hasInvitedToo}, laptop revokes`, Reader, Reader],
  ] as const) {
    const leaders = new Leaders(t.mock.timers.setTime.bind(t.mock.timers));
    await leaders.found(steps);
    await leaders.act(steps);
    assert.equal(await leaders.roleAt('laptop'), atLaptop, steps);
    assert.deepEqual(new Set(await leaders.play('meet')), new Set([role]), steps);
  }
});

test('no former Admin can make the end of an invite take along what others have given', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  for (const [before, after, role] of [
    ['bob invites 20, dan accepts bob, meet, ann invites 40, dan declines ann', 'meet', Reader],
    // Ann's change must not say that he had been removed.
    ['bob invites 60, dan accepts bob', 'laptop invites 20, ann gives 40, laptop revokes', Writer],
  ] as const) {
    const leaders = new Leaders(t.mock.timers.setTime.bind(t.mock.timers));
    await leaders.found(after);
    await leaders.play(before);
    await leaders.forgeRemoval();
    assert.deepEqual(new Set(await leaders.play(after)), new Set([role]), before);
  }
});

test('two devices that know of different roles do not go on for ever to say what an invite has left', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  for (const steps of [
    'bob invites 20, meet laptop+bob, bob gives 60, ann invites 40, meet ann+bob, bob removes, meet laptop+bob, meet ann+bob, dan declines ann',
    // Both of Ann's devices have changed his role, and neither had heard that he was removed.
    'ann invites 40, dan declines ann, bob invites 40, dan accepts bob, meet, ann gives 60, laptop gives 60, bob removes',
    'ann invites 40, dan declines ann, bob invites 40, dan accepts bob, meet, ann gives 60, laptop gives 20, bob removes',
    'ann invites 40, dan declines ann, bob invites 40, dan accepts bob, meet, ann gives 60, meet ann+laptop, ann gives 20, laptop gives 40, bob removes',
  ]) {
    const leaders = new Leaders(t.mock.timers.setTime.bind(t.mock.timers));
    await leaders.found(steps);
    await leaders.play(steps);
    await leaders.meet();
    const before = leaders.latestWrites();
    await leaders.meet();
    assert.deepEqual(leaders.latestWrites(), before, steps);
  }
});

test('whoever others have let in stays when an Admin leaves, unless that one had removed them', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  for (const [steps, role] of [
    // Of the two roles that they have given while apart, the lower stands.
    ['ann invites 20, dan accepts ann, meet, ann gives 40, bob gives 60, meet', Writer],
    ['ann invites 20, dan accepts ann, meet, ann gives 60, bob gives 40, meet', Writer],
    ['ann opens 40, meet, ann gives 20, bob gives 60, meet', Reader],
    // Bob's invite has come to nothing, and he has never heard of hers.
    ['ann invites 20, dan accepts ann, bob invites 40, dan declines bob', Reader],
    // She had removed him once herself. Of Bob's removal, only the end of his invite tells her.
    [
      'ann invites 20, dan accepts ann, ann removes, ann invites 20, dan accepts ann, meet, bob removes, bob invites 40, dan declines bob, meet',
      None,
    ],
  ] as const) {
    const leaders = new Leaders(t.mock.timers.setTime.bind(t.mock.timers));
    await leaders.found();
    const [atAnn] = await leaders.play(`${steps}, bob leaves, ann waits`);
    assert.equal(atAnn, role, steps);
  }
});

test('an invite is accepted also just after another Admin has taken theirs back', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  for (const [bobs, status, role] of [
    ['revokes', 'accepted', Writer],
    ['removes', 'revoked', None],
  ] as const) {
    const leaders = new Leaders(t.mock.timers.setTime.bind(t.mock.timers));
    await leaders.found();
    const steps = `ann invites 40, bob invites 60, bob ${bobs}, hear, dan accepts ann`;
    assert.deepEqual(await leaders.play(steps), [role, role], steps);
    assert.equal(await leaders.statusOf('ann'), status, steps);
  }
});
