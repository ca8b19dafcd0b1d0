import { callDenied } from '../call';
import type {
  ContractCall,
  ContractCallContext,
  ContractDefinition,
  ContractMemberKind,
  ContractPermissionCheck,
  ContractResolution,
} from '../types';
import { checkToolArguments } from './tool-arguments';

/** The resolution's member of a name that a caller chose, so "constructor" must not find one. */
export function providedMember<Member>(
  contractId: string,
  kind: ContractMemberKind,
  members: Readonly<Record<string, Member>> | undefined,
  name: string,
): Member {
  const member = members && Object.hasOwn(members, name) ? members[name] : undefined;
  if (!member) throw new Error(`Contract ${contractId} does not provide ${kind} '${name}'`);
  return member;
}

export function assertSameContract(resolution: ContractResolution, call: ContractCall): void {
  if (call.contractId === resolution.contractId && call.version === resolution.version) return;
  throw new Error(
    `Contract mismatch: resolution provides ${resolution.contractId} v${resolution.version} but call targets ${call.contractId} v${call.version}`,
  );
}

/** Fails unless both the given check and the resolution's own permit the call. */
export async function assertPermitted(
  resolution: ContractResolution,
  firstCheck: ContractPermissionCheck | undefined,
  call: ContractCall,
  context: ContractCallContext,
): Promise<void> {
  for (const check of [firstCheck, resolution.permissionCheck]) {
    if (check && !(await check(call, context))) throw callDenied(call);
  }
}

export async function sameUserContractPermissionCheck(
  _call: ContractCall,
  { localUserId, callerUserId }: ContractCallContext,
): Promise<boolean> {
  return !!localUserId && localUserId === callerUserId;
}

/** Runs a tool if its argument fits the fields that the contract declares, or else the tool itself. */
export function invokeDeclaredTool(
  resolution: ContractResolution,
  definition: ContractDefinition | undefined,
  toolName: string,
  args: unknown[],
): unknown {
  const { contractId } = definition ?? resolution;
  const entry = providedMember(contractId, 'tool', resolution.tools, toolName);
  const declared = definition?.tools.find(({ name }) => name === toolName);
  if (definition && !declared) {
    throw new Error(`Contract ${contractId} does not declare tool '${toolName}'`);
  }
  const fields = declared?.inputFields ?? entry.tool.inputSchema?.fields;
  if (fields?.length) checkToolArguments(fields, args[0], toolName);
  return entry.toolFn(...args);
}
