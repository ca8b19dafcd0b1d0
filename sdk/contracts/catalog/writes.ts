import { type Tool, toolCatalogContractDescriptiveFields } from '../../data/tools/tools';
import { isRemoteClient } from '../../events/rpc';
import { resolveLegacyToolId } from '../../system/tool-catalog-ids';
import { deepEqual } from '../../util/deep-equal';
import { errorMessage } from '../../util/errors';
import { assertLittleRepetition } from '../../util/repetition-check';
import { jsonForm } from '../registry/shape-changes';
import type { CatalogRows } from './rows';
import {
  type CatalogIdentity,
  type CatalogRow,
  canClaimUnmappedRow,
  canRepairMissingTarget,
  hasIdentity,
  isQuarantined,
  quarantined,
  readTarget,
  resolvedCatalogIdentity,
  toolCatalogTarget,
  validateToolCatalogWrite,
} from './rules';

// The window checks and never writes: the link drops a patch's flag, and the host would then
// empty every column that the patch does not name.

/** Makes the desired rows stand. With a package id, also the descriptions of that package's rows. */
export async function materialize(
  rows: CatalogRows,
  desired: readonly Tool[],
  describingPackageId?: string,
): Promise<void> {
  await rows.load();
  for (const wanted of desired) assertCanStand(rows, wanted);
  if (isRemoteClient()) return;

  await rows.insert(desired.filter(({ toolId }) => !rows.rowMap.has(toolId)));
  for (const wanted of desired) {
    const row = await settleIdentity(rows, wanted);
    if (describingPackageId && (row.packageId ?? describingPackageId) === describingPackageId) {
      await refresh(rows, wanted, row, toolCatalogContractDescriptiveFields);
    }
  }
}

/** Fails when the row that is stored under the id can never become the wanted one. */
export function assertCanStand(rows: CatalogRows, wanted: Tool): void {
  const stored = rows.rowMap.get(wanted.toolId);
  if (isQuarantined(stored) && !isAdoptable(stored, wanted)) throw quarantined(wanted.toolId);
  validateToolCatalogWrite(stored, wanted, wanted.toolId, true);
}

/** Writes those of the named fields that differ, and nothing when none does. */
export async function refresh(
  rows: CatalogRows,
  wanted: CatalogRow,
  stored: Tool,
  fieldNames: readonly (keyof Tool)[],
): Promise<void> {
  const differing = fieldNames.filter((name) => !isSameAsJson(stored[name], wanted[name]));
  if (differing.length === 0 || isRemoteClient()) return;
  const fields = Object.fromEntries(differing.map((name) => [name, wanted[name]]));
  assertWritten(stored, await rows.patch(stored.toolId, fields));
}

/** Gives each row the state that the identity rules find for it. */
export async function reconcile(rows: CatalogRows, toolIds: readonly string[]): Promise<void> {
  if (isRemoteClient()) return;
  for (const toolId of toolIds) {
    const row = await rows.current(toolId);
    if (!row) continue;
    const identity = isQuarantined(row) ? repairedIdentity(row) : judgedIdentity(row);
    if (identity && !hasIdentity(row, identity)) await rows.patch(toolId, identity);
  }
}

async function settleIdentity(rows: CatalogRows, wanted: Tool): Promise<Tool> {
  const { toolId } = wanted;
  const stored = await rows.current(toolId);
  const target = toolCatalogTarget(wanted);
  if (target && isAdoptable(stored, wanted)) {
    return assertWritten(wanted, await rows.patch(toolId, resolvedCatalogIdentity(toolId, target)));
  }
  if (stored) validateToolCatalogWrite(wanted, stored);
  if (stored && !isQuarantined(stored)) return stored;
  throw new Error(`Catalog insert did not succeed: ${toolId}`);
}

function isAdoptable(stored: Tool | undefined, wanted: Tool): boolean {
  return canClaimUnmappedRow(stored, wanted) || canRepairMissingTarget(stored, wanted);
}

function isSameAsJson(stored: unknown, wanted: unknown): boolean {
  const wantedText = JSON.stringify(wanted);
  try {
    assertLittleRepetition(stored);
    const storedText = JSON.stringify(stored ?? undefined);
    // A row that we wrote gives the same text, and each start compares every tool of every package.
    return storedText === wantedText || deepEqual(jsonForm(stored ?? undefined), jsonForm(wanted));
  } catch {
    return false; // another writer can store a cycle, or worse, which must not fail every start
  }
}

/** A patch is laid over whatever another writer has made of the row since we read it. */
function assertWritten(expected: Tool, written: Tool): Tool {
  validateToolCatalogWrite(expected, written);
  if (isQuarantined(written)) throw quarantined(expected.toolId);
  return written;
}

function repairedIdentity(row: Tool): CatalogIdentity | undefined {
  const target = readTarget(row);
  if (typeof target !== 'object') return undefined;
  const identity = resolvedCatalogIdentity(row.toolId, target);
  return canRepairMissingTarget(row, { ...row, ...identity }) ? identity : undefined;
}

function judgedIdentity(row: Tool): CatalogIdentity {
  try {
    validateToolCatalogWrite(undefined, row);
    const target = resolveLegacyToolId(row.toolId) ?? toolCatalogTarget(row);
    return target ? resolvedCatalogIdentity(row.toolId, target) : { catalogState: 'unresolved' };
  } catch (error) {
    return { catalogState: 'quarantined', catalogReason: `Error: ${errorMessage(error)}` };
  }
}
