import { useEffect, useState } from 'react';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import type { Row } from '../../../sdk/orm/types';
import { useLatest } from './use-latest';

/** A document for the fields that the user types. It follows the row while it has no changes. */
export function useDraft<T extends Row>(
  row: T,
  draftOf: (row: T) => EditableDoc<T>,
): EditableDoc<T> {
  const [doc, setDoc] = useState(() => draftOf(row));
  const latestDraftOf = useLatest(draftOf);
  useEffect(() => {
    setDoc((current) => (current.q() === 0 ? latestDraftOf.current(row) : current));
  }, [row, latestDraftOf]);
  return doc;
}
