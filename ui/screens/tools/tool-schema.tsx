import type { IOSchema } from '../../../sdk/data/tools/tools';
import { SCROLLABLE } from '../../components/scrollable';
import type { ToolProps } from './tool-details';

export function ToolSchema({ tool, entry }: ToolProps) {
  const { inputSchema, outputSchema } = entry ?? tool;
  return (
    <>
      <SchemaSection title="Input Schema" fields={inputSchema.fields} />
      <SchemaSection title="Output Schema" fields={outputSchema.fields} />
    </>
  );
}

function SchemaSection({ title, fields }: { title: string; fields: IOSchema['fields'] }) {
  return (
    <section className="mb-4" aria-label={title}>
      <h3 className="h6">{title}</h3>
      {fields.length === 0 ? (
        <p className="text-body-secondary">No fields</p>
      ) : (
        <div className="card table-responsive" {...SCROLLABLE}>
          <table className="orvel-card-table table">
            <thead>
              <tr>
                <th>Name</th>
                <th>Type</th>
                <th>Required</th>
                <th className="orvel-prose-column">Description</th>
              </tr>
            </thead>
            <tbody>
              {fields.map(({ name, type, isArray, optional, description }) => (
                <tr key={name}>
                  <td className="font-monospace">{name}</td>
                  <td>{isArray ? `${type}[]` : type}</td>
                  <td>{optional ? 'No' : 'Yes'}</td>
                  <td>{description}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
    </section>
  );
}
