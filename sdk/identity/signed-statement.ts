import type { z } from 'zod';
import { openSignedObject, type SignedObject } from '../crypto/signatures';

/** Whether `signer` signed a statement of this shape that says `expected`. Never throws. */
export function isStatementSignedBy<Statement extends object>(
  signer: string,
  signed: SignedObject,
  schema: z.ZodType<Statement>,
  expected: Partial<Statement>,
): boolean {
  try {
    if (signed.publicKey !== signer) return false;
    const statement = schema.parse(openSignedObject(signed));
    return Object.entries(expected).every(([key, value]) => Reflect.get(statement, key) === value);
  } catch {
    return false;
  }
}
