/*
 * Binds eight table names to the functions that judge writes to them. The binding happens as a
 * side effect of loading, so nothing is exported and index.ts imports the module bare; a check
 * left out of this list isn't registered by this module.
 */
import { registerTableWriteCheck } from '../data/write-check';
import { checkDevice } from './devices';
import { checkGroupMember } from './group-members';
import { checkGroup } from './groups';
import { checkPackageVersion } from './package-versions';
import { checkPackageWrite } from './packages';
import { checkPersistentVar } from './persistent-vars';
import { checkTableDefinition } from './table-definitions';
import { checkUser } from './users';

registerTableWriteCheck('Users', checkUser);
registerTableWriteCheck('Devices', checkDevice);
registerTableWriteCheck('GroupMembers', checkGroupMember);
registerTableWriteCheck('Groups', checkGroup);
registerTableWriteCheck('Packages', checkPackageWrite);
registerTableWriteCheck('PackageVersions', checkPackageVersion);
registerTableWriteCheck('PersistentVars', checkPersistentVar);
registerTableWriteCheck('TableDefinitions', checkTableDefinition);
