/*
 * Lets the user choose a schema's kind and, for a simple one, edit the type and description of its
 * first field. The observable passed in holds the state: the components render from it and write
 * whole new objects back to it. The description takes a detour through a local observable, which
 * the markdown editor needs and an effect keeps in step with the schema.
 */
import { useEffect, useId } from 'react';
import { type IOSchema, IOSchemaType } from '../../sdk/data/tools/tools';
import type { Observable } from '../../sdk/events/observable';
import { FieldType } from '../../sdk/orm/types';
import { useObservable, useObservableState } from '../base/hooks/use-observable';
import { MarkdownEditorInline } from './markdown-editor';

export interface IOSchemaEditorProps {
  ioSchema: Observable<IOSchema>;
  /** The name that the one field of a simple schema gets. */
  simpleValueName: string;
}

/**
 * The options are drawn in this order and the chosen one is looked up by its index, so index 1
 * gives `simple`. An option drawn outside this array would shift that lookup.
 */
const KINDS = [
  { type: IOSchemaType.none, label: 'None' },
  { type: IOSchemaType.simple, label: 'Simple Value' },
  { type: IOSchemaType.complex, label: 'Complex Value' },
];
const FIELD_TYPES = Object.values(FieldType);

/** Edits what a tool takes or gives, or what a value type holds. */
export function IOSchemaEditor(props: IOSchemaEditorProps) {
  const [stored, setSchema] = useObservable(props.ioSchema);
  const schema = completeSchema(stored);

  return (
    <div>
      <select
        className="form-select"
        aria-label="Kind of schema"
        value={schema.type}
        onChange={({ target }) =>
          setSchema({ type: KINDS[target.selectedIndex]!.type, fields: schema.fields })
        }
      >
        {KINDS.map(({ type, label }) => (
          <option key={type} value={type}>
            {label}
          </option>
        ))}
      </select>
      <div className="ms-3 mt-2">
        {schema.type === IOSchemaType.simple && <SimpleInputSchema {...props} />}
        {schema.type === IOSchemaType.complex && <ComplexInputSchema ioSchema={props.ioSchema} />}
      </div>
    </div>
  );
}

export function SimpleInputSchema({ ioSchema, simpleValueName }: IOSchemaEditorProps) {
  const typeId = useId();
  const schema = completeSchema(useObservable(ioSchema)[0]);
  const description = useObservableState(simpleValueOf(schema).description, true);

  function change(changed: Partial<ReturnType<typeof simpleValueOf>>): void {
    // Reads the schema at the time of the edit, not the one last rendered, so that a change made
    // in between is kept.
    const latest = completeSchema(ioSchema());
    const value = { name: simpleValueName, ...simpleValueOf(latest), ...changed };
    // Replaces only the first field. Fields [a, b, c] become [new a, b, c], so those of a complex
    // schema outlast an edit made while it is simple.
    const fields = [value, ...latest.fields.slice(1)];
    ioSchema({ ...ioSchema(), type: IOSchemaType.simple, fields });
  }

  // Follows the schema both ways: one that is loaded again shows, and the next key does not overwrite it.
  useEffect(() => {
    // Must come before the subscription: set afterwards, the schema's own text would be written
    // back as if the user had typed it.
    description(simpleValueOf(completeSchema(ioSchema())).description);
    const edits = description.subscribe((text) => change({ description: text }));
    // The effect runs after each render, so without this the subscriptions would pile up and one
    // key would write several times.
    return () => edits.dispose();
  });

  return (
    <>
      <label className="form-label small fw-semibold mb-1" htmlFor={typeId}>
        Value Type:
      </label>
      <select
        id={typeId}
        className="form-select mb-2"
        value={simpleValueOf(schema).type}
        onChange={({ target }) => change({ type: FIELD_TYPES[target.selectedIndex] })}
      >
        {FIELD_TYPES.map((type) => (
          <option key={type}>{type}</option>
        ))}
      </select>
      <div className="small fw-semibold mb-1">Value Description:</div>
      <MarkdownEditorInline value={description} label="Value Description" hideToolbar />
    </>
  );
}

export function ComplexInputSchema(_props: Pick<IOSchemaEditorProps, 'ioSchema'>) {
  return (
    <small className="text-body-secondary">A grid for editing the fields is still to come.</small>
  );
}

/** A copy, since only looking at a record must not count as changing it. */
function completeSchema({ type, fields }: Partial<IOSchema>): IOSchema {
  // The copy is shallow: `fields` is still the record's own array if it has one. Build a new array
  // to change it.
  return { type: type || IOSchemaType.none, fields: fields ?? [] };
}

function simpleValueOf({ fields }: IOSchema): { description: string; type: FieldType } {
  return { description: fields[0]?.description ?? '', type: fields[0]?.type ?? FieldType.string };
}
