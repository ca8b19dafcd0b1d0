import { ZodError } from 'zod';
import { errorMessage } from '../../sdk/util/errors';

export interface RowFailure {
  readonly kind: 'schema' | 'unique-conflict' | 'other';
  readonly error: unknown;
}

/**
 * Runs the write of one row inside a transaction and answers why that row cannot be written.
 * A refused statement undoes only itself. A failure of the store may have ended the transaction,
 * and says nothing about the row: it is thrown.
 */
export function tryRowWrite(write: () => unknown): RowFailure | undefined {
  try {
    write();
    return undefined;
  } catch (error) {
    const code = String(Object(error).code);
    if (code === 'SQLITE_CONSTRAINT_UNIQUE') return { kind: 'unique-conflict', error };
    if (code.startsWith('SQLITE_CONSTRAINT') || isInvalid(error)) return { kind: 'schema', error };
    if (code.startsWith('SQLITE_') && code !== 'SQLITE_TOOBIG') throw error;
    return { kind: 'other', error };
  }
}

function isInvalid(error: unknown): boolean {
  return error instanceof ZodError || errorMessage(error).startsWith('Validation on insert failed');
}
