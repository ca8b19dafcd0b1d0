import { processSlot } from '../../util/process-slot';

/** Who signs the rows of one table. The host sets it, and no other process has one. */
export interface RowSignerSlot<Signer> {
  set(signer: Signer): void;
  /** Throws while there is none. */
  get(): Signer;
}

export function rowSignerSlot<Signer>(
  key: Parameters<typeof processSlot>[0],
  missingText: string,
): RowSignerSlot<Signer> {
  const slot = processSlot<Signer>(key);
  return {
    set: slot.set,
    get() {
      const signer = slot.get();
      if (!signer) throw new Error(missingText);
      return signer;
    },
  };
}
