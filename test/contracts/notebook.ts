// The contract that the host provides and the other processes use.
import { AccessLevel } from '../../sdk/system/levels';
import { definitionOf, fieldOf, toolOf } from '../support/contracts';
import { type Note, notesMetaData } from '../support/notes-table';

export interface Notebook {
  /**
   * Any name is accepted by the type, so asking for a tool that doesn't exist compiles and is left
   * for the run to refuse.
   */
  tools: Record<string, (input?: unknown) => Promise<unknown>>;
  tables: { notes: Note };
  observables: { title: string };
}

/**
 * The ID is fixed because separate processes must agree on it. Only `whoCalls` names a remote
 * access level, so the other tools are refused to other people's devices.
 */
export const notebook = definitionOf({
  contractId: '000contract0notebook00001',
  tools: [
    toolOf('echo', { inputFields: [fieldOf('text')] }),
    toolOf('hold'),
    toolOf('readVariable'),
    toolOf('whoCalls', { remoteAccessLevel: AccessLevel.Writer }),
  ],
  tables: [
    { name: 'notes', description: '', primaryKeyName: 'noteId', fields: notesMetaData().fields },
  ],
  observables: [{ name: 'title', description: '', valueType: 'string', writable: true }],
});
