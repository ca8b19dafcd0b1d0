import { getFullTableName } from '../../util/full-table-name';
import { stableStringify } from '../../util/stable-stringify';
import type {
  AnyTableConstructor,
  ITableMetaData,
  RegisteredTableDefinition,
  RowSchema,
} from '../types';

/** The built-in tables by full name. Each registers itself as its module loads. */
export const systemTableDefinitions = new Map<string, RegisteredTableDefinition>();

/** No longer defined, but older stores may still hold them. */
export const retiredSystemTableNames: readonly string[] = [
  'DataLocks',
  'Workflows',
  'WorkflowRuns',
  'WorkflowLogs',
  'Assistants',
  'Messages',
  'Channels',
  'ToolAccessApprovals',
  'Embeddings',
];

export function registerSystemTableDefinition(
  metaData: ITableMetaData,
  schema?: RowSchema,
  tableConstructor?: AnyTableConstructor,
): void {
  const name = getFullTableName(metaData);
  const registered = systemTableDefinitions.get(name)?.metaData;
  if (!registered) {
    systemTableDefinitions.set(name, { metaData, schema, tableConstructor });
  } else if (stableStringify(registered) !== stableStringify(metaData)) {
    console.warn(
      `Attempt to register new metadata for system table ${name}, it will be ignored`,
      registered,
      metaData,
    );
  }
}
