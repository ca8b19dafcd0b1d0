import type { Tool } from '../../data/tools/tools';
import type { ToolCatalogTarget } from '../../system/tool-catalog-ids';
import type { ContractVersion } from '../types';

type CopiedFields =
  | 'toolId'
  | 'name'
  | 'usageDescription'
  | 'inputSchema'
  | 'outputSchema'
  | 'catalogState'
  | 'catalogIdentity';

/** A row of `Tools`, with who would answer a run of it on this device. */
export interface ToolCatalogEntry extends Pick<Tool, CopiedFields> {
  /** Every catalog id of the tool; none when the row's identity is invalid. */
  aliases: string[];
  target?: ToolCatalogTarget;
  provider?: ToolProvider;
  availability: ToolAvailability;
  /** Given only when a known caller asked for one tool. */
  access?: { accessLevel: number; callerAccessLevel: number; allowed: boolean };
}

export interface ToolProvider {
  activePackageId?: string;
  registeredPackageIds: string[];
  /** Differs from the target when the active provider serves it through `alsoImplements`. */
  implementation?: ContractVersion;
}

export type ToolAvailability =
  | { dispatch: 'contract' }
  | { dispatch: 'unavailable'; reason: ToolUnavailableReason; message: string };

export type ToolUnavailableReason =
  | 'legacy-package-upgrade-required'
  | 'legacy-execution-removed'
  | 'invalid-identity'
  | 'quarantined'
  | 'member-removed'
  | 'no-implementation'
  | 'no-provider';

export interface InvokeToolInput {
  toolId: string;
  args?: Record<string, unknown>;
  /** The preferred provider. */
  providerPackageId?: string;
  /** Use the active provider when the preferred one is not registered. */
  fallbackToDefaultProvider?: boolean;
}
