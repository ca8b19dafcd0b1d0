import { isObject } from '../util/serial-json';
import type { ContractCall, ContractMemberKind, ContractNotification } from './types';

/** The call in a transport's message. Checked by hand: the schema library takes as long as all routing after it. */
export function parseContractCall(message: unknown): ContractCall {
  if (!isObject(message)) throw malformed('message');
  const { version, providerPackageId } = message;
  const args = message.args ?? [];
  if (typeof version !== 'number' || !Number.isInteger(version) || version < 1) {
    throw malformed('version');
  }
  if (!Array.isArray(args)) throw malformed('args');
  return {
    contractId: text(message.contractId, 'contractId'),
    version,
    // The provider refuses an unknown kind by its name.
    member: text(message.member, 'member') as ContractMemberKind,
    name: text(message.name, 'name'),
    operation: text(message.operation, 'operation'),
    args,
    dataContextId: optionalText(message.dataContextId, 'dataContextId'),
    providerPackageId: (typeof providerPackageId === 'string' && providerPackageId) || undefined,
    targetDeviceId: optionalText(message.targetDeviceId, 'targetDeviceId'),
    subscriptionId: optionalText(message.subscriptionId, 'subscriptionId'),
    event: optionalText(message.event, 'event'),
  };
}

function text(value: unknown, memberName: string): string {
  if (typeof value !== 'string') throw malformed(memberName);
  return value;
}

/** Reads a text that may be absent, null or empty: some wires write an absent member as null. */
function optionalText(value: unknown, memberName: string): string | undefined {
  return text(value ?? '', memberName) || undefined;
}

function malformed(memberName: string): Error {
  return new Error(`Malformed contract call: invalid ${memberName}`);
}

export function isContractNotification(
  message: unknown,
): message is Pick<ContractNotification, 'subscriptionId' | 'value'> {
  return (
    typeof message === 'object' &&
    message !== null &&
    'subscriptionId' in message &&
    typeof message.subscriptionId === 'string'
  );
}

export function isToolRun({ member, operation }: ContractCall): boolean {
  return member === 'tool' && operation === 'run';
}

/** How refusals name a call: `tool 'search'.run`. */
export function describeCall({ member, name, operation }: ContractCall): string {
  return `${member} '${name}'.${operation}`;
}

export function callDenied(call: ContractCall, reason?: string): Error {
  const denial = `Permission denied: ${describeCall(call)} on contract ${call.contractId}`;
  return new Error(reason ? `${denial} (${reason})` : denial);
}

export function requireSubscriptionId(call: ContractCall): string {
  if (!call.subscriptionId) throw new Error(`${describeCall(call)} requires a subscriptionId`);
  return call.subscriptionId;
}

export function duplicateSubscription(subscriptionId: string): Error {
  return new Error(`Duplicate contract subscriptionId '${subscriptionId}'`);
}
