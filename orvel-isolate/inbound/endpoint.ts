/*
 * Gives one caller an endpoint that looks up the served contract in the slot anew for each call,
 * so it goes on working when the build is replaced. Subscribing, unsubscribing and events go
 * through one inner endpoint that is kept across builds. Other calls go straight to the build, and
 * go round again if it retired before it began them.
 */
import { createContractProviderEndpoint } from '../../sdk/contracts/provider/endpoint';
import { RetiredContractProviderEndpointError } from '../../sdk/contracts/provider/retired-endpoint-error';
import type {
  ContractCall,
  ContractCallContext,
  ContractEndpointRequest,
  ContractProviderEndpoint,
  ContractResolution,
} from '../../sdk/contracts/types';
import type { PackageSlot } from '../services';
import { RetiredBuildError } from '../supervisor';
import { type ServedContract, serveContract } from './served-contract';

/** One caller's way to one contract version of a package. Each call goes to the build of that moment. */
export function createPackageEndpoint(
  slot: PackageSlot,
  request: ContractEndpointRequest,
): ContractProviderEndpoint {
  const { contractId, version } = request;
  // Getters, so that each access reads the members from the build then in the slot, and throws if
  // none serves the contract.
  const ofCurrentBuild: ContractResolution = {
    contractId,
    version,
    get tables() {
      return served().resolution.tables;
    },
    get observables() {
      return served().resolution.observables;
    },
    get events() {
      return served().resolution.events;
    },
  };
  const subscriptions = createContractProviderEndpoint(ofCurrentBuild, { notify: request.notify });
  let isDisposed = false;

  function served(): ServedContract {
    const contract = slot.build && serveContract(slot.build, request);
    if (!contract) throw new RetiredContractProviderEndpointError(endpoint);
    return contract;
  }

  async function subscribe(call: ContractCall, context: ContractCallContext): Promise<void> {
    // The subscription comes first because it opens the feed that `whenLive` waits for; with no
    // feed under that key, `whenLive` resolves at once.
    await subscriptions.handleCall(call, context);
    try {
      await slot.feeds.whenLive(call);
    } catch (error) {
      // The caller is told of the failure, so its subscription must not stay behind. After
      // `dispose` the inner endpoint has already been disposed.
      if (!isDisposed)
        await subscriptions.handleCall({ ...call, operation: 'unsubscribe' }, context);
      throw error;
    }
  }

  const endpoint: ContractProviderEndpoint = {
    async handleCall(call, context = request.context) {
      if (call.operation === 'subscribe') return subscribe(call, context);
      if (isDisposed || call.member === 'event' || call.operation === 'unsubscribe') {
        return subscriptions.handleCall(call, context);
      }
      for (;;) {
        try {
          return await served().call(call, context);
        } catch (error) {
          // A build that was replaced before it began the call leaves it to the next, which admits the caller anew.
          if (!(error instanceof RetiredBuildError)) throw error;
        }
      }
    },
    dispose() {
      // Also read by a `subscribe` that is still waiting for its feed.
      isDisposed = true;
      subscriptions.dispose();
    },
  };
  return endpoint;
}
