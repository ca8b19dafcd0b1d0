/*
 * Offers group creation, removal and restoring plus a bounded database query, once as an interface
 * for typed callers and once as a definition that can be read at run time. Nothing here ties the
 * two together, so a changed input or result has to be changed in both. The group tools spell out
 * their fields in place, while query-database takes its output fields from the Device Operations
 * contract, which therefore has to keep a tool named queryDatabase.
 */
import type { Field } from '../../orm/types';
import { hostToolsContractId } from '../../system/ids';
import { declareSystemContract, freshCopies, tool } from './declare';
import {
  type BoundedQueryResult,
  getDeviceOperationsContractDefinition,
} from './device-operations';

export const HOST_TOOLS_CONTRACT_VERSION = 1;

/**
 * The names contain hyphens, so callers need bracket access, as in tools['remove-group'].
 */
export interface HostToolsContract {
  tools: {
    'create-group'(input: {
      name: string;
      description?: string;
      iconClassName?: string;
    }): Promise<{ groupId: string }>;
    'remove-group'(input: { groupId: string }): Promise<{ groupId: string; name: string }>;
    'restore-group'(input: { groupId: string }): Promise<{ groupId: string; name: string }>;
    'query-database'(input: { query: string }): Promise<BoundedQueryResult>;
  };
}

export const getHostToolsContractDefinition = freshCopies(
  declareSystemContract(hostToolsContractId, HOST_TOOLS_CONTRACT_VERSION, () => {
    // A key packs the field's name, an optional "?" and its type, and the value describes it:
    // 'description?: string' below is an optional string called description.
    const ownGroup = { 'groupId: id': "One of the current user's groups." };
    const name = { 'name: string': 'Its name.' };
    return {
      name: 'System Host Tools',
      description: 'Local group creation and removal, and bounded database queries.',
      tools: [
        tool(
          'create-group',
          'Create a group owned by the current user. Invite others afterwards, through the invites contract or with "orvel groups invite".',
          {
            inputs: {
              'name: string': 'The display name of the new group.',
              'description?: string': 'What the group is for.',
              'iconClassName?: string': 'An icon class, such as "bi-people-fill".',
            },
            outputs: { 'groupId: id': 'The new group.' },
          },
        ),
        tool(
          'remove-group',
          "Remove a group from the current user's groups, on all of the user's devices. Other members keep the group, its data stays on each device, and restore-group brings it back.",
          { inputs: ownGroup, outputs: { 'groupId: id': 'The removed group.', ...name } },
        ),
        tool(
          'restore-group',
          "Bring back a group removed with remove-group, on all of the current user's devices.",
          { inputs: ownGroup, outputs: { 'groupId: id': 'The restored group.', ...name } },
        ),
        {
          ...tool(
            'query-database',
            `Run a bounded read-only SQL query against the current data context. Only one SELECT or approved PRAGMA is allowed: no writes, no common table expressions, no multiple statements. List the tables with "PRAGMA table_list" or "SELECT name FROM sqlite_master WHERE type='table'". Results are capped at 500 rows and 1 MB, and are not redacted.`,
            { inputs: { 'query: string': 'One SELECT or approved read-only PRAGMA.' } },
          ),
          outputFields: queryOutputs(),
        },
      ],
    };
  }),
);

/**
 * Looks the fields up by name instead of repeating them, so query-database follows queryDatabase
 * when that changes. The result wins over whatever outputFields the spread tool() brings, because
 * the property comes after the spread.
 */
function queryOutputs(): Field[] {
  const { tools } = getDeviceOperationsContractDefinition();
  const query = tools.find(({ name }) => name === 'queryDatabase');
  // Makes a renamed or dropped queryDatabase fail with a message that names the cause, where
  // reading outputFields of undefined would not.
  if (!query) throw new Error('Missing Device Operations query definition');
  return query.outputFields;
}
