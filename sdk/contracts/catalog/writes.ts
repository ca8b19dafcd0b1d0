import { type Tool, toolCatalogContractDescriptiveFields } from '../../data/tools/tools';
import { isRemoteClient } from '../../events/rpc';
import { resolveLegacyToolId } from '../../system/tool-catalog-ids';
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

/** A page of changes can bring a thousand rows, and nothing else runs while they are judged. */
const ROWS_PER_TURN = 100;

type RowsById = ReadonlyMap<string, Tool>;

/**
 * Makes the desired rows stand, and answers them by id. With a package id, also the descriptions of
 * that package's rows. `known` are the stored rows, where the caller has just read them.
 */
export async function materialize(
  rows: CatalogRows,
  desired: readonly Tool[],
  describingPackageId?: string,
  known?: RowsById,
): Promise<RowsById> {
  const storedById = new Map(known ?? (await readReconciled(rows, desired, isUnjudged)));
  for (const wanted of desired) assertCanStand(storedById.get(wanted.toolId), wanted);
  if (isRemoteClient()) return storedById;

  const missing = desired.filter(({ toolId }) => !storedById.has(toolId));
  for (const row of await rows.insert(missing)) storedById.set(row.toolId, row);
  for (const wanted of desired) {
    const row = await settleIdentity(rows, wanted, storedById.get(wanted.toolId));
    storedById.set(row.toolId, row);
    if (describingPackageId && (row.packageId ?? describingPackageId) === describingPackageId) {
      await refresh(rows, wanted, row, toolCatalogContractDescriptiveFields);
    }
  }
  return storedById;
}

/** The stored rows of the wanted tools, once those that `needsJudging` picks have been reconciled. */
export async function readReconciled(
  rows: CatalogRows,
  wanted: readonly Tool[],
  needsJudging: (row: Tool) => boolean = () => true,
): Promise<RowsById> {
  const storedById = await rows.read(wanted.map(({ toolId }) => toolId));
  const judged = await reconcile(rows, [...storedById.values()].filter(needsJudging));
  for (const row of judged) storedById.set(row.toolId, row);
  return storedById;
}

/** As a row may be that came since the start, or that the start has not got to yet. */
function isUnjudged({ catalogState }: Tool): boolean {
  return catalogState !== 'resolved' && catalogState !== 'quarantined';
}

/** Fails when the stored row, if there is one, can never become the wanted one. */
export function assertCanStand(stored: Tool | undefined, wanted: Tool): void {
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
  assertWritten(stored, await rows.patch({ ...fields, toolId: stored.toolId }));
}

/** Gives stored rows the state that the identity rules find for them. Answers those it changed. */
export async function reconcile(rows: CatalogRows, stored: readonly Tool[]): Promise<Tool[]> {
  return isRemoteClient() ? [] : rows.patchAll(stored.flatMap(neededPatch));
}

/** The same for rows that have changed. `isOutdated` tells of those that did so again meanwhile. */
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

function neededPatch(row: Tool): CatalogPatch[] {
  const identity = isQuarantined(row) ? repairedIdentity(row) : judgedIdentity(row);
  return identity && !hasIdentity(row, identity) ? [{ ...identity, toolId: row.toolId }] : [];
}

async function settleIdentity(
  rows: CatalogRows,
  wanted: Tool,
  stored: Tool | undefined,
): Promise<Tool> {
  const { toolId } = wanted;
  const target = toolCatalogTarget(wanted);
  if (target && isAdoptable(stored, wanted)) {
    const identity = resolvedCatalogIdentity(toolId, target);
    return assertWritten(wanted, await rows.patch({ ...identity, toolId }));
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
