/*
 * Assembles the package: the contract offers the `Items` table and the `add-item` tool, and the
 * package provides that contract with one navigation entry, whose path `app` must match the end of
 * the route's.
 */
import { defineContract, definePackage } from '@orvel-app/orvel-sdk/define';
import { version } from '../package.json';
import { contractId, packageId, packageName } from './consts';
import { Items } from './tables/items';
import { addItem } from './tools/add-item';

/** What screens, agents and other packages can use. */
export const contract = defineContract({
  contractId,
  version: 1,
  name: packageName,
  tables: [Items],
  tools: [addItem],
});

const appNavs = [{ name: packageName, iconClassName: 'bi bi-list-check', navigationPath: 'app' }];

export default definePackage({ packageId, version, appNavs }, (pkg) => {
  pkg.provides(contract);
});
