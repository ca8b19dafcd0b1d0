import { z } from 'zod';
import { dataContextOfTable } from '../../context/current';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { Table } from '../../orm/table/table';
import type { DeleteOptions, SaveOptions } from '../../orm/types';
import { GroupMemberRole } from '../../system/levels';
import { groupsTableName } from '../authority/tables';
import { rowSignerSlot } from '../signing/row-signer-slot';
import {
  checkOwnSave,
  type RowSigner,
  stampSignAndSave,
  type Unsigned,
} from '../signing/signed-save';
import { defineSystemTable } from '../system-table';
import { withKeysOf } from './keys';
import { type ResignOptions, type ResignReport, resignGroupAuthority } from './re-sign';

export { groupsTableName };

export const groupSchema = z.object({
  groupId: zodPeerId,
  name: z.string(),
  description: z.string(),
  iconClassName: z.string().optional(),
  /** The role of every user whom the group does not know. */
  publicRole: z.nativeEnum(GroupMemberRole).optional(),
  /** In the personal copy: the user has removed the group from their own list. */
  disabled: z.boolean().optional(),
  /** How long unreferenced files are kept before their grace period; 30 days when absent. */
  fileRetention: z
    .object({ days: z.union([z.number().int().min(0), z.literal('never')]) })
    .optional(),
  founderUserId: zodPeerId,
  /** The founder's first key, on which all roles rest for good. Only the personal store's copy has it. */
  founderKey: z.string().optional(),
  signature: z.string(),
  signedAt: z.number().optional(),
  publicKey: z.string(),
  publicBoxKey: z.string(),
});
export type Group = z.infer<typeof groupSchema>;

const signerSlot = rowSignerSlot<RowSigner<Group>>(
  '@orvel-app/orvel-sdk/group-signing',
  'Group signing must be enabled to sign and save groups. Call GroupsTable.enableGroupSigning(fn) to enable it.',
);

/** A group's store holds its own row; the personal store a copy of each, which pins the founder. */
export class GroupsTable extends Table<Group> {
  /** Set in the window, where the host applies the rules. */
  static isPassthrough = false;

  override async save(group: Group, options?: SaveOptions): Promise<Group> {
    if (!GroupsTable.isPassthrough) await checkOwnSave(this, group);
    return super.save(group, options);
  }

  @ProxyClientTableMethodCalls()
  async signAndSave(group: Unsigned<Group>, options?: SaveOptions): Promise<Group> {
    const { founderKey, ...shared } = { signature: '', ...group };
    const row = this.groupId || !founderKey ? shared : { ...shared, founderKey };
    return stampSignAndSave(this, signerSlot.get(), await withOwnKeys(this, row), options);
  }

  /** Signs the group's authority rows again as the signed-in user: all, or those of one key. */
  @ProxyClientTableMethodCalls()
  async resignAuthority(
    options?: Pick<ResignOptions, 'exceptMembers' | 'signedByKey'>,
  ): Promise<ResignReport> {
    if (!this.groupId) {
      throw new Error('Re-sign a group from its own context, not the personal context');
    }
    const groupContext = await dataContextOfTable(this);
    const { exceptMembers, signedByKey } = options ?? {};
    return resignGroupAuthority(groupContext, { exceptMembers, signedByKey });
  }

  override async delete(idOrGroup: string | Group, options?: DeleteOptions): Promise<void> {
    if (this.groupId) {
      throw new Error('Only deleting groups from the user context Groups table is allowed');
    }
    return super.delete(idOrGroup, options);
  }

  static enableGroupSigning(signer: RowSigner<Group>): void {
    signerSlot.set(signer);
  }

  override async insert(_group: Group): Promise<Group> {
    throw new Error('Direct inserts forbidden; use save()');
  }

  override async update(_group: Group): Promise<Group> {
    throw new Error('Direct updates forbidden; use save()');
  }
}

/** The row with the group's true keys. In the group's store, an Admin can have signed others. */
async function withOwnKeys(table: GroupsTable, row: Group): Promise<Group> {
  if (!table.groupId) return row;
  const { userDataContext } = (await dataContextOfTable(table)).userContext;
  return withKeysOf(row, await Groups(userDataContext).get(table.groupId));
}

export const Groups = defineSystemTable({
  name: groupsTableName,
  description: 'groups',
  schema: groupSchema,
  primaryKeyName: 'groupId',
  iconClassName: 'bi bi-people-fill',
  indexes: [{ fields: ['name'] }],
  tableClass: GroupsTable,
});
