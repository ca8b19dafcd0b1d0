import { type Tool, toolCatalogContractDescriptiveFields } from '../../data/tools/tools';
import { isRemoteClient } from '../../events/rpc';
import { batchesOf } from '../../util/batches';
import { deepEqual } from '../../util/deep-equal';
import { errorMessage } from '../../util/errors';
import { assertLittleRepetition } from '../../util/repetition-check';
import { nextTurn } from '../../util/timers';
import { jsonForm } from '../registry/shape-changes';
import type { CatalogPatch, CatalogRows } from './rows';
import {
  type CatalogIdentity,
  type CatalogRow,
  canRepairMissingTarget,
  hasIdentity,
  isQuarantined,
  quarantined,
  readTarget,
  resolvedCatalogIdentity,
  toolCatalogTarget,
  validateToolCatalogWrite,
} from './rules';

// The host alone runs this module: over a link, a patch would lose its flag, and empty every column that it does not
// name.

/** A page of changes can bring a thousand rows, and nothing else runs while they are judged. */
const ROWS_PER_TURN = 100;

type RowsById = ReadonlyMap<string, Tool>;

/** Makes the desired rows stand, and answers them by id. `known` are stored rows that were just read. */
export async function materialize(
  rows: CatalogRows,
  desired: readonly Tool[],
  describingPackageId?: string,
  known?: RowsById,
): Promise<RowsById> {
  const storedById = new Map(known ?? (await readReconciled(rows, desired)));
  if (isRemoteClient()) return storedById;

  const missing = desired.filter(({ toolId }) => !storedById.has(toolId));
  for (const row of await rows.insert(missing)) storedById.set(row.toolId, row);
  for (const wanted of desired) {
    const row = storedById.get(wanted.toolId);
    if (!row) throw new Error(`Catalog insert did not succeed: ${wanted.toolId}`);
    if (describingPackageId && (row.packageId ?? describingPackageId) === describingPackageId) {
      await refresh(rows, wanted, row, toolCatalogContractDescriptiveFields);
    }
  }
  return storedById;
}

/** The stored rows of the wanted tools, once they have been reconciled. */
export async function readReconciled(
  rows: CatalogRows,
  wanted: readonly Tool[],
): Promise<RowsById> {
  const storedById = await rows.read(wanted.map(({ toolId }) => toolId));
  const changed = await reconcile(rows, [...storedById.values()]);
  for (const row of changed) storedById.set(row.toolId, row);
  return storedById;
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
  assertWritten(stored, await rows.patch({ ...fields, toolId: stored.toolId }));
}

/** Gives stored rows the state that the identity rules find for them. Answers those it changed. */
export async function reconcile(rows: CatalogRows, stored: readonly Tool[]): Promise<Tool[]> {
  if (isRemoteClient()) return [];
  return rows.patchAll(stored.flatMap((row) => neededPatch(row, rows)));
}

/** Settles rows that have changed. `isOutdated` tells of those that changed again. */
export async function reconcileChanged(
  rows: CatalogRows,
  toolIds: readonly string[],
  isOutdated: (toolId: string) => boolean,
): Promise<void> {
  for (const ids of batchesOf(toolIds, ROWS_PER_TURN)) {
    const stored = [...(await rows.read(ids)).values()];
    await reconcile(
      rows,
      stored.filter(({ toolId }) => !isOutdated(toolId)),
    );
    await nextTurn();
  }
}

/** Finds what another writer has spoilt in a published tool's row. Any other row is judged by what it says. */
function neededPatch(row: Tool, rows: CatalogRows): CatalogPatch[] {
  const identity =
    rows.identityOf(row.toolId) ??
    (isQuarantined(row) ? repairedIdentity(row) : judgedIdentity(row));
  return identity && !hasIdentity(row, identity) ? [{ ...identity, toolId: row.toolId }] : [];
}

/** Settles one row that somebody needs now. */
export async function settleIdentity(
  rows: CatalogRows,
  wanted: CatalogIdentity & Pick<Tool, 'toolId'>,
  stored: Tool,
): Promise<void> {
  if (hasIdentity(stored, wanted)) return;
  if (isRemoteClient()) throw quarantined(wanted.toolId);
  assertWritten(wanted, await rows.patch(wanted));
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
function assertWritten(expected: CatalogPatch, written: Tool): void {
  validateToolCatalogWrite(expected, written);
  if (isQuarantined(written)) throw quarantined(expected.toolId);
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
    const target = toolCatalogTarget(row);
    return target ? resolvedCatalogIdentity(row.toolId, target) : { catalogState: 'unresolved' };
  } catch (error) {
    return { catalogState: 'quarantined', catalogReason: `Error: ${errorMessage(error)}` };
  }
}
