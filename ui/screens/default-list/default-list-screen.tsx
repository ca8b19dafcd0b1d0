/*
 * Shows a table as a plain list under a route that names it. The first segment of the route is
 * matched loosely against the known tables, and the list takes its title, icon, links and creation
 * of records from the metadata of the table found. Creating inserts a row with a fresh key and the
 * typed name, then opens that row's path.
 */
import { getAllTables } from '../../../sdk/context/current';
import type { Table } from '../../../sdk/orm/table/table';
import type { Row } from '../../../sdk/orm/types';
import { newid } from '../../../sdk/util/ids';
import { abridged, SUMMARY_MAX_LENGTH } from '../../base/abridged';
import { alertingFailure } from '../../base/alerting-failure';
import { glyphOf, Icon } from '../../components/icon';
import { ListScreen } from '../../components/lists/list-screen';
import { mainContentPath } from '../../navigation/main-content-path';
import { parseRoute } from '../../navigation/routes/parse-route';
import { useTabPath } from '../../navigation/tabs/tab-context';
import { useTabTitle } from '../../navigation/tabs/use-tab-title';

/** Lists the table that a path of one segment names, when no other screen claims that path. */
export function DefaultListScreen() {
  const { pathname } = parseRoute(useTabPath().toLowerCase());
  // Takes what follows the last "#", or the whole path if there is none, as -1 + 1 is 0. From
  // "x#tasks/12" it gets "tasks".
  const [segment = ''] = pathname.slice(pathname.lastIndexOf('#') + 1).split('/');
  const table = findTable(segment === 'variables' ? 'persistent_vars' : segment);
  if (!table)
    return <p className="p-3 text-body-secondary">Table not found for path: "{segment}"</p>;
  // The key mounts a new list for each segment, so no state of one table's list carries over to
  // the next.
  return <TableList key={segment} table={table} segment={segment} />;
}

function TableList({ table, segment }: { table: Table; segment: string }) {
  const { name: tableName, fields, primaryKeyName, iconClassName } = table.metaData;
  useTabTitle(tableName);
  const fieldNamed = (wanted: string) => fields.find(({ name }) => name === wanted);
  // Both the links and the new rows are built on this field, so the list cannot work without it.
  if (!fieldNamed(primaryKeyName)) throw new Error('No primary key field found for table');
  // A field called "name" wins over "title", and either wins over the first string field.
  const nameField =
    fieldNamed('name') ?? fieldNamed('title') ?? fields.find(({ type }) => type === 'string');
  if (!nameField) throw new Error('No name field found to create new record with');
  const pathOf = (row: Row) => `${segment}/${row[primaryKeyName]}`;
  const rowNamed = (name: string) =>
    table.initRecord({ [primaryKeyName]: newid(), [nameField.name]: name });
  // A tool, for one, needs more than a name: its table would refuse whatever is typed here.
  const canCreate = table.schema.safeParse(rowNamed('name')).success;

  const create = (text: string) =>
    alertingFailure('Save failed', async () => {
      // Outer spaces go and each inner run of whitespace becomes one underscore: "  My  new list "
      // is stored as "My_new_list".
      const row = rowNamed(text.trim().replace(/\s+/g, '_'));
      // The path is opened only once the insert has succeeded, and it uses the key of the row that
      // the insert gave back.
      mainContentPath(pathOf(await table.insert(row)));
    });

  return (
    <ListScreen
      table={table}
      sortBy={[`-${primaryKeyName}`]}
      newRecord={canCreate ? create : undefined}
      renderItem={(row) => (
        <div className="py-1 text-truncate">
          <Icon name={glyphOf(iconClassName) ?? 'bi-question'} />
          &nbsp;
          <a href={`#${pathOf(row)}`}>
            {typeof row.name === 'string' ? abridged(row.name, SUMMARY_MAX_LENGTH) : '<empty-name>'}
          </a>
        </div>
      )}
    />
  );
}

function findTable(name: string): Table | undefined {
  // Makes "persistent-vars" and "PersistentVars" equal, as both become "persistentvars". If two
  // tables come out the same, the first one listed wins.
  const bare = (text: string) => text.toLowerCase().replace(/[_-]/g, '');
  return Object.entries(getAllTables()).find(([fullName]) => bare(fullName) === bare(name))?.[1];
}
