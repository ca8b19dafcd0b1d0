import type { DataContext } from '../../sdk/context/data-context';
import { getPersistentVar } from '../../sdk/data/settings/persistent-vars-table';
import { decryptDataForGroup } from './runtime-keys';

// A secret that was saved again in its stored form is wrapped more than once.
const MAX_EXTRA_WRAPPINGS = 2;
const SECRET_BOX_SEPARATOR = '~';

/** A variable's text for a tool that runs on this device; the empty text when it has no value. */
export async function resolveLocalContractVariable({
  dataContext,
  variableName,
}: {
  dataContext: DataContext;
  variableName: string;
}): Promise<string> {
  const variable = await getPersistentVar(variableName, dataContext);
  const stored = variable?.value.value;
  if (!variable || stored === undefined || stored === null) return '';
  const { dataContextId } = dataContext;
  const value = variable.isSecret ? await unwrapSecret(String(stored), dataContextId) : stored;
  return String(value ?? '');
}

async function unwrapSecret(stored: string, dataContextId: string): Promise<unknown> {
  let value = await decryptDataForGroup(stored, dataContextId);
  for (let round = 0; round < MAX_EXTRA_WRAPPINGS; round++) {
    if (typeof value !== 'string' || !value.includes(SECRET_BOX_SEPARATOR)) break;
    // It fails for a plain text that merely holds the separator.
    const inner = await decryptDataForGroup(value, dataContextId).catch(() => undefined);
    if (inner === undefined || inner === null) break;
    value = inner;
  }
  return value;
}
