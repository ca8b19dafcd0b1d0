import { useEffect, useState } from 'react';
import { type Package, Packages } from '../../../../sdk/data/packages/packages';
import { initDoc } from '../../../../sdk/orm/table/editable-doc';
import { useObservable } from '../../../base/hooks/use-observable';
import { changePackage } from './change-package';

const EDITED_FIELDS = ['name', 'updateUrl'] as const;

/** A document for the fields that the user types. It follows the row while it has no changes. */
export function usePackageDraft(row: Package) {
  const [{ base, doc }, setDraft] = useState(() => draftOf(row));
  const isClean = useObservable(doc.q)[0] === 0;

  useEffect(() => {
    if (isClean) setDraft(draftOf(row));
  }, [row, isClean]);

  async function save(): Promise<void> {
    const changeCount = doc.q();
    const edited = EDITED_FIELDS.filter((name) => doc[name] !== base[name]);
    const changes = Object.fromEntries(edited.map((name) => [name, doc[name]]));
    await changePackage(row.packageId, changes);
    if (doc.q() === changeCount) doc.q(0);
    else setDraft({ base: { ...base, ...changes }, doc });
  }

  return { doc, save };
}

function draftOf(row: Package) {
  return { base: row, doc: initDoc<Package>({ ...row }, Packages()) };
}
