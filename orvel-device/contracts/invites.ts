/*
 * Answers the Invites contract, from issuing links to accepting, approving and revoking invites. A
 * tool checks its choices against a schema, fills in what was left out and hands a step to the
 * invites service of the running device. Most changes go through the service's act or inTurn,
 * while group links, previews and lists use its context directly. Tools that name an existing
 * invite share onRow, which finds the pending row and gives it to the step.
 */
import { z } from 'zod';
import { provideSystemContract, selfTool } from '../../sdk/contracts/provider/system-provider';
import { getInvitesContractDefinition } from '../../sdk/contracts/system/invites';
import type { InvitesContract } from '../../sdk/contracts/system/invites-shape';
import { type Invite, inviteSchema } from '../../sdk/data/invites';
import { groupInviteModeSchema } from '../../sdk/invites/shapes';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { acceptLink, acceptRow, declineRow, previewLink } from '../invites/accepting';
import { approveRequest, denyRequest } from '../invites/approving';
import { inviteDirectly } from '../invites/direct-invite';
import type { InviteContext } from '../invites/invite-context';
import { issueContactLink, issueGroupLink, issueProfileLink } from '../invites/links';
import { revoke, revokeAllLinks } from '../invites/revoking';
import { getDeviceRuntime } from '../runtime/device-runtime';

/**
 * Taken out by name because choicesSchema accepts just these roles.
 */
const { Reader, Writer, Admin, Owner } = GroupMemberRole;

// A declared field tells only a value's type.
const choicesSchema = z.object({
  role: z.nativeEnum({ Reader, Writer, Admin, Owner }).optional(),
  mode: groupInviteModeSchema.default('approve'),
  trustLevel: z
    .nativeEnum(TrustLevel)
    .refine((level) => level < TrustLevel.Self, 'An invite cannot give full trust')
    .optional(),
});
/**
 * Both fields are optional, so an empty input filters nothing out.
 */
const filterSchema = inviteSchema.pick({ status: true, direction: true }).partial();

export function provideInvites(): void {
  provideSystemContract<InvitesContract>(getInvitesContractDefinition, ({ userContext }) => {
    const service = getDeviceRuntime(userContext).invites;
    // The row is looked up inside the action, not before it, so that the step gets the invite as
    // it stands when the action runs.
    const onRow = async (
      inviteId: string,
      step: (context: InviteContext, row: Invite) => Promise<Invite>,
    ) => ({
      result: await service.act(async (context) =>
        step(context, await context.rows.pending(inviteId)),
      ),
    });
    // Answered only for the user: a package that could issue or read a link could let anybody into the user's groups.
    return {
      tools: {
        createContactInvite: selfTool(async ({ profile, expiresInMs }) => {
          const issue = profile ? issueProfileLink : issueContactLink;
          return { invite: await service.inTurn((context) => issue(context, expiresInMs)) };
        }),
        createGroupInvite: selfTool(async (input) => {
          const { role = Reader, mode } = parseChoices(input);
          // The input is spread first, so that the checked role and mode replace the raw ones. An
          // input without uses, role or mode becomes 'unlimited', Reader and 'approve'.
          const terms = { ...input, uses: input.uses ?? 'unlimited', role, mode };
          return { invite: await issueGroupLink(service.context, terms) };
        }),
        inviteContactToGroup: selfTool(async (input) => {
          const { role = Reader } = parseChoices(input);
          const terms = { ...input, role };
          return { result: await service.act((context) => inviteDirectly(context, terms)) };
        }),
        previewInvite: selfTool(async ({ token }) => ({
          preview: await previewLink(service.context, token),
        })),
        acceptInvite: selfTool(async ({ token, inviteId, ...choices }) => {
          // Whatever came besides token and inviteId is checked here. A trust level of Self or
          // above throws before any invite is touched, and an absent one stays undefined.
          const { trustLevel } = parseChoices(choices);
          // An inviteId wins when both are given, and the token is then ignored.
          if (inviteId)
            return onRow(inviteId, (context, row) => acceptRow(context, row, trustLevel));
          if (!token) throw new Error('acceptInvite needs a token or an inviteId');
          return { result: await service.act((context) => acceptLink(context, token, trustLevel)) };
        }),
        declineInvite: selfTool(({ inviteId }) => onRow(inviteId, declineRow)),
        approveJoinRequest: selfTool((input) => {
          // No default is set here, unlike for new invites: an absent role reaches approveRequest
          // as undefined, and is not mistaken for a chosen Reader.
          const { role } = parseChoices(input);
          return onRow(input.inviteId, (context, row) => approveRequest(context, row, { role }));
        }),
        denyJoinRequest: selfTool(({ inviteId }) => onRow(inviteId, denyRequest)),
        revokeInvite: selfTool(({ inviteId }) => onRow(inviteId, revoke)),
        regenerateProfileInvite: selfTool(async () => {
          // Revoking has to finish first. The other way round, the new link could be among those
          // revoked.
          await service.inTurn(revokeAllLinks);
          return { invite: await service.inTurn(issueProfileLink) };
        }),
        syncMailbox: selfTool(() => service.syncMailbox()),
        listInvites: selfTool(async (input) => {
          const filter = parseInput(filterSchema, input, 'Invalid filter');
          return {
            invites: await service.context.rows.table.list(filter, { sortBy: ['-createdAt'] }),
          };
        }),
      },
    };
  });
}

/**
 * Callers take only the checked choices from the result and any other field from their own input.
 * The mode is filled in even for tools that do not use it.
 */
function parseChoices(input: object) {
  return parseInput(choicesSchema, input, 'Invalid invite');
}
