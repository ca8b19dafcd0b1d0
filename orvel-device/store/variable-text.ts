import type { PersistentVarRow } from '../../sdk/data/settings/persistent-vars-table';

type Decrypt = (stored: string) => Promise<unknown>;

// A secret that was saved again in its stored form is wrapped more than once.
const MAX_EXTRA_WRAPPINGS = 2;
const SECRET_BOX_SEPARATOR = '~';

/** A variable's value as text, a secret's in the clear; the empty text when it has none. */
export async function variableText(
  variable: PersistentVarRow | undefined,
  decrypt: Decrypt,
): Promise<string> {
  const stored = variable?.value.value;
  if (!variable || stored === undefined || stored === null) return '';
  return String((variable.isSecret ? await unwrapSecret(String(stored), decrypt) : stored) ?? '');
}

async function unwrapSecret(stored: string, decrypt: Decrypt): Promise<unknown> {
  let value = await decrypt(stored);
  for (let round = 0; round < MAX_EXTRA_WRAPPINGS; round++) {
    if (typeof value !== 'string' || !value.includes(SECRET_BOX_SEPARATOR)) break;
    // A plain text that merely holds the separator cannot be decrypted, and is the value itself.
    const inner = await decrypt(value).catch(() => undefined);
    if (inner === undefined || inner === null) break;
    value = inner;
  }
  return value;
}
