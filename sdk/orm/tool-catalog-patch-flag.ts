/** Process-wide, so that every loaded copy of the library sees the same flag. */
const PATCH_FLAG = Symbol.for('orvel.tools-catalog.patch');

/** Marks a record of "Tools" as one that updates only the columns it names. A copy loses the mark. */
export function flagToolCatalogPatch<Patch extends object>(patch: Patch): Patch {
  return Object.defineProperty(patch, PATCH_FLAG, { value: true });
}

export function isToolCatalogPatch(record: object): boolean {
  return Reflect.get(record, PATCH_FLAG) === true;
}
