/*
 * Decides which writes to a `Tools` row are allowed, so that an id goes on standing for one
 * contract, version and tool name. `validateToolCatalogWrite` compares the row before with the row
 * after and throws on a refusal; the smaller predicates tell it which quarantined or unmapped rows
 * may still gain a target. Other helpers read a row's target, build the identity that belongs to
 * it, or carry a stored identity over to a new row. Nothing here touches the database or keeps
 * state between calls.
 */
import { type Tool, toolCatalogIdentityFields } from '../../data/tools/tools';
import {
  DERIVED_TOOL_ID_PREFIX,
  isCatalogToolId,
  resolveLegacyToolId,
  type ToolCatalogTarget,
  toolCatalogIds,
  validateToolCatalogTarget,
} from '../../system/tool-catalog-ids';
import { resultOr } from '../../util/errors';

/** A `Tools` row, or as much of it as a writer has. */
export type CatalogRow = Partial<Tool>;

export type CatalogIdentity = Pick<Tool, (typeof toolCatalogIdentityFields)[number]>;

/**
 * State and reason are left out on purpose: a quarantine may change those two, but none of these
 * four.
 */
const BINDING_FIELDS = ['contractId', 'contractVersion', 'toolName', 'catalogIdentity'] as const;

/** Refuses a change that would let an id come to mean another tool. No `after` row is a delete. */
export function validateToolCatalogWrite(
  before: CatalogRow | undefined,
  after: CatalogRow | undefined,
  toolId = after?.toolId ?? before?.toolId ?? '',
  mayRepair = false,
): void {
  if (!after) {
    if (isPermanent(toolId, before)) throw new Error('Tools catalog rows are permanent');
    return;
  }
  if (!isCatalogToolId(after.toolId) || (before && before.toolId !== after.toolId)) {
    throw new Error('Tool catalog primary key mismatch');
  }
  // Claiming an unmapped row needs the caller's leave, whereas repairing a missing target does
  // not. It is a function because few paths need the answer.
  const isAdoption = () =>
    (mayRepair && canClaimUnmappedRow(before, after)) || canRepairMissingTarget(before, after);

  // The one kind of quarantine that can be left must not be a way out of the others.
  if (isLastingQuarantine(before) && isMissingTargetQuarantine(after)) throw quarantined(toolId);
  // This has to come before the targets are read: a row with half a target would throw there, and
  // could then never be quarantined.
  if (isQuarantined(after) && isOnlyQuarantining(before, after)) return;
  if (isQuarantined(before) && !isQuarantined(after) && !isAdoption()) throw quarantined(toolId);

  const formerTarget = before && toolCatalogTarget(before);
  const target = toolCatalogTarget(after);
  // A target that is gone also differs, so a row cannot drop its target either.
  if (formerTarget && !isSameTarget(formerTarget, target)) {
    throw new Error(`Tool catalog identity cannot change: ${toolId}`);
  }
  if (!target) {
    // An ordinary id may do without a target, but not once the row claims to be resolved or names
    // an identity kind.
    const needsTarget =
      after.catalogState === 'resolved' || isPresent(after.catalogIdentity) || isDerived(toolId);
    if (needsTarget) throw new Error(missingTargetMessage(toolId));
    return;
  }
  // A legacy id is exempt because it fixes its own target, which `assertIdStandsFor` compares
  // below.
  if (before && !formerTarget && !resolveLegacyToolId(toolId) && !isAdoption()) {
    throw new Error(`Unresolved tool identity cannot be claimed: ${toolId}`);
  }
  assertIdStandsFor(toolId, target, after);
}

/**
 * All three fields or none: a row with only a `toolName` throws, and one with none of them has no
 * target. Null counts as absent.
 */
export function toolCatalogTarget(row: CatalogRow): ToolCatalogTarget | undefined {
  const { contractId, contractVersion: version, toolName } = row;
  if (isPresent(contractId) && isPresent(version) && isPresent(toolName)) {
    const target = { contractId, version, toolName };
    validateToolCatalogTarget(target);
    return target;
  }
  if (![contractId, version, toolName].some(isPresent)) return undefined;
  throw new Error('Incomplete tool catalog target');
}

/** The row's target; 'unreadable' where `toolCatalogTarget` fails. */
export function readTarget(row: CatalogRow): ToolCatalogTarget | 'unreadable' | undefined {
  return resultOr('unreadable', () => toolCatalogTarget(row));
}

/** Keeps a row's identity when its writer knows nothing of the catalog, and would wipe it with the whole row. */
export function retainToolCatalogFields<After extends CatalogRow>(
  before: CatalogRow | undefined,
  after: After,
): After {
  // One present identity field is enough to leave the row as it is. Fields that hold null do not
  // count, and are filled from the stored row.
  if (!before || toolCatalogIdentityFields.some((name) => isPresent(after[name]))) return after;
  const identity = toolCatalogIdentityFields.filter((name) => isPresent(before[name]));
  return { ...after, ...Object.fromEntries(identity.map((name) => [name, before[name]])) };
}

export function resolvedCatalogIdentity(
  toolId: string,
  { contractId, version, toolName }: ToolCatalogTarget,
): CatalogIdentity {
  return {
    contractId,
    contractVersion: version,
    toolName,
    catalogIdentity: resolveLegacyToolId(toolId) ? 'legacy-alias' : 'deterministic',
    catalogState: 'resolved',
    catalogReason: undefined, // named here, so that a patch empties its column
  };
}

/**
 * Only fields that `identity` names are compared. `{ catalogState: 'unresolved' }` thus ignores
 * the reason, while a `catalogReason` named as undefined demands an empty one.
 */
export function hasIdentity(row: CatalogRow, identity: CatalogIdentity): boolean {
  return toolCatalogIdentityFields.every(
    (name) => !(name in identity) || isSameValue(row[name], identity[name]),
  );
}

/** A row that sits under a derived id, with the right name but no catalog fields, may be adopted. */
export function canClaimUnmappedRow(before: CatalogRow | undefined, after: CatalogRow): boolean {
  // The former state is not looked at, so this also lets a lasting quarantine go. That is why
  // `validateToolCatalogWrite` asks for `mayRepair` first.
  return (
    before !== undefined &&
    after.catalogState === 'resolved' &&
    readTarget(before) === undefined &&
    isRowOfDerivedId(before, after)
  );
}

/** A row that was quarantined for a missing target may return once its target is known. */
export function canRepairMissingTarget(before: CatalogRow | undefined, after: CatalogRow): boolean {
  if (!before || after.code || before.catalogState === 'resolved') return false;
  if (isLastingQuarantine(before)) return false;
  // The row after may also still be quarantined for the missing target, as long as it now carries
  // one.
  if (after.catalogState !== 'resolved' && !isMissingTargetQuarantine(after)) return false;
  const formerTarget = readTarget(before);
  if (formerTarget === 'unreadable' || !isRowOfDerivedId(before, after)) return false;
  // A row that had a target already may only come back with the same one.
  return !formerTarget || isSameTarget(formerTarget, toolCatalogTarget(after));
}

/**
 * An empty string counts as present, so a row whose `code` is '' can be complete.
 */
export function isCompleteToolRow(row: CatalogRow): row is Tool {
  const { name, usageDescription, inputSchema, outputSchema, code } = row;
  return [name, usageDescription, inputSchema, outputSchema, code].every(isPresent);
}

export function isQuarantined(row: CatalogRow | undefined): boolean {
  return row?.catalogState === 'quarantined';
}

/**
 * The stored reason is compared word for word. Rewording `missingTargetMessage` would turn rows
 * quarantined under the old text into lasting quarantines.
 */
export function isMissingTargetQuarantine(row: CatalogRow): boolean {
  return isQuarantined(row) && row.catalogReason === `Error: ${missingTargetMessage(row.toolId)}`;
}

export function quarantined(toolId: string): Error {
  return new Error(`Quarantined tool identity: ${toolId}`);
}

export function missingOrQuarantined(toolId: string): Error {
  return new Error(`Missing or quarantined tool identity: ${toolId}`);
}

/**
 * The id alone can settle this, even with no row at hand. Otherwise a resolved or quarantined
 * state does, or a single binding field, even if the target is incomplete.
 */
function isPermanent(toolId: string, row: CatalogRow = {}): boolean {
  return (
    resolveLegacyToolId(toolId) !== undefined ||
    (isCatalogToolId(toolId) && isDerived(toolId)) ||
    row.catalogState === 'resolved' ||
    isQuarantined(row) ||
    BINDING_FIELDS.some((name) => isPresent(row[name]))
  );
}

function isLastingQuarantine(row: CatalogRow = {}): boolean {
  return isQuarantined(row) && !isMissingTargetQuarantine(row);
}

/**
 * A new row passes only if it has no binding fields. A row already in quarantine must also keep
 * its reason, or the remaining checks apply.
 */
function isOnlyQuarantining(before: CatalogRow | undefined, after: CatalogRow): boolean {
  return (
    BINDING_FIELDS.every((name) => isSameValue(before?.[name], after[name])) &&
    (!isQuarantined(before) || isSameValue(before?.catalogReason, after.catalogReason))
  );
}

function assertIdStandsFor(toolId: string, target: ToolCatalogTarget, row: CatalogRow): void {
  if (!toolCatalogIds(target).includes(toolId)) {
    throw new Error(`Unknown tool catalog mapping: ${toolId}`);
  }
  const legacyTarget = resolveLegacyToolId(toolId);
  if (legacyTarget && !isSameTarget(legacyTarget, target)) {
    throw new Error(`Conflicting legacy tool mapping: ${toolId}`);
  }
  const kind = legacyTarget ? 'legacy-alias' : 'deterministic';
  // A row that names no kind passes, since the id already implies which one it is.
  if ((row.catalogIdentity ?? kind) !== kind) {
    throw new Error(`Incorrect catalog identity kind: ${toolId}`);
  }
}

/** Whether `before` holds no code and is named after the tool that derives the id of `after`. */
function isRowOfDerivedId(before: CatalogRow, after: CatalogRow): boolean {
  // Missing code is not the same as empty code here: undefined and null both fail.
  if (before.code !== '' || after.catalogIdentity !== 'deterministic') return false;
  if ((before.catalogIdentity ?? 'deterministic') !== 'deterministic') return false;
  const target = readTarget(after);
  // The type check rules out both a missing target and an 'unreadable' one.
  if (typeof target !== 'object' || before.name !== target.toolName) return false;
  const [toolId = '', ...others] = toolCatalogIds(target);
  // A target that has further ids is not adoptable, even if the first of them matches.
  return others.length === 0 && toolId === after.toolId && isDerived(toolId);
}

function missingTargetMessage(toolId: string | undefined): string {
  return `Missing tool catalog target: ${toolId}`;
}

function isDerived(toolId: string): boolean {
  return toolId.startsWith(DERIVED_TOOL_ID_PREFIX);
}

/**
 * An absent second target never matches.
 */
function isSameTarget(first: ToolCatalogTarget, second: ToolCatalogTarget | undefined): boolean {
  return (
    first.contractId === second?.contractId &&
    first.version === second.version &&
    first.toolName === second.toolName
  );
}

/** A row from another device may hold null where ours hold nothing. */
function isPresent<Value>(value: Value): value is NonNullable<Value> {
  return value !== undefined && value !== null;
}

/**
 * Null and undefined are equal here, but an empty string or 0 differs from both.
 */
function isSameValue(first: unknown, second: unknown): boolean {
  return (first ?? undefined) === (second ?? undefined);
}
