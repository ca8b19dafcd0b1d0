import type { DataContext } from '../../sdk/context/data-context';
import { Packages } from '../../sdk/data/packages/packages';
import type { PackageVersion } from '../../sdk/data/packages/versions';
import { TableDefinitions } from '../../sdk/data/table-definitions';
import { packageScopedTableId } from '../../sdk/orm/schema/definition-rules';
import { readManifest } from '../../sdk/package-loading/bundles';
import { deepEqual } from '../../sdk/util/deep-equal';

/**
 * What the author of a build should know before its release. A row keeps no value for a field that
 * was added after it, and shows the default that the field has now.
 */
export async function changedDefaultsWarning(
  dataContext: DataContext,
  version: PackageVersion,
): Promise<string | undefined> {
  const { packageId } = version;
  const row = await Packages(dataContext).get(packageId);
  const { tables = [] } = (row && (await readManifest({ dataContext, row, version }))) ?? {};
  const changed: string[] = [];
  for (const { name, fields, versionNumber = 1 } of tables) {
    const before = await TableDefinitions(dataContext).get(packageScopedTableId(packageId, name));
    if (!before || before.versionNumber >= versionNumber) continue;
    for (const field of fields) {
      const earlier = before.metaData.fields.find((each) => each.name === field.name);
      const isChanged = earlier && !deepEqual(earlier.defaultValue, field.defaultValue);
      if (isChanged) changed.push(`"${field.name}" of ${name}`);
    }
  }
  if (changed.length === 0) return undefined;
  return `The default of ${changed.join(' and ')} has changed. Rows that are older than the field will show the new one.`;
}
