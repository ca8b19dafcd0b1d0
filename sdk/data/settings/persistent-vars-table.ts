import { z } from 'zod';
import type { DataContext } from '../../context/data-context';
import { isRemoteClient, rpcServerCalls } from '../../events/rpc';
import { escapeFilterText } from '../../orm/query/filter-operands';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { Table } from '../../orm/table/table';
import type { SaveOptions, UniqueConflictResolution } from '../../orm/types';
import { ASKED, SAME_VERSION, UNASKED } from '../../orm/unasked';
import { deterministicPvarId, isDeterministicPvarId } from '../../util/ids';
import { toJSONString } from '../../util/serial-json';
import { defineSystemTable } from '../system-table';
import { checkLocalSave, getTableWriteCheck } from '../write-check';
import { nameOfScope, PERSISTENT_VAR_SCOPES } from './names';

export const persistentVarSchema = z.object({
  persistentVarId: zodPeerId,
  name: z.string(),
  scope: z.enum(PERSISTENT_VAR_SCOPES),
  value: z
    .object({ value: z.unknown() })
    .describe('The value of the persistent variable encoded as JSON'),
  description: z.string().optional(),
  userCreated: z.boolean().optional(),
  isSecret: z.boolean().optional(),
  modifiedAt: z.number().optional(),
});
export type PersistentVarRow = z.infer<typeof persistentVarSchema>;
export type PersistentVarName = Pick<PersistentVarRow, 'name' | 'scope'>;

// A variable's id follows from its name, so one that is set again brings its deleted row back.
const DEFAULT_SAVE_OPTIONS: SaveOptions = { saveAsSnapshot: true, restoreIfDeleted: true };

export class PersistentVarsTable extends Table<PersistentVarRow> {
  /** The host's, who hears of each secret before it is saved, but not when one is only encrypted anew. */
  beforeSecret?: (secret: PersistentVarName) => Promise<void>;

  override async save(row: PersistentVarRow, options?: SaveOptions): Promise<PersistentVarRow> {
    const persistentVarId = row.persistentVarId || deterministicPvarId(row.name);
    if (isRemoteClient()) return super.save({ ...row, persistentVarId }, options); // the host does the rest
    const check = getTableWriteCheck<PersistentVarRow>(this.tableName);
    if (check) await checkLocalSave(this, { ...row, persistentVarId }, check);
    if (!row.persistentVarId) await this.#makeRoom(persistentVarId, row.name);
    const { editedFields } = options ?? {};
    const isMarked = !editedFields || editedFields.includes('isSecret');
    const { isSecret } = isMarked ? row : ((await this.get(persistentVarId)) ?? row);
    if (isSecret) await this.beforeSecret?.(row);
    const value = await this.#valueToStore({ ...row, persistentVarId, isSecret });
    return super.save(
      { ...row, persistentVarId, isSecret, value, modifiedAt: Date.now() },
      {
        ...DEFAULT_SAVE_OPTIONS,
        ...options,
        ...(editedFields && { saveAsSnapshot: false, editedFields: withCompanions(editedFields) }),
      },
    );
  }

  override insert(row: PersistentVarRow): Promise<PersistentVarRow> {
    return this.save(row, ASKED);
  }

  override update(row: PersistentVarRow): Promise<PersistentVarRow> {
    return this.save(row, ASKED);
  }

  /** Stores a secret that was encrypted anew. An edit that another device has yet to send wins over it. */
  @ProxyClientTableMethodCalls()
  async replaceEncryptedValue(row: PersistentVarRow, stored: unknown): Promise<PersistentVarRow> {
    if (!row.isSecret) throw new Error(`Persistent variable ${row.name} is not a secret`);
    const options = { ...SAME_VERSION, saveAsSnapshot: true };
    return super.save({ ...row, value: { value: stored } }, options);
  }

  /** Moves a row, as it is, to the id that its name gives. A row that is already there wins. */
  @ProxyClientTableMethodCalls()
  async migrateLegacyId(row: PersistentVarRow): Promise<PersistentVarRow> {
    if (isDeterministicPvarId(row.persistentVarId)) return row;
    const persistentVarId = deterministicPvarId(row.name);
    await this.#makeRoom(persistentVarId, row.name);
    const existing = await this.get(persistentVarId);
    if (existing) {
      await this.delete(row, UNASKED);
      return existing;
    }
    return this.#move(row, { ...row, persistentVarId });
  }

  /** Renames a value that stays on this device, so that what the devices share is seen again. */
  @ProxyClientTableMethodCalls()
  async moveBehindShared(row: PersistentVarRow): Promise<PersistentVarRow> {
    const name = nameOfScope(row.name, row.scope);
    const moved = { ...row, name, persistentVarId: deterministicPvarId(name) };
    return this.#move(row, moved);
  }

  /** The derived id survives, with the newer content. Every device comes to the same answer. */
  override resolveUniqueConflict(
    first: PersistentVarRow,
    second: PersistentVarRow,
  ): UniqueConflictResolution<PersistentVarRow> | undefined {
    if (first.name !== second.name || first.persistentVarId === second.persistentVarId) return;
    const [keeper, loser] = isKeptOver(first, second) ? [first, second] : [second, first];
    const newer = (loser.modifiedAt ?? 0) > (keeper.modifiedAt ?? 0) ? loser : keeper;
    const { modifiedAt, ...content } = newer;
    const winner = { ...content, persistentVarId: keeper.persistentVarId };
    return {
      winner: modifiedAt ? { ...winner, modifiedAt } : winner,
      loserId: loser.persistentVarId,
    };
  }

  async getPersistentVarValue(name: string): Promise<unknown> {
    const rows = await this.list({ name: escapeFilterText(name) });
    if (rows.length > 1) {
      console.warn(`Multiple persistent variables found with name "${name}". Using the last one.`);
    }
    return rows.at(-1)?.value.value;
  }

  /** Gives a renamed variable a new id, since it still has the one of its old name, which is now used again. */
  async #makeRoom(persistentVarId: string, name: string): Promise<void> {
    const renamed = await this.get(persistentVarId);
    if (!renamed || renamed.name === name) return;
    const moved = { ...renamed, persistentVarId: deterministicPvarId(renamed.name) };
    await this.#move(renamed, moved);
  }

  /** Moves a row at its own time: another device may have moved it long ago, and its user have changed it since. */
  #move(row: PersistentVarRow, moved: PersistentVarRow): Promise<PersistentVarRow> {
    const writtenAt = Math.min(row.modifiedAt ?? 1, Date.now());
    return this.replaceRecord(row, moved, { ...DEFAULT_SAVE_OPTIONS, writtenAt });
  }

  async #valueToStore(row: PersistentVarRow): Promise<PersistentVarRow['value']> {
    const plain = row.value?.value;
    if (plain === undefined || !(row.isSecret || typeof plain === 'string')) return row.value;
    const stored = await this.get(row.persistentVarId);
    const isAlreadyEncrypted = stored?.isSecret && stored.value.value === plain;
    if (isAlreadyEncrypted && !row.isSecret) {
      // Nothing decrypts a value that is not marked as secret.
      throw new Error(
        `${row.name} is stored encrypted. To make it readable, enter its value again`,
      );
    }
    if (isAlreadyEncrypted || !row.isSecret) return row.value;
    const encrypted = await rpcServerCalls.encryptData(secretToText(plain), this.groupId);
    if (typeof encrypted !== 'string') {
      throw new Error(`Persistent variable ${row.name} could not be encrypted`);
    }
    return { value: encrypted };
  }
}

export const PersistentVars = defineSystemTable({
  name: 'PersistentVars',
  description: 'table to persist variables across sessions and devices',
  primaryKeyName: 'persistentVarId',
  iconClassName: 'bi bi-braces',
  indexes: [{ fields: ['name'], unique: true }],
  schema: persistentVarSchema,
  tableClass: PersistentVarsTable,
});

export async function getPersistentVar(
  name: string,
  dataContext?: DataContext,
): Promise<PersistentVarRow | undefined> {
  const rows = await PersistentVars(dataContext).list({ name: escapeFilterText(name) });
  return rows.find(({ scope }) => scope === 'device') ?? rows[0];
}

/** The fields to save with the edited ones: a value goes with the mark that says whether it is encrypted. */
function withCompanions(editedFields: readonly string[]): string[] {
  const isOfValue = editedFields.includes('value') || editedFields.includes('isSecret');
  return [...editedFields, 'modifiedAt', ...(isOfValue ? ['value', 'isSecret'] : [])];
}

function isKeptOver({ persistentVarId: id }: PersistentVarRow, other: PersistentVarRow): boolean {
  const isDerived = isDeterministicPvarId(id);
  if (isDerived !== isDeterministicPvarId(other.persistentVarId)) return isDerived;
  return id < other.persistentVarId;
}

function secretToText(value: unknown): string {
  if (!value) return '';
  return typeof value === 'string' ? value : toJSONString(value);
}
