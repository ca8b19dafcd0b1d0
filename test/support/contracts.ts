/*
 * Builds contract data for tests. Small builders fill in neutral defaults and let the caller's
 * `members` win, and `notesContract` joins them into a definition with a matching provider that
 * lives in memory. The observable, event and table it returns beside the resolution are the ones
 * the resolution holds, unless an override replaced them, so a test can act on them directly and
 * whoever uses the resolution sees the effect.
 */
import type {
  ContractCall,
  ContractDefinition,
  ContractResolution,
  ContractTool,
  ContractVersion,
} from '../../sdk/contracts/types';
import { observable } from '../../sdk/events/observable';
import type { Field, Row } from '../../sdk/orm/types';
import { newid } from '../../sdk/util/ids';

/**
 * The spread comes last, so a member given as undefined also replaces its default.
 */
export function definitionOf(members: Partial<ContractDefinition> = {}): ContractDefinition {
  return {
    contractId: newid(),
    version: 1,
    name: 'Notes',
    description: '',
    tables: [],
    tools: [],
    observables: [],
    ...members,
  };
}

export function toolOf(name: string, members: Partial<ContractTool> = {}): ContractTool {
  return { name, usageDescription: '', inputFields: [], outputFields: [], ...members };
}

export function fieldOf(name: string, members: Partial<Field> = {}): Field {
  return { name, type: 'string', ...members };
}

/** A call from its short form, such as "tool echo run". */
export function callOf(
  { contractId, version }: ContractVersion,
  address: string,
  members: Partial<ContractCall> = {},
): ContractCall {
  // "tool echo run" gives member "tool", name "echo" and operation "run". With two words the
  // operation is undefined. The cast is needed because `split` yields plain strings.
  const [member, name, operation] = address.split(' ');
  return { contractId, version, member, name, operation, args: [], ...members } as ContractCall;
}

export interface NotesShape {
  tools: { echo(input?: unknown): Promise<unknown> };
  tables: { notes: Row };
  observables: { title: unknown; size: number };
  events: { saved: unknown };
}

/** A contract with a member of each kind and its provider, under an id of its own. */
export function notesContract(overrides: Partial<ContractResolution> = {}) {
  const definition = definitionOf({
    tools: [toolOf('echo', { inputFields: [fieldOf('text', { optional: true })] })],
    tables: [{ name: 'notes', description: '', primaryKeyName: 'id', fields: [fieldOf('id')] }],
    observables: [
      { name: 'title', description: '', valueType: 'string', writable: true },
      { name: 'size', description: '', valueType: 'number', writable: false },
    ],
    events: [{ name: 'saved', description: '', payloadFields: [] }],
  });
  const title = observable<unknown>('first');
  const saved = eventSource();
  const rows: Row[] = [];
  const notes = {
    dataChanged: eventSource(),
    // Answers the live array, so a list fetched earlier also shows rows saved later.
    list: async () => rows,
    async save(row: Row) {
      rows.push(row);
      // Emitted after the push, so a handler that lists the rows finds the new one. A row with a
      // known id is still appended and reported as an insert.
      notes.dataChanged.emit({ dataObject: row, op: 'insert', source: 'local' });
      return row;
    },
  };
  const { contractId, version } = definition;
  // Overrides replace whole members: one for `tables` drops `notes` unless it names it again.
  const resolution: ContractResolution = {
    contractId,
    version,
    tools: { echo: { tool: { name: 'echo', accessLevel: 0 }, toolFn: (input) => input } },
    tables: { notes },
    observables: { title, size: observable(3) },
    observableWritability: { title: true },
    events: { saved },
    ...overrides,
  };
  return { contractId, version, definition, resolution, title, saved, notes };
}

/** An event that tells how many listen to it. */
function eventSource() {
  // A handler that subscribes twice is held once, and one unsubscribe removes it.
  const handlers = new Set<(value: unknown) => void>();
  return {
    handlers,
    subscribe(handler: (value: unknown) => void) {
      handlers.add(handler);
      return { unsubscribe: () => handlers.delete(handler) };
    },
    emit(value: unknown) {
      // Goes over a copy, so handlers that come or go during the event do not change who hears it.
      for (const handler of [...handlers]) handler(value);
    },
  };
}
