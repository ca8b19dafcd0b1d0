/*
 * Keeps a package's typed fields in a draft whose saving hands only the edits to changePackage,
 * which lays them on the row as it then is.
 */
import { type Package, Packages } from '../../../../sdk/data/packages/packages';
import { type EditableDoc, initDoc } from '../../../../sdk/orm/table/editable-doc';
import { useDraft } from '../../../base/hooks/use-draft';
import { changePackage } from './change-package';

/** A document for the fields that the user types. */
export function usePackageDraft(row: Package): EditableDoc<Package> {
  return useDraft(row, draftOf);
}

function draftOf(row: Package): EditableDoc<Package> {
  return initDoc({ ...row }, Packages(), (_row, edits) => changePackage(row.packageId, edits));
}
