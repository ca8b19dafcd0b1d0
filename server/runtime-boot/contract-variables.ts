import { variableText } from '../../orvel-device/store/variable-text';
import type { DataContext } from '../../sdk/context/data-context';
import { getPersistentVar } from '../../sdk/data/settings/persistent-vars-table';
import { decryptDataForGroup } from './runtime-keys';

/** A variable's text for a tool that runs on this device; the empty text when it has no value. */
export async function resolveLocalContractVariable({
  dataContext,
  variableName,
}: {
  dataContext: DataContext;
  variableName: string;
}): Promise<string> {
  const variable = await getPersistentVar(variableName, dataContext);
  return variableText(variable, (value) => decryptDataForGroup(value, dataContext.dataContextId));
}
