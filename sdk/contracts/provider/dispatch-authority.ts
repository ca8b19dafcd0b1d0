import type { DataContext } from '../../context/data-context';
import { getUserAccessLevel, getUserRole } from '../../data/authority/authority';
import { decideToolAccess, recordAccessLevel } from '../../data/tools/tool-access';
import { AccessLevel, accessLevelFromGroupRole } from '../../system/levels';
import type {
  ActionPrincipal,
  AuthorityPropagation,
  ContractCall,
  ContractCallContext,
  ContractToolEntry,
} from '../types';

/** Decides whether a tool may run for this caller, and under which authority. */
export async function admitToolRun(
  { tool }: ContractToolEntry,
  call: ContractCall,
  context: ContractCallContext,
): Promise<ActionPrincipal> {
  const { authority, dataContext } = context;
  const propagation = tool.authorityPropagation ?? 'cap';
  const toolLevel = dispatchAdmissionLevel(tool.accessLevel, propagation);
  const isStrict = propagation === 'preserve' || authority?.strictActionScope === true;

  if (isStrict && call.dataContextId && call.dataContextId !== dataContext?.dataContextId) {
    throw new Error('Cross-context action dispatch is denied');
  }
  if (isStrict && call.targetDeviceId) throw strictCallToAnotherDevice();

  const actor = context.callerUserId || context.localUserId;
  if (!isStrict && toolLevel === AccessLevel.None) {
    return {
      ...authority,
      userId: actor,
      userAccessLevel: authority?.userAccessLevel ?? AccessLevel.None,
      strictActionScope: false,
      callingToolAccessLevel: AccessLevel.None,
      authorityPropagation: 'cap',
    };
  }
  if (!actor || (isStrict && !dataContext)) {
    throw new Error(
      `Permission denied: missing caller identity or trusted context for tool '${tool.name}'`,
    );
  }

  const userAccessLevel = await accessLevelOf(actor, call, context);
  const principal = { ...authority, userId: actor, userAccessLevel };
  return authorizeToolDispatch(principal, toolLevel, propagation, isStrict);
}

export function dispatchAdmissionLevel(
  accessLevel?: number,
  authorityPropagation: AuthorityPropagation = 'cap',
): number {
  return recordAccessLevel({ accessLevel, authorityPropagation });
}

/** The principal that the tool runs under. In a strict run, it has no more rights than whoever began the chain of calls. */
export function authorizeToolDispatch(
  principal: ActionPrincipal,
  toolAccessLevel: number,
  authorityPropagation: AuthorityPropagation,
  isStrict: boolean,
): ActionPrincipal {
  const narrowed = isStrict ? narrowActionPrincipal(principal, true) : principal;
  const decision = decideToolAccess({
    userAccessLevel: narrowed.userAccessLevel,
    toolAccessLevel,
    delegateAccessLevel: isStrict ? narrowed.delegateAccessLevel : undefined,
  });
  if (decision.kind !== 'allow') {
    const cause = decision.kind === 'approval_required' ? 'strict delegation. ' : '';
    throw new Error(`Permission denied: ${cause}${decision.reason}`);
  }
  return {
    userId: narrowed.userId,
    userAccessLevel: narrowed.userAccessLevel,
    delegateAccessLevel: narrowed.delegateAccessLevel,
    strictActionScope: isStrict,
    callingToolAccessLevel: toolAccessLevel,
    authorityPropagation,
  };
}

/** Lowers the ceiling for the next run of a chain. It never rises. */
export function narrowActionPrincipal(
  principal: ActionPrincipal,
  isStrict: boolean,
  ceiling: number = AccessLevel.Self,
): ActionPrincipal {
  const { userAccessLevel, delegateAccessLevel, callingToolAccessLevel } = principal;
  const isCappedByCaller = isStrict && principal.authorityPropagation !== 'preserve';
  return {
    ...principal,
    strictActionScope: isStrict,
    delegateAccessLevel: Math.min(
      userAccessLevel,
      delegateAccessLevel ?? userAccessLevel,
      ceiling,
      (isCappedByCaller ? callingToolAccessLevel : undefined) ?? ceiling,
    ),
  };
}

/** Refuses a strict call to another device, where no ceiling would hold the tool back. */
export function strictCallToAnotherDevice(): Error {
  return new Error(
    'Strict delegated calls cannot target another device until authority transport is supported',
  );
}

/** Whether a call is for this device's user. For others, nothing is signed with the user's key or sent as theirs. */
export function isForLocalUser({
  callerUserId,
  localUserId,
}: Pick<ContractCallContext, 'callerUserId' | 'localUserId'>): boolean {
  return !callerUserId || callerUserId === localUserId;
}

/**
 * The caller's level in a store. The user themselves may read what is on this device, also of a group that they are out
 * of. Others need a role for that, and so do packages, which could pass it on.
 */
export async function callerLevelIn(
  dataContext: DataContext,
  actor: string,
  { localUserId, callerPublicKey, callerDeviceId, callerPackageId }: ContractCallContext,
): Promise<number> {
  const level = await getUserAccessLevel(dataContext, actor, callerPublicKey);
  const isUserHere = actor === localUserId && !callerDeviceId && !callerPackageId;
  return isUserHere ? Math.max(level, AccessLevel.Reader) : level;
}

async function accessLevelOf(
  actor: string,
  call: ContractCall,
  context: ContractCallContext,
): Promise<number> {
  const { dataContext, localUserId, callerPublicKey } = context;
  if (dataContext) return callerLevelIn(dataContext, actor, context);
  const dataContextId = call.dataContextId || localUserId || actor;
  return accessLevelFromGroupRole(
    await getUserRole(dataContextId, actor, undefined, callerPublicKey),
  );
}
