/*
 * Draws the input and output fields of a tool as two tables with the same columns. Both schemas
 * come from the catalog entry if there is one, otherwise both from the stored tool, so the two
 * sources are not mixed.
 */
import type { IOSchema } from '../../../sdk/data/tools/tools';
import type { Column } from '../../components/column-table';
import { SCROLLABLE } from '../../components/scrollable';
import { TableCard } from '../../components/table-card';
import type { ToolProps } from './tool-details';

type Field = IOSchema['fields'][number];

/**
 * An array of `string` reads `string[]`. The data marks what is optional, so a field without that
 * mark shows as required.
 */
const COLUMNS: Column<Field>[] = [
  { title: 'Name', cell: ({ name }) => <span className="font-monospace">{name}</span> },
  { title: 'Type', cell: ({ type, isArray }) => (isArray ? `${type}[]` : type) },
  { title: 'Required', cell: ({ optional }) => (optional ? 'No' : 'Yes') },
  { title: 'Description', className: 'orvel-prose-column', cell: (field) => field.description },
];

export function ToolSchema({ tool, entry }: ToolProps) {
  const { inputSchema, outputSchema } = entry ?? tool;
  return (
    <div {...SCROLLABLE}>
      <SchemaSection title="Input Schema" fields={inputSchema.fields} />
      <SchemaSection title="Output Schema" fields={outputSchema.fields} />
    </div>
  );
}

/**
 * Names are the row keys, so they must be unique within one schema.
 */
function SchemaSection({ title, fields }: { title: string; fields: Field[] }) {
  return (
    <TableCard
      title={title}
      emptyText="No fields"
      columns={COLUMNS}
      rows={fields}
      keyOf={({ name }) => name}
    />
  );
}
