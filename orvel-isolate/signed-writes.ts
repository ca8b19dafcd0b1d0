import { findPackageTable } from '../sdk/package-runtime/artifact/lookups';
import { savesRow } from '../sdk/package-runtime/gateways/types';
import type { PackageBuild } from './build';
import { isForUser } from './services';

/**
 * A signed row is its owner's own word, and this device has the key of its user. Without this, whoever may
 * run a package's tool here from afar could have it vote for them.
 */
export function assertMaySign(
  { manifest, services }: PackageBuild,
  { tableName, operation }: { tableName: string; operation: string },
  callerUserId: string | undefined,
): void {
  if (!savesRow(operation) || !findPackageTable(manifest.tables, tableName)?.signedBy) return;
  if (isForUser(services, callerUserId)) return;
  throw new Error(
    `Permission denied: this device signs rows of ${tableName} for its own user only`,
  );
}
