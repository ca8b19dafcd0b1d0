/*
 * Declares one tool that returns the members of the caller's own data context with their roles and
 * access levels. It takes no input, so a caller can't name another context; the answer says which
 * one it was and whether it is personal.
 */
import { groupMembersContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, fieldsOf, freshCopies, tool } from './declare';

export const GROUP_MEMBERS_CONTRACT_VERSION = 1;

export interface GroupMembersContract {
  tools: {
    getMembers(): Promise<{ dataContextId: string; personal: boolean; members: ContextMember[] }>;
  };
}

export interface ContextMember {
  userId: string;
  name?: string;
  /** The role's label, such as "Founder" or "Reader". */
  role: string;
  accessLevel: number;
}

export const getGroupMembersContractDefinition = freshCopies(
  declareSystemContract(groupMembersContractId, GROUP_MEMBERS_CONTRACT_VERSION, () => ({
    name: 'System Group Members',
    description: "The current verified members of the caller's own data context.",
    tools: [getMembersTool()],
  })),
);

/**
 * An empty object adds no description to a field. For `members`, "object[]" yields type object
 * with `isArray` set, and the nested `fieldsOf` describes each element.
 */
function getMembersTool(): ContractTool {
  return tool(
    'getMembers',
    "The current members of the caller's data context, the founder and Readers included.",
    {
      outputs: {
        'dataContextId: id': {},
        'personal: boolean': {},
        'members: object[]': {
          fields: fieldsOf({
            'userId: id': {},
            'name?: string': {},
            'role: string': {},
            'accessLevel: number': {},
          }),
        },
      },
    },
  );
}
