/*
 * Builds, once as the module loads, one flat list that leads from fixed tool ids to a contract, a
 * version and a tool name. Some ids come from the shared id records and some are literals here,
 * and `rowsOf` gives both the same row shape. The groups are spread in the order written, and a
 * contract may have two of them: the retired host and desktop tools follow the current ones of the
 * same contract. That order carries meaning, so swapping the two ids of `invoke` changes which one
 * its target lists first.
 */
import {
  contractCatalogContractId,
  contractCatalogToolIds,
  createGroupToolId,
  desktopToolsContractId,
  deviceOperationsContractId,
  deviceOperationsToolIds,
  fixedNetworkDiagnosticsToolIds,
  hostToolsContractId,
  httpContractId,
  httpToolIds,
  identityContractId,
  identityToolIds,
  invitesContractId,
  invitesToolIds,
  localFoldersContractId,
  localFoldersToolIds,
  networkControlContractId,
  networkControlToolIds,
  networkDiagnosticsContractId,
  queryDatabaseToolId,
  schedulerContractId,
  schedulerToolIds,
} from './ids';

/** Ties an id that a tool had before the catalog existed to the target it stands for. */
export interface ToolCatalogMigration {
  /**
   * Rows may share a target and differ only here: `invoke` of the voice skills has two ids and so
   * two rows.
   */
  readonly toolId: string;
  readonly contractId: string;
  readonly version: number;
  readonly toolName: string;
  /** The place where the id was first declared; for people only. */
  readonly source: string;
}

// Longer than an id by one character, like the next one, and kept since stored rows hold them.
export const legacyCatalogContractId = '000orvel0toolaccessctl0001';
/**
 * The same value as the scheduler's `list` id, so the table below has it under the scheduler's
 * contract and not under `legacyCatalogContractId`. A change to that id changes this one too.
 */
export const legacyCatalogToolId = schedulerToolIds.list;

/** In the order in which a target's ids are listed. */
export const toolCatalogMigrations: readonly ToolCatalogMigration[] = [
  ...rowsOf(legacyCatalogContractId, 'retired tool approval', {
    approve: '000orvel0tacapprove000001',
    reject: '000orvel0tacreject0000001',
    listPending: '000orvel0taclist000000001',
  }),
  ...rowsOf(invitesContractId, 'invites', invitesToolIds),
  ...rowsOf(identityContractId, 'identity', identityToolIds),
  ...rowsOf(localFoldersContractId, 'local folders', localFoldersToolIds),
  ...rowsOf(httpContractId, 'http', httpToolIds),
  ...rowsOf(contractCatalogContractId, 'contract catalog', contractCatalogToolIds),
  ...rowsOf(schedulerContractId, 'scheduler', schedulerToolIds),
  ...rowsOf(deviceOperationsContractId, 'device operations', deviceOperationsToolIds),
  ...rowsOf(networkDiagnosticsContractId, 'network diagnostics', fixedNetworkDiagnosticsToolIds),
  ...rowsOf(networkControlContractId, 'network control', networkControlToolIds),
  ...rowsOf('00mp287gdomtx12ald8oelyp0', 'core package: general tools', {
    'new-id': '000orvel0tool0000000newid',
    'throw-error': '000orvel0tool0000throwerr',
    'set-variable': '000orvel0tool000000setvar',
    'send-message': '000orvel0tool00000sendmsg',
    'search-workflows': '000orvel0tool00wrkflwsrch',
    'run-a-workflow': '000orvel0tool0runworkflow',
    cli_assistant_runner: '00mlwl2km0iymo1hwhtvqij2n',
  }),
  ...rowsOf('00mp287gdl5atltgs5bh0vm9z', 'core package: task tools', {
    'new-task': '00mh0wlipkdbeaw8newtsk001',
    'write-task': '00mh0wlipkdbeaw8wrttsk001',
    'write-task-comment': '00mh0wlipkdbeaw8wrtcmt001',
  }),
  ...rowsOf('000orvel0otherpkg00000001', 'another package', { run: '000orvel0tool00otherpkg01' }),
  ...rowsOf('00muxgugn6xvs8f2r80ru205t', 'voice skills', {
    invoke: ['00muxoa8xeet2lpi8bdq55q03', '00muxob3hbo3f6g49mipy1hyt'],
  }),
  ...rowsOf(hostToolsContractId, 'host tools', {
    'create-group': createGroupToolId,
    'query-database': queryDatabaseToolId,
  }),
  ...rowsOf(desktopToolsContractId, 'desktop tools', {
    'get-user-home-directory': '000orvel0tool00000homedir',
    'get-orvel-data-directory': '000orvel0tool0000orveldir',
    'open-directory-in-os': '000orvel0tool00000showdir',
    'get-orvel-packages-directory': '000orvel0tool000000pkgdir',
    'describe-directory-contents': '000orvel0tool00describdir',
    'app-version': '000orvel0tool00appversion',
    'publish-package': '000orvel0tool000publishpk',
  }),
  ...rowsOf(hostToolsContractId, 'retired host tools', {
    default_assistant_runner: '000orvel0tool00000runner1',
    'tool-search': '000orvel0tool00toolsearch',
  }),
  ...rowsOf(desktopToolsContractId, 'retired desktop tools', {
    cd: '000orvel0tool0000000dircd',
    'send-notification': '000orvel0tool000000notify',
  }),
];

/**
 * Has to stay a function declaration: the table above calls it while the module loads, when a
 * constant defined down here would not be set yet. Rows follow the order of the record's keys.
 */
function rowsOf(
  contractId: string,
  source: string,
  idsByToolName: Record<string, string | string[]>,
): ToolCatalogMigration[] {
  // Wrapping and flattening lets a single id and a list of ids go the same way: 'x' becomes a list
  // of one, while the two ids of `invoke` stay a list of two and give two rows. An empty list
  // would give no row.
  return Object.entries(idsByToolName).flatMap(([toolName, ids]) =>
    [ids].flat().map((toolId) => ({ toolId, contractId, version: 1, toolName, source })),
  );
}
