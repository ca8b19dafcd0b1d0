import type { PersistentVarRow } from '../data/settings/persistent-vars-table';
import { writeNotAuthorized } from '../data/write-check';
import type { TableWriteCheck } from '../orm/types';

/** Refuses what belongs in a personal store. Only group stores have this check. */
export const checkPersistentVar: TableWriteCheck<PersistentVarRow> = async (_stored, incoming) => {
  if (!incoming || incoming.scope === 'group') return;
  const reason = 'personal and device settings do not belong in a group';
  throw writeNotAuthorized('PersistentVars', reason);
};
