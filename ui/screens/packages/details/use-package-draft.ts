import { useEffect, useState } from 'react';
import { type Package, Packages } from '../../../../sdk/data/packages/packages';
import { type EditableDoc, initDoc } from '../../../../sdk/orm/table/editable-doc';
import { changePackage } from './change-package';

/** A document for the fields that the user types. It follows the row while it has no changes. */
export function usePackageDraft(row: Package): EditableDoc<Package> {
  const [doc, setDoc] = useState(() => draftOf(row));
  useEffect(() => {
    setDoc((current) => (current.q() === 0 ? draftOf(row) : current));
  }, [row]);
  return doc;
}

function draftOf(row: Package): EditableDoc<Package> {
  return initDoc({ ...row }, Packages(), (_row, edits) => changePackage(row.packageId, edits));
}
