import type { DataContext } from '../../sdk/context/data-context';
import type { DeviceIdentity } from '../../sdk/data/devices/device-records';
import type { TableWriteCheck } from '../../sdk/orm/types';
import { AccessLevel } from '../../sdk/system/levels';
import {
  DEVICES_TABLE,
  hasSignedRows,
  type NamedTable,
  VARIABLES_TABLE,
} from '../store/table-kinds';
import type { TrackedStore } from '../store/tracked-store';
import type { SyncRules } from './types';

/** What every step of one store's synchronisation works on. */
export interface SyncContext {
  readonly dataContext: DataContext;
  readonly store: TrackedStore;
  readonly rules: SyncRules;
  /** Steps that write the store take turns. Local writes do not wait for them. */
  exclusively<Result>(step: () => Promise<Result>): Promise<Result>;
}

export async function accessLevelOf(
  { dataContext, rules }: SyncContext,
  peer: DeviceIdentity,
): Promise<AccessLevel> {
  const isOwn = isOwnDevice({ dataContext, rules }, peer);
  if (!dataContext.groupId) return isOwn ? AccessLevel.Self : AccessLevel.None;
  const level = await rules.accessLevelOf(dataContext, peer);
  // Our own devices count as Writers', also a Reader's: a store that is still empty knows no members and fills from
  // them, while the Writers may be away.
  return isOwn ? Math.max(level, AccessLevel.Writer) : level;
}

/** Whether the device vouches for unsigned changes. Ask once it has answered: its user may lose the role meanwhile. */
export async function isWritersDevice(
  context: SyncContext,
  peer: DeviceIdentity,
): Promise<boolean> {
  return (await accessLevelOf(context, peer)) >= AccessLevel.Writer;
}

export function isOwnDevice(
  { dataContext, rules }: Pick<SyncContext, 'dataContext' | 'rules'>,
  peer: DeviceIdentity,
): boolean {
  return peer.userId === dataContext.userContext.userId && rules.isOwnKey(peer.publicKey);
}

/** The check in force. Those of settings, devices and signed rows judge groups only. */
export function writeCheckOf(
  { store, rules }: SyncContext,
  table: NamedTable,
): TableWriteCheck | undefined {
  const judgesGroupsOnly =
    hasSignedRows(table) || [VARIABLES_TABLE, DEVICES_TABLE].includes(table.tableName);
  return judgesGroupsOnly && !store.groupId ? undefined : rules.writeCheckFor(table.metaData);
}
