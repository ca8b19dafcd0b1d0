// Every road into the group and out of it. Letters and answers may come late.
import { acceptLink, acceptRow, declineRow } from '../../../../orvel-device/invites/accepting';
import { approveRequest, denyRequest } from '../../../../orvel-device/invites/approving';
import { inviteDirectly } from '../../../../orvel-device/invites/direct-invite';
import { issueGroupLink } from '../../../../orvel-device/invites/links';
import { revoke } from '../../../../orvel-device/invites/revoking';
import {
  GroupMembers,
  groupMembersTableName,
  membershipFilter,
} from '../../../../sdk/data/groups/members';
import { versionsOf } from '../../../../sdk/data/groups/versions-source';
import { setUserTrustLevel } from '../../../../sdk/data/users/trust-levels';
import { Users } from '../../../../sdk/data/users/users';
import type { InviteAccepted, InviteDecline } from '../../../../sdk/invites/replies';
import type { OrvelInvite } from '../../../../sdk/invites/shapes';
import { encodeInviteToken } from '../../../../sdk/invites/tokens';
import { GroupMemberRole, TrustLevel } from '../../../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../../../sdk/util/ids';
import type { Device, Human } from '../device';
import type { Act, ActKind, Thing } from '../ledger';
import type { Team } from '../team';
import type { Deed } from './deed';

const { None, Reader, Writer, Admin } = GroupMemberRole;
const [SECOND_MS, DAY_MS] = [1000, 86_400_000];

/** What the guests have in their hands, and what they made of it. */
class Guestbook {
  /** With what their makers knew when they decided to let people in by them. */
  readonly links: { readonly token: OrvelInvite; readonly knew: ReadonlySet<Act> }[] = [];
  /** By the invite's nonce and the guest's name. */
  readonly invites = new Map<string, Act>();
  readonly accepted = new Set<Act>();
  readonly declined = new Set<Act>();
  /** Those of the two of which an inviter's device has heard, and what it has revoked. Its personal store keeps that. */
  readonly noted = new Set<Act>();
}

const guestbooks = new WeakMap<Team, Guestbook>();

/** Invites a guest, or changes or ends their role. */
export const role: Deed = async (team, device, choice) => {
  const wanted = [None, None, Reader, Writer, Admin][choice % 5]!;
  await setRole(team, device, guestOf(team, choice), wanted);
  // An invite is on both devices of whoever made it before it is answered.
  if (choice % 2 > 0) for (const own of device.human.devices) await team.meet(device, own);
};

/** The program is killed while it does so, and its user tries again. */
export const brokenOff: Deed = async (team, device, choice) => {
  const member = guestOf(team, choice);
  const wanted = [None, Reader, Writer, Admin][choice % 4]!;
  const held = await team.roleOf(device, member);
  if (held === wanted) return;
  const commits = (choice >> 2) % 6;
  const hasSurvived = await device.survives(() => setRole(team, device, member, wanted), commits);
  if (hasSurvived) return;
  team.tell(device, `is killed after ${commits} commits, and does it again`);
  await device.restart();
  team.time += 10_000;
  await setRole(team, device, member, wanted, held);
};

/** Hands out a link, for one or for many, by which guests come at once or have to ask. */
export const link: Deed = async (team, device, choice) => {
  const terms = {
    groupId: team.groupId,
    role: [Reader, Writer][choice % 2]!,
    mode: (['open', 'approve'] as const)[(choice >> 1) % 2]!,
    uses: ([1, 'unlimited'] as const)[(choice >> 2) % 2]!,
    expiresInMs: 30 * DAY_MS,
  };
  const { token } = await device.run(() => issueGroupLink(device.inviteContext, terms));
  guestbookOf(team).links.push({ token, knew: device.countedOf({}) });
  team.tell(device, `hands out a link: ${terms.mode}, uses: ${terms.uses}, role ${terms.role}`);
  if (choice % 3 > 0) for (const own of device.human.devices) await team.meet(device, own);
};

/** Approves or denies what a guest asks for, or takes back an invite or a link. */
export const settle: Deed = async (team, device, choice) => {
  const { rows } = device.inviteContext;
  const isOurs = { groupId: team.groupId, status: 'pending' } as const;
  const pending = await device.run(() => rows.table.list(isOurs, { sortBy: ['createdAt'] }));
  const row = pending[choice % pending.length];
  if (!row) return;
  const isRequest = row.parentInviteId !== undefined;
  const isApproved = isRequest && choice % 3 > 0;
  const step = isApproved ? approveRequest : isRequest ? denyRequest : revoke;
  const what = isApproved ? 'approves a request' : isRequest ? 'denies a request' : 'revokes';
  // Whoever takes back an invite says nothing about what others have given, or they themselves by another one.
  const revoked = guestbookOf(team).invites.get(`${row.nonce}${row.counterpart?.displayName}`);
  const own = [...device.countedOf({})].filter(
    (act) => act.by === device.human && (act.kind !== 'invite' || act === revoked),
  );
  const knew = isRequest ? undefined : new Set(own);
  const kind = isApproved ? 'invite' : isRequest ? 'removal' : 'revocation';
  await followingRoles(team, device, kind, async () => {
    const current = await device.run(() => rows.get(row.inviteId));
    await device
      .run(() => step(device.inviteContext, current!))
      .catch((error) => {
        // Which they do not, or their other device had revoked the link before it could know of the request.
        if (!/Approve again|invite was revoked/.test(error.message)) throw error;
      });
    team.tell(device, `${what}${row.counterpart ? ` of ${row.counterpart.displayName}` : ''}`);
    return { isAccepted: isRequest, knew, nonce: row.nonce, offered: row.role };
  });
};

/** A guest uses a link, or leaves. A Reader or a Writer cannot leave for all: they only put the group away. */
export const guest: Deed = async (team, device, choice) => {
  const one = guestOf(team, choice);
  const phone = one.devices[0]!;
  const mayLeave = phone.group !== undefined && (await team.roleOf(phone, one)) >= Admin;
  if (mayLeave && choice % 2 > 0) {
    await setRole(team, phone, one, None);
    await team.meet(phone, device);
  } else {
    const { links } = guestbookOf(team);
    const used = links[choice % links.length];
    if (!used || Date.parse(used.token.expiresAt) <= team.time) return;
    team.tell(phone, 'uses a link');
    // It may have been used up or taken back, which its maker has told them.
    const text = encodeInviteToken(used.token);
    await phone.run(() => acceptLink(phone.inviteContext, text).catch(() => {}));
  }
};

/** Letters arrive, and the guests answer what they have been offered. */
export async function letLettersArrive(team: Team, choice: number): Promise<void> {
  await bringLetters(team, choice);
  for (const one of team.guests) await answerOffers(team, one, choice);
  await bringLetters(team, choice);
}

export async function setRole(
  team: Team,
  device: Device,
  member: Human,
  wanted: GroupMemberRole,
  held?: GroupMemberRole,
): Promise<void> {
  held ??= await team.roleOf(device, member);
  if (wanted === held) return;
  const { userId, keys } = member.identity;
  const { groupId } = team;
  const nonce = await device.run(async () => {
    if (held === None) return invite(team, device, member, wanted);
    const members = GroupMembers(device.group!.dataContext);
    const groupMemberId = deterministicGroupMemberId(groupId, userId);
    const grant = { groupMemberId, groupId, userId, publicKey: keys.publicKey };
    if (wanted === None) await members.delete(groupMemberId);
    else await members.signAndSave({ ...grant, role: wanted });
    return undefined;
  });
  const ending = device.human === member ? 'leaving' : 'removal';
  const kind = wanted === None ? ending : held === None ? 'invite' : 'change';
  const act = team.note(device, { thing: roleThing(team, member), value: `${wanted}`, kind });
  if (nonce) guestbookOf(team).invites.set(nonce + member.name, act);
}

async function invite(
  team: Team,
  device: Device,
  member: Human,
  wanted: GroupMemberRole,
): Promise<string | undefined> {
  const { inviteContext } = device;
  const { personal } = device.person;
  const { userId, user } = member.identity;
  if (!(await Users(personal).get(userId))) await Users(personal).save({ ...user });
  await setUserTrustLevel(userId, TrustLevel.Known, personal);
  const about = { groupId: team.groupId, userId, role: wanted };
  try {
    return (await inviteDirectly(inviteContext, about)).nonce;
  } catch (error) {
    // They had said yes to an earlier invite or used a link, and one that was cut short has let them in again.
    const { accepted } = guestbookOf(team);
    const hasAccepted = [...device.countedOf({})].some(
      (act) => act.thing.name === roleThing(team, member).name && accepted.has(act),
    );
    if (!hasAccepted || !/is already (a member of|invited to)/.test(String(error))) throw error;
    return undefined;
  }
}

async function bringLetters(team: Team, choice: number): Promise<void> {
  const people = [...team.humans, ...team.guests];
  for (const { devices } of people) for (const device of devices) await team.post.collect(device);
  const recipientsOf = (userId: string) => {
    const { devices, identity } = people.find((one) => one.identity.userId === userId)!;
    // The post goes by the user's latest key, which a device that was left behind does not have.
    const reached = devices.filter((device) => device.identity.keys === identity.keys);
    return choice % 2 > 0 ? reached.toReversed() : reached;
  };
  team.time += SECOND_MS; // or an answer would be as old as what it answers
  await team.post.bring(recipientsOf, async (device, open) => {
    await followingRoles(team, device, 'invite', async () => {
      const message = (await open())?.message;
      if (!message) return {};
      team.tell(device, `gets a letter: ${message.kind}`);
      if (message.kind === 'group-approval') learnOfInvite(team, device, message.inviteNonce);
      const isAnswer = message.kind === 'invite-accepted' || message.kind === 'invite-decline';
      if (isAnswer) hearAnswer(team, device, message);
      if (message.kind !== 'group-join-request') return {};
      return decisionOfLink(team, message.token.nonce);
    });
  });
}

/** Whoever hands out an open link decides then, with what they know, that its users may come. */
function decisionOfLink(team: Team, nonce: string) {
  const { knew, token } = guestbookOf(team).links.find((one) => one.token.nonce === nonce)!;
  return { isAccepted: true, knew, nonce, offered: token.group?.role };
}

/** The letter tells of the guest's role alone: whatever else its maker knew can still be lost with their devices. */
function learnOfInvite(team: Team, phone: Device, nonce = ''): void {
  const act = guestbookOf(team).invites.get(nonce + phone.human.name);
  for (const known of act ? [act, ...act.knew] : []) {
    if (known.thing.name === act?.thing.name) phone.knownOf(known.thing).add(known);
  }
}

function hearAnswer(
  team: Team,
  device: Device,
  { by, inviteNonce }: InviteAccepted | InviteDecline,
): void {
  const one = team.guests.find(({ identity }) => identity.userId === by.userId);
  const act = guestbookOf(team).invites.get(inviteNonce + one?.name);
  if (act) noteInPersonalStore(team, device, act);
}

function noteInPersonalStore(team: Team, device: Device, act: Act): void {
  guestbookOf(team).noted.add(act);
  device.knownOf({ personalTo: device.human }).add(act);
}

/** Whether only a disk that is lost had noted it. */
function isLost({ devices }: Team, { noted }: Guestbook, act: Act): boolean {
  const isHeld = () =>
    devices.some((device) => device.knownOf({ personalTo: device.human }).has(act));
  return noted.has(act) && !isHeld();
}

async function answerOffers(team: Team, one: Human, choice: number): Promise<void> {
  const phone = one.devices[0]!;
  const context = phone.inviteContext;
  const filter = { direction: 'in', mode: 'direct', status: 'pending' } as const;
  const { accepted, declined, invites } = guestbookOf(team);
  for (const { inviteId, expiresAt } of await phone.run(() => context.rows.table.list(filter))) {
    const isIgnored = choice % 5 === 0 || +expiresAt < team.time + DAY_MS;
    if (isIgnored) continue;
    const row = (await phone.run(() => context.rows.get(inviteId)))!;
    const act = invites.get(row.nonce + one.name);
    const isAccepted = choice % 7 > 0;
    try {
      await phone.run(() => (isAccepted ? acceptRow : declineRow)(context, row));
    } catch (error) {
      // Its maker has replaced or lost that key since. The invite comes again if they still can.
      const { publicKey, userId } = row.counterpart!;
      const maker = team.humans.find(({ identity }) => identity.userId === userId);
      const isAdvised = /Ask them for a new invite/.test(String(error));
      if (maker?.identity.keys.publicKey === publicKey || !isAdvised) throw error;
      team.tell(phone, 'cannot accept an invite under an earlier key');
      continue;
    }
    team.tell(phone, isAccepted ? 'accepts' : 'declines');
    if (act) (isAccepted ? accepted : declined).add(act);
  }
  await comeIfAdmitted(team, phone);
}

/** Whoever was let in reads the group from somebody in it. */
async function comeIfAdmitted(team: Team, phone: Device): Promise<void> {
  const isAdmitted = phone.person.userContext.groupIds().includes(team.groupId);
  if (!isAdmitted || phone.group) return;
  await phone.run(async () => {
    await phone.person.userContext.syncMyUserToAllGroups();
    await phone.openGroup(team.groupId);
  });
}

/** Enters whatever `work` grants to the guests or takes from them, as a decision of the device's user. */
async function followingRoles(
  team: Team,
  device: Device,
  kind: ActKind,
  work: () => Promise<{
    isAccepted?: boolean;
    knew?: ReadonlySet<Act>;
    nonce?: string;
    /** By the link that they have used. */
    offered?: GroupMemberRole;
  }>,
): Promise<void> {
  const followed = team.guests.includes(device.human) ? [] : team.guests;
  const readGrants = () =>
    Promise.all(
      followed.map(async (one) => {
        const { groupId } = team;
        const grant = { groupId, userId: one.identity.userId };
        const members = GroupMembers(device.group!.dataContext);
        const row = await device.run(() => members.findOne(membershipFilter(grant)));
        const words = await device.run(() => versionsOf(members, row));
        return { role: await team.roleOf(device, one), words };
      }),
    );
  const before = await readGrants();
  const { isAccepted, knew, nonce, offered = Admin } = await work();
  for (const [index, { role: after, words }] of (await readGrants()).entries()) {
    const one = followed[index]!;
    const earlier = new Set(before[index]?.words.map(({ signature }) => signature));
    const said = words.find(({ signature }) => !earlier.has(signature));
    // Whoever lets somebody in, or takes that back, may say so beneath what another has given.
    const isBeneath = said !== words[0];
    if (!said || (isBeneath && !isAccepted && kind !== 'revocation')) continue;
    const value = isBeneath && isAccepted ? said.role : after;
    // The program takes back by itself what nobody wants.
    if (value === None && kind === 'invite') continue;
    // Whoever comes by a link keeps a higher role. If that comes to nothing, they have the one of the link.
    const isByLink = kind === 'invite' && isAccepted;
    const values = isByLink ? [Math.min(offered, value), Math.max(value, after)] : [value];
    for (const role of new Set(values)) {
      const act = team.note(device, { thing: roleThing(team, one), value: `${role}`, kind }, knew);
      if (nonce && kind === 'invite') guestbookOf(team).invites.set(nonce + one.name, act);
      if (isAccepted) guestbookOf(team).accepted.add(act);
      if (kind === 'revocation') noteInPersonalStore(team, device, act);
    }
  }
}

function roleThing(team: Team, member: Human): Thing {
  const recordId = deterministicGroupMemberId(team.groupId, member.identity.userId);
  return {
    name: `the role of ${member.name}`,
    signedRow: { tableName: groupMembersTableName, recordId },
    read: async (device) => `${await team.roleOf(device, member)}`,
    mayStand: (last, acts) => rolesThatMayStand(team, last, acts),
  };
}

function rolesThatMayStand(team: Team, last: readonly Act[], acts: readonly Act[]): readonly Act[] {
  const guestbook = guestbookOf(team);
  const isAnswered = (answers: ReadonlySet<Act>, act: Act) =>
    answers.has(act) && !isLost(team, guestbook, act);
  const isAccepted = (act: Act) => isAnswered(guestbook.accepted, act);
  // An invite that comes to nothing leaves everything as it was, such as a removal before it.
  const lastInForce = (isYes: (act: Act) => boolean) => {
    const isWanted = (act: Act) => invitesBehind(act).some(isYes);
    const inForce = acts.filter((act) => {
      if (act.kind === 'change') return isWanted(act);
      return act.kind === 'invite' ? isYes(act) : !isLost(team, guestbook, act);
    });
    return inForce.filter((act) => !inForce.some(({ knew }) => knew.has(act)));
  };
  // Whoever has said yes may stay, though only a lost disk had noted it: others know that they have come.
  const inForce = [isAccepted, (act: Act) => guestbook.accepted.has(act)].flatMap(lastInForce);
  const decisive = new Set([...last, ...inForce, ...lowerRanksOfLeavers(last, acts)]);
  const standing = withoutChangesOfTheRemoved([...decisive], acts, isAccepted);
  // Whoever has said yes to one invite is in. Which role they have is not theirs to decline.
  if (standing.some((act) => invitesBehind(act, { isCertain: true }).some(isAccepted))) {
    return standing;
  }
  // Nobody has to stay in a group that they never said yes to.
  const unwanted = standing
    .filter(({ value }) => value !== `${None}`)
    .map((act) => ({ ...act, value: `${None}`, line: `${act.line}, which nobody accepted` }));
  return [...standing.filter((act) => !isAnswered(guestbook.declined, act)), ...unwanted];
}

/**
 * Those on which a role rests: what came before the latest removal doesn't count. Whoever takes back an invite leaves
 * what others have given. A removal apart from an invite may have ended it: then it is not certain.
 */
function invitesBehind(act: Act, { isCertain = false } = {}): Act[] {
  const known = [act, ...act.knew].filter(({ thing }) => thing.name === act.thing.name);
  const removals = known.filter(isEnding);
  // Nobody invites a member. So whoever was invited by somebody who knew of both was out by then.
  const wasOutAfter = (removal: Act, one: Act) =>
    known.some(({ kind, knew }) => kind === 'invite' && knew.has(removal) && knew.has(one));
  const isEnded = (one: Act) =>
    removals.some(
      (removal) =>
        (removal.value === `${None}` || removal.by === one.by) &&
        !one.knew.has(removal) &&
        (isCertain || removal.knew.has(one) || wasOutAfter(removal, one)),
    );
  return known.filter((one) => one.kind === 'invite' && !isEnded(one));
}

/**
 * To leave takes the rank of an Admin, which somebody may have lost without knowing it: then they stay. So it is
 * where another Admin, who had not heard of that rank, has invited them to a lower one.
 */
function lowerRanksOfLeavers(last: readonly Act[], acts: readonly Act[]): readonly Act[] {
  const farewells = last.filter(({ kind }) => kind === 'leaving');
  if (farewells.length === 0) return [];
  const isLast = (act: Act) => acts.every((one) => farewells.includes(one) || !one.knew.has(act));
  return acts.filter((act) => act.kind === 'invite' && Number(act.value) < Admin && isLast(act));
}

function isEnding({ kind }: Act): boolean {
  return kind === 'revocation' || kind === 'removal' || kind === 'leaving';
}

/**
 * Whoever was invited again since has the role by that invite. Whoever is in by another one than was revoked keeps the
 * role that somebody gave them last.
 */
function withoutChangesOfTheRemoved(
  last: readonly Act[],
  acts: readonly Act[],
  isAccepted: (act: Act) => boolean,
): readonly Act[] {
  const isRemoved = (invite: Act) =>
    acts.some((act) => isEnding(act) && act.kind !== 'revocation' && act.knew.has(invite));
  const isOver = ({ kind, knew }: Act) => {
    if (kind !== 'change') return false;
    return last.some((end) => {
      const isBehind = (invite: Act) =>
        knew.has(invite) || (end.kind === 'revocation' && isAccepted(invite) && !isRemoved(invite));
      const invites = acts.filter((act) => act.kind === 'invite' && isBehind(act));
      return isEnding(end) && end.kind !== 'leaving' && invites.every((it) => end.knew.has(it));
    });
  };
  return last.filter((act) => !isOver(act));
}

function guestOf({ guests }: Team, choice: number): Human {
  return guests[choice % 3 > 0 ? 0 : 1]!;
}

function guestbookOf(team: Team): Guestbook {
  const guestbook = guestbooks.get(team) ?? new Guestbook();
  guestbooks.set(team, guestbook);
  return guestbook;
}
