/*
 * Shows the persistent variables in two tabs over one table, split by `userCreated`. Each tab
 * spreads the shared list settings and then its own constant, which pairs a filter for the rows
 * with a test of whether a change concerns them. The two depend on the same flag, so they have to
 * be changed together.
 */
import {
  type PersistentVarRow,
  PersistentVars,
} from '../../../sdk/data/settings/persistent-vars-table';
import { getIconClassName } from '../../../sdk/orm/table/table';
import type { DataChangedEvent } from '../../../sdk/orm/types';
import { newid } from '../../../sdk/util/ids';
import { Tabs } from '../../components/tabs';
import { useTabTitle } from '../../navigation/tabs/use-tab-title';
import { RecordList } from '../records/record-list';

type Change = DataChangedEvent<PersistentVarRow>;

const USER_VARIABLES = {
  placeholderName: 'environment variable',
  filter: { userCreated: true },
  isAffectedBy: ({ dataObject }: Change) => dataObject.userCreated === true,
  newRow: newVariable,
};

/**
 * There is no `newRow` here, so this tab gives its list no way to make a row.
 */
const SYSTEM_VARIABLES = {
  placeholderName: 'system variable',
  filter: { userCreated: { $ne: true } },
  // The values of system variables change with every click in the window, and the list shows none of them.
  isAffectedBy: ({ dataObject, op }: Change) => !dataObject.userCreated && op !== 'update',
};

export function VariableList() {
  const table = PersistentVars();
  useTabTitle('Variables');
  const list = { table, path: 'variables', iconOf: () => getIconClassName(table) };
  return (
    <div className="orvel-tabbed-lists">
      <Tabs
        contentClassName=""
        tabs={[
          { name: 'User', content: <RecordList {...list} {...USER_VARIABLES} /> },
          { name: 'System', content: <RecordList {...list} {...SYSTEM_VARIABLES} />, lazy: true },
        ]}
      />
    </div>
  );
}

/**
 * Makes the row for a typed name. The scope follows the store in use: `group` if the table has a
 * group id, otherwise `user`. The `userCreated` flag is what places the row under the User tab.
 */
function newVariable(name: string): PersistentVarRow {
  return {
    persistentVarId: newid(),
    name,
    scope: PersistentVars().groupId ? 'group' : 'user',
    description: '',
    value: { value: '' },
    userCreated: true,
  };
}
