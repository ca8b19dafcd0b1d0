import * as ids from '../../system/ids';

/**
 * The tools of the system that a package may call for its user; all others refuse it. A package acts
 * with its user's rights, so an access level keeps it from nothing that the user may do. Before you
 * add one, ask what a hostile package could reach by it: the rows of other packages, the user's keys
 * and folders, other code, or people and devices that would take it for the user.
 */
export const toolsOpenToPackages: Readonly<Record<string, string>> = {
  [ids.appUpdatesContractId]: 'getUpdateStatus',
  [ids.contractCatalogContractId]: 'listContractProviders getContractDefinition',
  [ids.desktopToolsContractId]: 'app-version',
  [ids.deviceOperationsContractId]: 'getDeviceStatus listTools getTool',
  [ids.fileStorageContractId]: 'getStatus collect listFiles reindex migrate removeLegacyChunks',
  [ids.filesContractId]: 'save read startSave appendSave finishSave cancelSave',
  [ids.groupMembersContractId]: 'getMembers',
  [ids.hostShellContractId]:
    'getCapabilities inspectUI clickUI setUIText scrollUI reloadUI screenshot quitApp restartApp open openInEditor copyVariableToClipboard',
  [ids.hostToolsContractId]: 'create-group remove-group restore-group',
  [ids.httpContractId]: 'request cancel describePolicy',
  [ids.identityContractId]: 'getSession',
  [ids.localFoldersContractId]:
    'listGrants revokeGrant list stat readRange index getFileBlocks assemble getJob cancelJob move trash purgeTrash',
  [ids.mentionsContractId]: 'search resolve',
  [ids.networkControlContractId]:
    'refreshNetworkInfo connectToDevice disconnectDevice deleteDevice syncGroupNow resetChangeTracking resetDeviceSyncInfo retrySyncRecovery resolveSyncRecovery',
  [ids.networkDiagnosticsContractId]:
    'getMeshStats getOverview getConnections getGroupSyncStatus getDeviceDetails getGroupDetails getDisconnectedDevices',
  [ids.notificationsContractId]: 'notify retractNotifications listNotifications actOnNotifications',
  [ids.packagesContractId]:
    'getCapabilities listPackages getPackage listPackagesToAdd getPackageRequirements',
  [ids.schedulerContractId]: 'schedule cancel list',
  [ids.storageContractId]: 'getStorage vacuum purgeRemovedGroups',
  [ids.syncCheckContractId]: 'countChanges getSyncGaps checkSyncGaps repairSyncGaps',
  [ids.toolCatalogContractId]: 'listTools getTool',
};

export function isOpenToPackages(contractId: string, toolName: string): boolean {
  return !!toolsOpenToPackages[contractId]?.split(' ').includes(toolName);
}
