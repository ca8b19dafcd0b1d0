import { findPackageTable } from '../sdk/package-runtime/artifact/lookups';
import { savesRow } from '../sdk/package-runtime/gateways/types';
import type { PackageBuild } from './build';
import { isForUser } from './services';

/** Lets only the user have rows signed here: a caller from afar could otherwise vote in their name by a package. */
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
