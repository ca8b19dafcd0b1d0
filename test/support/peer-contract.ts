// A contract that every peer process serves, whose one tool says who the provider took the caller for.
import type { UserContext } from '../../sdk/context/user-context';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import {
  connectToRemoteDevice,
  getRemoteContractTransportFactory,
  type RemoteTarget,
} from '../../sdk/contracts/router/remote-endpoint';
import { registerSystemContract } from '../../sdk/contracts/system-contracts';
import type { ContractToolEntry } from '../../sdk/contracts/types';
import { orvelSystemPackageId } from '../../sdk/system/ids';
import { AccessLevel } from '../../sdk/system/levels';
import { callOf, definitionOf, toolOf } from './contracts';

/**
 * The id and version are spread into the registration, the definition, the resolved contract and
 * the call, so the two ends cannot drift apart on them.
 */
const contract = { contractId: '000contract0whocalls00001', version: 1 };
const tool = toolOf('whoCalls', {
  remoteAccessLevel: AccessLevel.Writer,
});
/**
 * The access level is stated twice, here and as `remoteAccessLevel` in the definition; change both
 * together.
 */
const whoCalls: ContractToolEntry = {
  tool: { name: tool.name, accessLevel: AccessLevel.Writer },
  // The input is ignored. Both ids come from the call context, so the answer shows what the
  // provider established about the caller and not what the caller wrote in its arguments.
  toolFn(_input, { incomingCallContext: { callerUserId, callerDeviceId } }) {
    return { callerUserId, callerDeviceId };
  },
};

// Registering is a side effect of loading this module, so a process has to import it before it can
// serve the contract.
registerSystemContract({
  ...contract,
  providerPackageId: orvelSystemPackageId,
  getDefinition: () => definitionOf({ ...contract, name: 'Who Calls', tools: [tool] }),
  resolve: () => ({ ...contract, tools: { whoCalls }, forwardCallContext: true }),
});

/**
 * Runs in the calling process. It connects first, then asks for the transport to the same target;
 * without a factory for this user the call throws.
 */
export async function callWhoCalls(userContext: UserContext, target: RemoteTarget) {
  await connectToRemoteDevice(target, userContext);
  const transport = await getRemoteContractTransportFactory(userContext)!(target);
  const { dataContextId } = target;
  const call = callOf(contract, 'tool whoCalls run', { dataContextId, args: [{}] });
  return transport.emit(CONTRACT_REQUEST_CHANNEL, call);
}
