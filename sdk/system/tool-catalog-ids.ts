import { bytesToHex } from '@noble/hashes/utils.js';
import { hasLoneSurrogate } from '../crypto/utf8';
import { BoundedMap } from '../util/bounded-map';
import { hasIdForm } from '../util/ids';
import { sha512 } from '../util/sha2';
import {
  legacyCatalogContractId,
  legacyCatalogToolId,
  type ToolCatalogMigration,
  toolCatalogMigrations,
} from './tool-catalog-migrations';

/** What a catalog id stands for, for ever. */
export interface ToolCatalogTarget {
  contractId: string;
  version: number;
  toolName: string;
}

type MigrationTable = readonly ToolCatalogMigration[];

interface MigrationIndex {
  rowsByToolId: Map<string, ToolCatalogMigration[]>;
  toolIdsByTargetKey: Map<string, Set<string>>;
}

/** No older id begins so. */
export const DERIVED_TOOL_ID_PREFIX = '000tool0';
const DERIVED_DIGITS = 17;
const DERIVED_MODULUS = 36n ** BigInt(DERIVED_DIGITS);

// Every tool call asks for the ids of its target.
const derivedIdsByTargetKey = new BoundedMap<string, string>(5000);
let builtInIndex: MigrationIndex | undefined;

/** The ids that the target had before the catalog existed; without any, its derived id. */
export function toolCatalogIds(
  target: ToolCatalogTarget,
  table: MigrationTable = toolCatalogMigrations,
): string[] {
  validateToolCatalogTarget(target);
  const index = indexOf(table);
  const key = toolCatalogTargetKey(target);
  const legacyIds = [...(index.toolIdsByTargetKey.get(key) ?? [])];
  for (const toolId of legacyIds) soleTargetOf(toolId, index);
  return legacyIds.length > 0 ? legacyIds : [derivedIdOf(key)];
}

export function resolveLegacyToolId(
  toolId: string,
  table: MigrationTable = toolCatalogMigrations,
): ToolCatalogTarget | undefined {
  return soleTargetOf(toolId, indexOf(table));
}

export function deriveToolCatalogId(target: ToolCatalogTarget): string {
  validateToolCatalogTarget(target);
  return derivedIdOf(toolCatalogTargetKey(target));
}

/** Two targets are the same exactly when their keys are equal. */
export function toolCatalogTargetKey({ contractId, version, toolName }: ToolCatalogTarget): string {
  return JSON.stringify(['orvel.tools-catalog.v1', contractId, version, toolName]);
}

export function encodeToolCatalogTarget(target: ToolCatalogTarget): Uint8Array {
  validateToolCatalogTarget(target);
  return new TextEncoder().encode(toolCatalogTargetKey(target));
}

export function validateToolCatalogTarget({
  contractId,
  version,
  toolName,
}: ToolCatalogTarget): void {
  if (!isCatalogContractId(contractId)) throw new Error('Invalid catalog contractId');
  if (!Number.isSafeInteger(version) || version < 1) throw new Error('Invalid catalog version');
  if (typeof toolName !== 'string' || !toolName) throw new Error('Invalid catalog toolName');
  if (hasLoneSurrogate(toolName)) throw new Error('Malformed Unicode toolName');
}

/** Records the id's target key in `seen`, which the caller keeps from one call to the next. */
export function validateToolCatalogCollision(
  seen: Map<string, string>,
  toolId: string,
  target: ToolCatalogTarget,
): void {
  if (!isCatalogToolId(toolId)) throw new Error('Invalid catalog toolId');
  validateToolCatalogTarget(target);
  const key = toolCatalogTargetKey(target);
  if ((seen.get(toolId) ?? key) !== key)
    throw new Error(`Tool catalog identity collision: ${toolId}`);
  seen.set(toolId, key);
}

/** Whether the value has the form of a contract id. Under a clock that runs behind, valid ones lie in the future. */
export function isCatalogContractId(value: unknown): boolean {
  return typeof value === 'string' && (value === legacyCatalogContractId || hasIdForm(value));
}

export function isCatalogToolId(value: unknown): boolean {
  return typeof value === 'string' && (value === legacyCatalogToolId || hasIdForm(value));
}

function derivedIdOf(targetKey: string): string {
  return derivedIdsByTargetKey.getOrMake(targetKey, () => {
    const remainder = BigInt(`0x${bytesToHex(sha512(targetKey))}`) % DERIVED_MODULUS;
    return DERIVED_TOOL_ID_PREFIX + remainder.toString(36).padStart(DERIVED_DIGITS, '0');
  });
}

function soleTargetOf(toolId: string, index: MigrationIndex): ToolCatalogTarget | undefined {
  const [first, ...others] = index.rowsByToolId.get(toolId) ?? [];
  if (!first) return undefined;
  if (others.some((row) => toolCatalogTargetKey(row) !== toolCatalogTargetKey(first))) {
    throw new Error(`Ambiguous legacy tool mapping: ${toolId}`);
  }
  return { contractId: first.contractId, version: first.version, toolName: first.toolName };
}

/** Builds the index, and keeps only that of the built-in table, which never changes. */
function indexOf(table: MigrationTable): MigrationIndex {
  if (table !== toolCatalogMigrations) return buildIndex(table);
  builtInIndex ??= buildIndex(table);
  return builtInIndex;
}

function buildIndex(table: MigrationTable): MigrationIndex {
  const rowsByToolId = new Map<string, ToolCatalogMigration[]>();
  const toolIdsByTargetKey = new Map<string, Set<string>>();
  for (const row of table) {
    const key = toolCatalogTargetKey(row);
    rowsByToolId.set(row.toolId, [...(rowsByToolId.get(row.toolId) ?? []), row]);
    toolIdsByTargetKey.set(key, (toolIdsByTargetKey.get(key) ?? new Set<string>()).add(row.toolId));
  }
  return { rowsByToolId, toolIdsByTargetKey };
}
