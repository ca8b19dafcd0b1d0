import type { Command } from 'commander';
import type { Group } from '../../sdk/data/groups/groups';
import { addCommand, withSession } from '../command';
import { printList } from '../output';
import type { Session } from '../session';

export function addGroupsCommands(program: Command): void {
  const groups = addCommand(program, 'groups', 'work with your groups', 'orvel groups list');
  const description = 'list your groups, with the ids that -c takes';
  addCommand(groups, 'list', description, 'orvel groups list').action(withSession(list));
}

async function list(session: Session): Promise<void> {
  session.assertThisDevice();
  const { host, userId } = session;
  const byName = { sortBy: ['name'] };
  const rows = await host.call<Group[]>('tableMethodCall', userId, 'Groups', 'list', {}, byName);
  // The removed ones too: `restore-group` needs their ids.
  const groups = rows.map(({ groupId, name, description, disabled = false }) => {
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
