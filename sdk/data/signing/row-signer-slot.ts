import { processSlot } from '../../util/process-slot';

/** Holds the function that signs the rows of one table. Only the host sets one, so no other process can sign. */
export interface RowSignerSlot<Signer> {
  set(signer: Signer): void;
  /** Throws while no signer is set. */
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
