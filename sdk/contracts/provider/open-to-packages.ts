import * as ids from '../../system/ids';
import type { ContractCall, ContractCallContext } from '../types';

/**
 * The members of the system's contracts that every package may use. A package acts with its caller's rights, so an
 * access level keeps it from nothing. Before you add one, ask what a hostile package could reach by it: other packages'
 * rows, the user's keys and folders, other code, or people who would take it for the user.
 */
export const openToPackages: Readonly<Record<string, string>> = {
  [ids.appUpdatesContractId]: 'getUpdateStatus status',
  [ids.contractCatalogContractId]: 'listContractProviders getContractDefinition',
  [ids.desktopToolsContractId]: 'app-version',
  [ids.deviceOperationsContractId]: 'getDeviceStatus listTools getTool',
  [ids.fileStorageContractId]: 'listFiles',
  [ids.filesContractId]: 'save read startSave appendSave finishSave cancelSave',
  [ids.groupMembersContractId]: 'getMembers',
  [ids.httpContractId]: 'request cancel describePolicy',
  [ids.identityContractId]: 'getSession',
  [ids.localFoldersContractId]:
    'listGrants revokeGrant list stat readRange index getFileBlocks assemble getJob cancelJob move trash purgeTrash changed jobProgress jobFinished',
  [ids.notificationsContractId]: 'notify retractNotifications',
  [ids.packagesContractId]: 'getCapabilities listPackages getPackage runtimeStates',
  [ids.schedulerContractId]: 'schedule cancel list',
  [ids.syncCheckContractId]: 'countChanges',
  [ids.toolCatalogContractId]: 'listTools getTool',
};

/**
 * The members that reach beyond a package's own store: to the window, the device, and all that the user has elsewhere.
 * Only packages in the personal store may use them, since those of a group were chosen by its Admins.
 */
export const openToPersonalPackages: Readonly<Record<string, string>> = {
  [ids.fileStorageContractId]: 'getStatus collect reindex migrate removeLegacyChunks',
  [ids.hostShellContractId]:
    'getCapabilities inspectUI clickUI setUIText scrollUI reloadUI screenshot quitApp restartApp open openInEditor copyVariableToClipboard',
  [ids.hostToolsContractId]: 'create-group remove-group restore-group',
  [ids.identityContractId]: 'state',
  [ids.mentionsContractId]: 'search resolve changes triggers',
  [ids.networkControlContractId]:
    'refreshNetworkInfo connectToDevice disconnectDevice deleteDevice syncGroupNow resetChangeTracking resetDeviceSyncInfo retrySyncRecovery resolveSyncRecovery',
  [ids.networkDiagnosticsContractId]:
    'getMeshStats getOverview getConnections getGroupSyncStatus getDeviceDetails getGroupDetails getDisconnectedDevices status',
  [ids.notificationsContractId]: 'listNotifications actOnNotifications summary',
  [ids.packagesContractId]: 'listPackagesToAdd getPackageRequirements',
  [ids.storageContractId]: 'getStorage vacuum purgeRemovedGroups',
  [ids.syncCheckContractId]: 'getSyncGaps checkSyncGaps repairSyncGaps status',
};

/** Refuses a package's call or subscription to a member of a system contract that is not open to it. */
export function assertOpenToCaller(
  { contractId, name }: Pick<ContractCall, 'contractId' | 'name'>,
  { callerPackageId, dataContext }: ContractCallContext,
): void {
  const isIn = (members: Readonly<Record<string, string>>) =>
    !!members[contractId]?.split(' ').includes(name);
  if (!callerPackageId || isIn(openToPackages)) return;
  if (!isIn(openToPersonalPackages)) {
    throw new Error(`Permission denied: packages cannot call ${name}`);
  }
  if (!dataContext || dataContext.groupId) {
    throw new Error(`Permission denied: a group's packages cannot call ${name}`);
  }
}
