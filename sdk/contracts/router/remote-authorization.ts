/*
 * Decides what another device may call here, and whether it may still have the answer afterwards.
 * Admission runs from general refusals to specific ones: relayed calls and local-only contracts
 * first, then the caller's standing, then, for other people, group, kind of call and access level.
 * An admitted call carries the data context and the caller's identity, and a group tool run also
 * the package whose policy was checked. `authorizeRemoteAnswer` repeats the membership check for
 * the time after the wait.
 */
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { getUserAccessLevel } from '../../data/authority/authority';
import type { DeviceInfo } from '../../data/devices/device-records';
import { describeAccessLevel } from '../../data/tools/tool-access';
import * as ids from '../../system/ids';
import { AccessLevel, resolveAccessLevel } from '../../system/levels';
import { callDenied, isToolRun } from '../call';
import type { ContractRegistry } from '../registry/registry';
import type {
  ContractCall,
  ContractCallAuthorization,
  ContractCallContext,
  ContractTool,
} from '../types';
import { chooseDataContext } from './data-context';
import { findCallerStanding } from './remote-caller';

/**
 * Looked up before the caller's standing, so these are refused to the user's own devices too.
 */
const LOCAL_ONLY_CONTRACT_IDS: ReadonlySet<string> = new Set([
  ids.fileStorageContractId,
  ids.filesContractId,
  ids.groupMembersContractId,
  ids.hostToolsContractId,
  ids.desktopToolsContractId,
  ids.contractCatalogContractId,
  ids.httpContractId,
  ids.identityContractId,
  ids.invitesContractId,
  ids.localFoldersContractId,
  ids.schedulerContractId,
  ids.toolCatalogContractId,
]);

/**
 * Admits or refuses a call from another device. The user's own devices may call anything that is
 * not local-only; other people may run, in a shared group, the tools that are opened to them.
 */
export async function authorizeRemoteContractCall(
  call: ContractCall,
  userContext: UserContext,
  remoteIdentity: DeviceInfo,
): Promise<ContractCallAuthorization> {
  if (call.targetDeviceId)
    throw callDenied(call, 'remote callers cannot relay through this device');
  if (isLocalOnlyContractId(call.contractId)) {
    throw callDenied(call, 'host system contract is local-only');
  }
  const standing = await findCallerStanding(userContext, remoteIdentity);
  if (standing === 'unverified') throw callDenied(call, 'unverified caller identity');
  if (standing === 'self') {
    // Without a data context id this is the user's own store, which is open to their own devices
    // alone.
    return admitTo(chooseDataContext(userContext, call.dataContextId), remoteIdentity);
  }

  // `chooseDataContext` would not do here: it falls back to the local user's own store when the
  // call names none, and another person must not reach that.
  if (!userContext.groupIds().includes(call.dataContextId ?? '')) {
    throw callDenied(call, 'a shared group data context is required');
  }
  if (!isToolRun(call)) throw callDenied(call, 'only tool runs are remotely callable');
  return authorizeGroupToolRun(
    call,
    userContext.getDataContext(call.dataContextId),
    remoteIdentity,
  );
}

/** Refuses to answer whoever was removed from a group while they waited: they would learn what was written since. */
export async function authorizeRemoteAnswer(
  call: ContractCall,
  userContext: UserContext,
  remoteIdentity: DeviceInfo,
): Promise<void> {
  if ((await findCallerStanding(userContext, remoteIdentity)) === 'self') return;
  const { userId, publicKey } = remoteIdentity;
  // Throws if the local user is no longer in the group either.
  const group = chooseDataContext(userContext, call.dataContextId);
  // Membership at any level above `None` is enough here; the level that the tool requires was
  // compared on admission.
  if ((await getUserAccessLevel(group, userId, publicKey)) > AccessLevel.None) return;
  throw callDenied(call, 'the caller is not in this group any more');
}

/** Whether the contract is never served to another device, not even one of the user's own. */
export function isLocalOnlyContractId(contractId: string): boolean {
  return LOCAL_ONLY_CONTRACT_IDS.has(contractId);
}

export function remoteCallContext(
  dataContext: DataContext,
  { userId, publicKey, deviceId }: DeviceInfo,
): ContractCallContext {
  // Keeps the two users apart: `callerUserId` is the person on the other device, `localUserId` the
  // one signed in here.
  return {
    callerUserId: userId,
    callerPublicKey: publicKey,
    localUserId: dataContext.userContext.userId,
    callerDeviceId: deviceId,
    dataContext,
  };
}

async function authorizeGroupToolRun(
  call: ContractCall,
  group: DataContext,
  remoteIdentity: DeviceInfo,
): Promise<ContractCallAuthorization> {
  const { packageLoader } = group;
  // Has to come before the registry is read, or a tool whose package is still getting ready could
  // be refused as not provided.
  await packageLoader?.whenServing(call.contractId);
  const level = await getUserAccessLevel(group, remoteIdentity.userId, remoteIdentity.publicKey);

  const provided = packageLoader && findProvidedTool(packageLoader.contractRegistry, call);
  if (!provided) throw callDenied(call, 'tool is not provided in this data context');
  const { remoteAccessLevel } = provided.tool;
  // A tool that declares no level is closed to other people, not open to all.
  if (typeof remoteAccessLevel !== 'number')
    throw callDenied(call, 'tool is not remotely callable');

  const required = resolveAccessLevel(remoteAccessLevel);
  // The first half matters when a tool requires no more than `None`: a caller at `None` is not
  // below that and would pass the second half alone.
  if (level <= AccessLevel.None || level < required) {
    throw callDenied(
      call,
      `requires ${describeAccessLevel(required)}, caller has ${describeAccessLevel(level)}`,
    );
  }
  // Names the package whose policy was just checked, so that the admission is tied to it.
  return { ...admitTo(group, remoteIdentity), providerPackageId: provided.providerPackageId };
}

/** Finds the tool in the version whose code will run: an older one may still carry a looser policy. */
function findProvidedTool(
  registry: ContractRegistry,
  { contractId, version, name }: ContractCall,
): { providerPackageId: string; tool: ContractTool } | undefined {
  const isCalled = (tool: ContractTool) => tool.name === name;
  const active = registry.selectProvider({ contractId, version });
  // The version that was called must have the tool as well, not just the one that implements it.
  if (!active?.definition.tools.some(isCalled)) return undefined;

  const { providerPackageId } = active;
  const implementation = registry.getProviderImplementation(contractId, version, providerPackageId);
  // Searches again under the implementing version, limited to the same package so that no other
  // provider's policy is read. If that version lacks the tool, the result is undefined and the
  // caller refuses the run.
  const implemented =
    implementation &&
    registry.selectProvider({ ...implementation, providerPackageIds: [providerPackageId] });
  const tool = implemented?.definition.tools.find(isCalled);
  return tool && { providerPackageId, tool };
}

function admitTo(dataContext: DataContext, remoteIdentity: DeviceInfo): ContractCallAuthorization {
  return {
    dataContextId: dataContext.dataContextId,
    context: remoteCallContext(dataContext, remoteIdentity),
  };
}
