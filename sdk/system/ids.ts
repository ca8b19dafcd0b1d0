// Other devices and stored rows refer to these ids: none of them may ever change.

/** The provider of every system contract. */
export const orvelSystemPackageId = '000orvel0system0000000001';
/** The creator of the package records that are made on the system's behalf. */
export const orvelRootUserId = '000orvel0user000000000001';
/**
 * Fixed in the code like the ids above, while the core package's repository and signing keys come
 * from environment settings.
 */
export const orvelCorePackageId = '00mh0wlipjixk2gqmurbwee0o';

/**
 * Another id than that of `queryDatabase` in `deviceOperationsToolIds`, so one cannot stand in for
 * the other.
 */
export const queryDatabaseToolId = '000orvel0tool00querydb001';
export const createGroupToolId = '000orvel0tool0creategroup';

/**
 * Contract ids also feed the derived tool ids: `deriveToolCatalogId` hashes the contract id
 * together with version and tool name. One changed character would give the tools of that contract
 * that have no older id new derived ones, and devices with the former value would no longer agree
 * on them.
 */
export const logsContractId = '000orvel0logs000000000001';
export const deviceOperationsContractId = '00mriijkhq94msfe9m2j6quwp';
/**
 * This id and the next both begin with `00ms1yb50`, so compare ids whole and never by their
 * beginning.
 */
export const networkDiagnosticsContractId = '00ms1yb50w29oi116uwwrg7rl';
export const networkControlContractId = '00ms1yb50yj9w5qbytl69qfht';
export const appUpdatesContractId = '00mvczoafequsatpfjaj3r4g8';
export const syncCheckContractId = '00mvrnfgmc14ea0ktkr86vjd2';
export const notificationsContractId = '00mw7h00r7eohgurmynop0rof';
export const mentionsContractId = '00mwgwdtrycs07htnm5vebz5y';
export const invitesContractId = '00mu8uuzvo2zux1wfb9f1r48l';
export const identityContractId = '00muc9mlzv32qg00zz7cyixu9';
export const localFoldersContractId = '00mukk9dwb1mjtd845kftuazm';
export const httpContractId = '00muxgugn4tzd527r3cwnie2o';
export const contractCatalogContractId = '00muxgugn6ncjuunb8r28puae';
export const schedulerContractId = '00muxgugn6pj2o0lcu7kxkvrs';
/**
 * Its `listTools` has no fixed id in the maps below: for version 1, `toolCatalogIds` derives
 * `000tool0me0dwl7d6rrcchwmu` from this contract id.
 */
export const toolCatalogContractId = '00mvbpdnm2au2rzmdelorjwah';
export const hostToolsContractId = '00mvbrni9wjucq4q1jbfe9ep3';
export const desktopToolsContractId = '00mvbrni9w4z58hwoxfe406ru';
export const packagesContractId = '00mvdhk66tdqrj3hy0bacmj32';
export const hostShellContractId = '00mveexhw7ezjfghxomlo011g';
export const groupMembersContractId = '00mvzfzkuf4djwjrsxq9cnaxt';
export const filesContractId = '00mw1pvs1eupopu6sttetmki0';
export const fileStorageContractId = '00mw2svtlb4yv8opod7vnofgn';
export const storageContractId = '00mwem1nsl71vuqjtulz9yzxi';

/**
 * Here and in the maps below, `as const` keeps each id as a literal type and makes the compiler
 * refuse assignments. The objects are not frozen, so at run time nothing stops a write.
 */
export const invitesToolIds = {
  createContactInvite: '00mu8uuzvqbn5o23ya563wmp5',
  createGroupInvite: '00mu8uuzvqz17wedq1iqmh9i4',
  inviteContactToGroup: '00mu8uuzvqhbk5avjpew7w9ng',
  previewInvite: '00mu8uuzvqwbo180wgz4ctslm',
  acceptInvite: '00mu8uuzvq8i1boc4ml1ywk30',
  declineInvite: '00mu8uuzvq97veint1977p2ey',
  approveJoinRequest: '00mu8uuzvqisozhlfbe1oeo0e',
  denyJoinRequest: '00mu8uuzvqdars4o466eansi2',
  revokeInvite: '00mu8uuzvqndg6qdh74dob9j1',
  regenerateProfileInvite: '00mu8uuzvqbu5ri9octpk64oo',
  syncMailbox: '00mu8uuzvq4xlaiqrn5notj1j',
  listInvites: '00mu8uuzvqfego6lyjjkgr4s7',
} as const;

/**
 * The ids of one map need not begin alike: `signIn` starts with `00muc9mlz`, `getKeyInfo` with
 * `00mus1g5s`. Which map a tool belongs to can be looked up here, but not read from the id.
 */
export const identityToolIds = {
  startSource: '00muc9mlzx4hqsfm132w4bzfm',
  startDestination: '00muc9mlzxnfqylatvsyl41fc',
  approve: '00muc9mlzx1vpfyfexbd1yjbc',
  reject: '00muc9mlzxij1praa2scg4v5r',
  cancel: '00muc9mlzxtq87urc75qc4r5v',
  getSession: '00muc9mlzx3t5evd57bns5z5n',
  signIn: '00muc9mlzx456ecfmzp1xn0db',
  signOut: '00muc9mlzxwdm2yj5p5wkjvz7',
  registerWithOrvelServices: '00muc9mlzx07q98l3f9x49o10',
  getKeyInfo: '00mus1g5sfmu8vhazy7grwtjz',
  rotateKey: '00mus1g5sfrifcnula9crst8s',
  getRecoveryEmail: '00mustp0jrvoxpgion9dfgizc',
  bindEmailStart: '00mustox69twakb9sss2cto4g',
  bindEmailVerify: '00mustox6brb044r1ms5gylw5',
  unbindEmail: '00mustox6b3afftshfac8vc04',
  startAnchorSession: '00mustox6bjv7mo0jtywuzehm',
  confirmAnchorSession: '00mustox6bvmiuzzq4t7kg18q',
  contestRecovery: '00musvcrtk1bkhivlo3d9e51z',
  acceptRecovery: '00musvcrtlpgic1r6w2boo4k4',
  recoverKey: '00musvcrtl6ruaysm9f8he39x',
  setAnchors: '00musw0he8emme6dxl16ks885',
  passkeyRegisterStart: '00musw0he9s4v0lz8bn4qpk7w',
  passkeyRegisterFinish: '00musw0he9w4smpnzer0gqy22',
  passkeyAuthStart: '00musw0he9ad5zggw924sqd05',
  passkeyAuthFinish: '00musw0he9yq03hf7qyk3b8dn',
} as const;

/**
 * A tool name is unique only within its contract: `list` also stands in `schedulerToolIds`, with
 * another id. Whoever passes a name on must pass the contract with it.
 */
export const localFoldersToolIds = {
  requestGrant: '00mukk9dwdcv4f99ydwxao97f',
  listGrants: '00mukk9dwdq119xmvz4ap8aum',
  revokeGrant: '00mukk9dwdezt5sbjviq1n1sp',
  list: '00mukk9dwd6mxscrv9eeaanai',
  stat: '00mukk9dwdon2y2487clcg67k',
  readRange: '00mukk9dwdih6mh8rrofph80o',
  index: '00mukk9dwdm01bxg3hrby6pli',
  getFileBlocks: '00mumw1pmmf3y2ujfdc99h4ib',
  assemble: '00mungara9ixeolgxukzj2aku',
  getJob: '00mukk9dwd1c1f51xjysssgtv',
  cancelJob: '00mukk9dweizvif4ghp6kfa92',
  move: '00mukk9dwer8wsw5eiwis8tzm',
  trash: '00mukk9dwejbuehqzszpyxefx',
  purgeTrash: '00mukk9dwe6co8gvuy44kmuzd',
} as const;

/** All but `getMeshStats`, whose id is derived. */
export const fixedNetworkDiagnosticsToolIds = {
  getOverview: '00ms1yb50ym353ads0gel5jpv',
  getConnections: '00ms1yb50ykny9kdgiclpa1t4',
  getGroupSyncStatus: '00ms1yb50yp2q7jr0jglzsztq',
  getDeviceDetails: '00ms1yb50yw792rslve1q99qg',
  getGroupDetails: '00ms1yb50yuru8h1fg4t9na3e',
  getDisconnectedDevices: '00ms1yb50y3jpoby5zomltahr',
  queryRemoteLogs: '00ms1yb50y2fbfnth22yz52eu',
  getSyncRecoveryEntries: '00mujw2tgbpoohxvwd23u9moz',
} as const;

/**
 * Many ids here begin with `00ms1yb50y`, just as in `fixedNetworkDiagnosticsToolIds`. An id pasted
 * into the wrong one of the two maps would still compile, since both hold plain strings.
 */
export const networkControlToolIds = {
  refreshNetworkInfo: '00ms1yb50y9rsdyqmr81vjoli',
  connectToDevice: '00ms1yb50y40ty8tr0sic875x',
  disconnectDevice: '00ms1yb50yqvboqmhshqvlibr',
  deleteDevice: '00ms1yb50y5mc448nuavlex86',
  syncGroupNow: '00ms1yb50ylnqlra26jx232py',
  resetChangeTracking: '00ms1yb50yfuackpl1w37hmxc',
  retrySyncRecovery: '00mujw2tgcelvpg556n836ah7',
  resolveSyncRecovery: '00mujw2tgciywn8krykc6gmwx',
  resetDeviceSyncInfo: '00mujw2tgc5lrezqrw4oneaot',
} as const;

/**
 * `cancel` is also a key of `identityToolIds` and `schedulerToolIds`, each time with another id.
 */
export const httpToolIds = {
  request: '00muxgugn6e3dan5ej6dotzy5',
  cancel: '00muxgugn6scnni9563focivs',
  describePolicy: '00muxgugn6kouo2ocpun70q31',
} as const;

/**
 * `listTools` has a fixed id here, unlike the tool of the same name under `toolCatalogContractId`.
 */
export const deviceOperationsToolIds = {
  getDeviceStatus: '00mriijkhr4iptdefp4a7ifcq',
  queryDatabase: '00mriijkhrd54n33ey0omeejo',
  listTools: '00mriijkhr4fpyd70nyo5iqlq',
  getTool: '00mriijkhrid4wpf89i4ikvay',
  runTool: '00mriijkhrfequch2qaeoihol',
} as const;

export const contractCatalogToolIds = {
  listContractProviders: '00muxgugn6ek5apk8d5jtfavp',
} as const;

/**
 * Length is no test of an id: `schedule` and `cancel` have 25 characters, `list` has one more.
 * `toolCatalogIds` has to return exactly this longer id for version 1 of `list` under
 * `schedulerContractId`, so shortening it here would part the constant from the catalog.
 */
export const schedulerToolIds = {
  schedule: '00muxgugn6t0o5s7239zg6bf5',
  cancel: '00muxgugn6vqfxpppodqlgfhg',
  list: '00muxgugn661g0qmpuwafrmsi4', // 26 characters, and stored so
} as const;
