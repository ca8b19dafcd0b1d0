/*
 * Loads a consumer at mount and again whenever a link to the host appears, and drops it when the
 * link goes.
 */
import { useEffect, useState } from 'react';
import { subscribeHostContractTransport } from '../../../sdk/contracts/host-client/host-transport';
import { toError } from '../../../sdk/util/errors';

export interface HostContractState<Consumer> {
  consumer?: Consumer;
  error?: Error;
}

/** The consumer of the current link to the host, and none while the link is down. */
export function useHostContract<Consumer>(handle: {
  get(): Promise<Consumer>;
}): HostContractState<Consumer> {
  const [state, setState] = useState<HostContractState<Consumer>>({});

  useEffect(() => {
    let hasEnded = false;

    function load(): void {
      // A success replaces the whole state and so clears an old error, while a failure keeps the
      // consumer.
      handle.get().then(
        (consumer) => hasEnded || setState({ consumer }),
        (failure) =>
          hasEnded || setState(({ consumer }) => ({ consumer, error: toError(failure) })),
      );
    }

    load();
    // The load above covers the link at mount, so only later changes matter here.
    const stopWatching = subscribeHostContractTransport(
      (transport) => (transport ? load() : setState(({ error }) => ({ error }))),
      { emitCurrent: false },
    );
    return () => {
      hasEnded = true;
      stopWatching();
    };
  }, [handle]);

  return state;
}
