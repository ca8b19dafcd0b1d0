// The ways in which the global search finds tools, people and value types. The mention picker asks the host instead.
import type { MentionRef } from '../../sdk/contracts/system/mentions-shape';
import { PeerTypes } from '../../sdk/data/peer-types';
import { Tools } from '../../sdk/data/tools/tools';
import { Users } from '../../sdk/data/users/users';
import type { Table } from '../../sdk/orm/table/table';
import { listMentionTools } from '../clients/tool-catalog';
import { mainContentPath } from '../navigation/main-content-path';

export interface NamedRecord extends MentionRef {
  name: string;
}

export interface MentionConfig {
  kind: string;
  iconClass: string;
  styleClass?: string;
  query(text: string): Promise<NamedRecord[]>;
  getById(id: string): Promise<NamedRecord | undefined>;
  onClick?(ref: MentionRef): void;
}

/**
 * Each config asks with this limit by itself, so a search through all three may bring 30 records.
 */
const RESULTS_MAX = 10;

export const toolMentionConfig: MentionConfig = {
  ...lookUpIn('tool', Tools),
  iconClass: 'bi bi-tools',
  styleClass: 'mention-tool',
  // Stands after the spread, so it replaces the table search of `lookUpIn`, while `getById` still
  // reads the `Tools` table. The catalog's `toolId` becomes the `id` here, so both must name the
  // same record.
  async query(text) {
    const tools = await listMentionTools(text, RESULTS_MAX);
    return tools.map(({ toolId, name }) => ({ kind: 'tool', id: toolId, name }));
  },
};

export const userMentionConfig: MentionConfig = {
  ...lookUpIn('user', Users),
  iconClass: 'bi-person-fill',
  styleClass: 'mention-user',
};

export const valueTypeMentionConfig: MentionConfig = {
  ...lookUpIn('type', PeerTypes),
  iconClass: 'bi bi-code-square',
  // The id 'abc' leads to `peer-types/abc`. `void` drops the call's result, as `onClick` returns
  // nothing.
  onClick: ({ id }) => void mainContentPath(`peer-types/${id}`),
};

export const mentionConfigs = [toolMentionConfig, userMentionConfig, valueTypeMentionConfig];

/**
 * Builds the part of a config that a table with a `name` column can answer. It takes a function
 * instead of the table and calls it at each lookup, so loading this module touches no table. Being
 * a hoisted declaration, it can serve the constants above.
 */
function lookUpIn<T extends { name: string }>(
  kind: string,
  getTable: () => Table<T>,
): Pick<MentionConfig, 'kind' | 'query' | 'getById'> {
  const toRecord = (row: T) => ({ kind, id: getTable().getRecordId(row), name: row.name });
  return {
    kind,
    async query(text) {
      const rows = await getTable().list(
        { name: { $matchWords: text } },
        { pageSize: RESULTS_MAX },
      );
      return rows.map(toRecord);
    },
    async getById(id) {
      const row = await getTable().get(id);
      return row && toRecord(row);
    },
  };
}
