import type { KeyInfo } from '../../../sdk/contracts/system/identity-shape';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { identityContract } from '../../clients/identity';

/** Read when the card is shown, and again when a lost link to the host is back. */
export function useKeyInfo(): KeyInfo | undefined {
  const read = () =>
    identityContract.tools.getKeyInfo().catch((error) => {
      console.warn('Could not read the key information:', error);
      return undefined;
    });
  return useLiveQuery({ read, watch: () => [] }).value;
}
