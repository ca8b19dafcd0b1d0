import { AccessLevel, getAccessLevelLabel, resolveAccessLevel } from '../../system/levels';

export interface ToolAccessRequest {
  userAccessLevel?: number;
  toolAccessLevel?: number;
  /** The ceiling of a delegated run. */
  delegateAccessLevel?: number;
}

export type ToolAccessDecision =
  { kind: 'allow' } | { kind: 'deny' | 'approval_required'; reason: string };

/** What the user may not do is denied; what only the delegate may not do needs the user's approval. */
export function decideToolAccess(request: ToolAccessRequest): ToolAccessDecision {
  const userLevel = resolveAccessLevel(request.userAccessLevel);
  const toolLevel = resolveAccessLevel(request.toolAccessLevel);
  if (toolLevel > userLevel) {
    const reason = `Tool requires ${describeAccessLevel(toolLevel)}, but the current user has ${describeAccessLevel(userLevel)}.`;
    return { kind: 'deny', reason };
  }
  // An absent ceiling resolves to the highest level, which holds nothing back.
  const ceiling = resolveAccessLevel(request.delegateAccessLevel);
  if (toolLevel > ceiling) {
    const reason = `Tool requires ${describeAccessLevel(toolLevel)}, above the delegated ceiling ${describeAccessLevel(ceiling)}.`;
    return { kind: 'approval_required', reason };
  }
  return { kind: 'allow' };
}

/** A tool that names no level needs the highest, unless it only passes its caller's authority on. */
export function recordAccessLevel(tool?: {
  accessLevel?: number;
  authorityPropagation?: string;
}): AccessLevel {
  if (tool?.accessLevel !== undefined) return resolveAccessLevel(tool.accessLevel);
  return tool?.authorityPropagation === 'preserve' ? AccessLevel.None : AccessLevel.Self;
}

/** Writes a level such as "Reader+ (30)". */
export function describeAccessLevel(level: AccessLevel): string {
  return `${getAccessLevelLabel(level)} (${level})`;
}
