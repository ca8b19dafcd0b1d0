/*
 * Gives the actions around invites, roles and contacts that the tests cut short. They run on the
 * device of whoever takes the step: the desk offers, approves and revokes, while the phone
 * accepts, follows links and leaves. What the other side has to do first happens in prepare. Then
 * isDone looks at an invite row, a role or the mailbox on the device, and prove checks the role or
 * the contact that comes of it.
 */
import assert from 'node:assert/strict';
import { acceptLink, acceptRow, declineRow } from '../../../orvel-device/invites/accepting';
import { approveRequest, denyRequest } from '../../../orvel-device/invites/approving';
import { issueContactLink } from '../../../orvel-device/invites/links';
import { revoke, revokeAllLinks } from '../../../orvel-device/invites/revoking';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { isContact } from '../../../sdk/data/users/contacts';
import { ASKED } from '../../../sdk/orm/unasked';
import { GroupMemberRole } from '../../../sdk/system/levels';
import type { Action } from './action';
import {
  answerOffer,
  answerRequest,
  assertRole,
  befriend,
  bringLetters,
  desk,
  endRole,
  findInvite,
  followLink,
  handleLetters,
  handOutLink,
  invite,
  letIn,
  offer,
  phone,
  request,
} from './steps';

const { None, Reader, Admin } = GroupMemberRole;
const DAY_MS = 86_400_000;

export const inviting: Action = {
  by: desk,
  prepare: befriend,
  act: invite,
  // The row shows that the offer was made, not that it works, so prove has it accepted and expects
  // the role.
  isDone: async (_team, device) => !!(await findInvite(device, { direction: 'out' })),
  prove: async (team) => {
    await answerOffer(team, acceptRow);
    await assertRole(team, Admin);
  },
};

/** Their profile is still in the group. */
export const invitingAFormerMember: Action = {
  ...inviting,
  // The membership has to be over before the new invite, hence the check for None. The day that
  // passes puts the invite clearly after the removal.
  prepare: async (team) => {
    await letIn(team);
    await endRole(team, desk(team));
    await assertRole(team, None);
    team.time += DAY_MS;
  },
  // Stricter than in inviting, because the first membership may have left an outgoing row that
  // would pass for the new invite.
  isDone: async (_team, device) =>
    !!(await findInvite(device, { direction: 'out', status: 'pending' })),
};

export const removing: Action = {
  by: desk,
  prepare: letIn,
  act: endRole,
  isDone: async (team, device) => (await team.roleOf(device, team.guests[0]!)) === None,
  prove: (team) => assertRole(team, None),
};

export const loweringARole: Action = {
  ...removing,
  // Keeps the stored row and changes just the role before it is signed again. The row is read
  // within the act, so a repeat starts from what the cut has left.
  act: async (team, device) => {
    const members = GroupMembers(device.group!.dataContext);
    const member = await members.findOne({ userId: team.guests[0]!.identity.userId });
    await device.run(() => members.signAndSave({ ...member!, role: Reader }, ASKED));
  },
  isDone: async (team, device) => (await team.roleOf(device, team.guests[0]!)) === Reader,
  prove: (team) => assertRole(team, Reader),
};

/**
 * The same act as removing, but on the member's own phone, so isDone asks the phone as well.
 */
export const leaving: Action = {
  ...removing,
  by: phone,
  prove: async (team) => {
    // The role ended on the phone, and the desk has to hear of it before the role is checked.
    await team.meet(phone(team), desk(team));
    await assertRole(team, None);
  },
};

export const accepting: Action = {
  by: phone,
  prepare: offer,
  act: (team) => answerOffer(team, acceptRow),
  // Says that the phone has recorded its answer. Whether the role follows from it is for prove.
  isDone: async (_team, device) => !!(await findInvite(device, { status: 'accepted' })),
  prove: (team) => assertRole(team, Admin),
};

export const declining: Action = {
  by: phone,
  prepare: offer,
  act: (team) => answerOffer(team, declineRow),
  isDone: async (_team, device) => !!(await findInvite(device, { status: 'declined' })),
  prove: (team) => assertRole(team, None),
};

export const revokingAnInvite: Action = {
  by: desk,
  prepare: offer,
  act: async (_team, device) => {
    // Looked up at each try, so a repeat revokes the row as it is after the cut. The row exists
    // because prepare made the offer.
    const row = await findInvite(device, { direction: 'out' });
    return device.run(() => revoke(device.inviteContext, row!));
  },
  isDone: async (_team, device) => !!(await findInvite(device, { status: 'revoked' })),
  prove: (team) => assertRole(team, None),
};

export const usingALink: Action = {
  by: phone,
  // Good for one use. If the cut comes after that use is spent, the same guest must still end up
  // with the role.
  prepare: (team) => handOutLink(team, 'open', 1),
  act: followLink,
  // The empty filter takes whatever invite row the phone has, at any status.
  isDone: async (_team, device) => !!(await findInvite(device, {})),
  prove: (team) => assertRole(team, Admin),
};

/** The service keeps the letter until it has been handled, so it comes again. */
export const lettingInByALink: Action = {
  by: desk,
  prepare: async (team) => {
    await handOutLink(team, 'open', 1);
    await followLink(team);
  },
  act: handleLetters,
  // An empty mailbox stands for done, since a letter leaves it only when it has been handled to
  // the end.
  isDone: async ({ post }) => post.isEmpty,
  prove: (team) => assertRole(team, Admin),
};

export const joiningByAnApproval: Action = {
  by: phone,
  // The approval is what sends the phone its letter, so the request and the answer both come
  // before the cut.
  prepare: async (team) => {
    await request(team);
    await answerRequest(desk(team), approveRequest);
  },
  act: handleLetters,
  isDone: async ({ post }) => post.isEmpty,
  prove: (team) => assertRole(team, Admin),
};

/** By a link for one. Each has the other among their contacts in the end. */
export const meetingAContact: Action = {
  by: desk,
  // The phone's acceptance leaves a letter for the desk, and handling that letter is what gets cut
  // short.
  prepare: async (team) => {
    const device = desk(team);
    const { encoded } = await device.run(() => issueContactLink(device.inviteContext));
    await phone(team).run(() => acceptLink(phone(team).inviteContext, encoded));
  },
  act: handleLetters,
  isDone: async ({ post }) => post.isEmpty,
  prove: async (team) => {
    // The phone may still have a letter to come from the desk, so the post is brought round before
    // either side is asked.
    await bringLetters(team);
    // Each side keeps its own contact and its own invite row, so both are checked, each against
    // the other's identity.
    for (const [one, other] of [
      [desk(team), phone(team)],
      [phone(team), desk(team)],
    ] as const) {
      assert.ok(await isContact(one.person.personal, other.identity.user), one.name);
      const row = await findInvite(one, { status: 'accepted' });
      assert.equal(row?.counterpart?.userId, other.identity.userId);
    }
  },
};

export const approving: Action = {
  by: desk,
  prepare: (team) => request(team),
  act: (_team, device) => answerRequest(device, approveRequest),
  // On the desk the request is an incoming row, so its own outgoing offers do not count.
  isDone: async (_team, device) =>
    !!(await findInvite(device, { direction: 'in', status: 'accepted' })),
  prove: (team) => assertRole(team, Admin),
};

export const denying: Action = {
  by: desk,
  prepare: (team) => request(team),
  act: (_team, device) => answerRequest(device, denyRequest),
  isDone: async (_team, device) => !!(await findInvite(device, { status: 'declined' })),
  prove: (team) => assertRole(team, None),
};

export const revokingAllLinks: Action = {
  by: desk,
  // With unlimited uses the link stays open after the request, so there is a link to revoke as
  // well as a request.
  prepare: (team) => request(team, 'unlimited'),
  act: (_team, device) => device.run(() => revokeAllLinks(device.inviteContext)),
  // Asks for a pending row of any direction, so a cut that has dealt with just some of them does
  // not pass for done.
  isDone: async (_team, device) => !(await findInvite(device, { status: 'pending' })),
  prove: (team) => assertRole(team, None),
};
