/*
 * Lists the user's groups and invites others into them. Both actions first call
 * `assertThisDevice`, then part ways: the list reads the `Groups` table through the host, while
 * invites go through the invites tools of the personal store. An invite takes one of two paths, a
 * link when no user id is given and a direct invitation to a contact otherwise, and both share the
 * same group and role.
 */
import { type Command, Option } from 'commander';
import type { InvitesContract } from '../../sdk/contracts/system/invites-shape';
import type { Group } from '../../sdk/data/groups/groups';
import { invitesContractId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { addCommand, withSession } from '../command';
import { printList, printRecord, printRemark } from '../output';
import type { Session } from '../session';

interface InviteOptions {
  role: keyof typeof ROLES_BY_NAME;
  open?: boolean;
  once?: boolean;
}

const { Reader, Writer, Admin, Owner } = GroupMemberRole;
/**
 * The keys are the words that `--role` accepts and the values what the invites tools receive, so a
 * role added here becomes a choice as well.
 */
const ROLES_BY_NAME = { reader: Reader, writer: Writer, admin: Admin, owner: Owner };

export function addGroupsCommands(program: Command): void {
  const groups = addCommand(program, 'groups', 'work with your groups', 'orvel groups list');
  const description = 'list your groups, with the ids that -c takes';
  addCommand(groups, 'list', description, 'orvel groups list').action(withSession(list));
  addCommand(
    groups,
    'invite <groupId> [userId]',
    "print an invite link, good for a week; with a contact's user id, invite that contact",
    'orvel groups invite <groupId> --role writer',
  )
    .addOption(
      new Option('--role <role>', 'the role granted on joining')
        .choices(Object.keys(ROLES_BY_NAME))
        .default('reader'),
    )
    .option('--open', 'whoever has the link joins without your approval, for a day')
    .option('--once', 'the link serves one person')
    .action(withSession(invite));
}

async function list(session: Session): Promise<void> {
  session.assertThisDevice();
  const { host, userId } = session;
  const byName = { sortBy: ['name'] };
  const rows = await host.call<Group[]>('tableMethodCall', userId, 'Groups', 'list', {}, byName);
  // The removed ones too: `restore-group` needs their ids.
  const groups = rows.map(({ groupId, name, description, disabled = false }) => {
    // A row without `disabled` counts as not removed, by the default above.
    return { groupId, name, description, removed: disabled };
  });
  printList(
    session,
    groups,
    {
      ID: ({ groupId }) => groupId,
      NAME: ({ name, removed }) => (removed ? `${name} (removed)` : name),
    },
    `You have no groups. Make one: orvel tools run create-group '{"name":"Team"}'`,
  );
}

async function invite(
  session: Session,
  groupId: string,
  userId: string | undefined,
  { role, open, once }: InviteOptions,
): Promise<void> {
  session.assertThisDevice();
  const { createGroupInvite, inviteContactToGroup } =
    session.inPersonalStore.tools<InvitesContract['tools']>(invitesContractId);
  // The lookup finds a role in each case: commander rejects a word outside the choices before the
  // action runs, and fills in `reader` when the option is absent.
  const terms = { groupId, role: ROLES_BY_NAME[role] };
  if (userId === undefined) {
    const mode = open ? 'open' : 'approve';
    // The two options are independent: `--open` sets the mode and `--once` the uses. Neither gives
    // `approve` with `unlimited`; both give `open` with 1.
    const { invite } = await createGroupInvite({ ...terms, mode, uses: once ? 1 : 'unlimited' });
    printRecord(session, invite, invite.url);
    const approval = open ? '' : ' Approve each of them under Identity → Activity.';
    return printRemark(
      `Others paste it under Identity → Use invite.${approval} The group is then in their menu at the top left.`,
    );
  }
  // Stops before the contact is invited, since the call below carries neither a mode nor a number
  // of uses and would drop the options silently.
  if (open || once) throw new Error('--open and --once are for a link: drop them or the user id.');
  const { result } = await inviteContactToGroup({ ...terms, userId });
  // Any state other than `queued` gets the second wording.
  const text =
    result.deliveryState === 'queued'
      ? 'Invited. Orvel delivers the invite as soon as they can be reached.'
      : 'Invited. They join once they accept.';
  printRecord(session, result, text);
}
