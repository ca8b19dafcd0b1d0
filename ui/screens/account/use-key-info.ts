import type { KeyInfo } from '../../../sdk/contracts/system/identity-shape';
import { useHostContract } from '../../base/hooks/use-host-contract';
import { usePromise } from '../../base/hooks/use-promise';
import { identityContract } from '../../clients/identity';

/** Read when the card is shown, and again when a lost link to the host is back. */
export function useKeyInfo(): KeyInfo | undefined {
  const { consumer } = useHostContract(identityContract);
  const read = () =>
    consumer?.tools.getKeyInfo().catch((error) => {
      console.warn('Could not read the key information:', error);
      return undefined;
    });
  return usePromise(async () => read(), undefined, [consumer]);
}
