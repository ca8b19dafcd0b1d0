/*
 * Turns one request from a package's worker into a host action, chosen by the member name. Except
 * for consumed contracts, whose arguments go on unparsed, the arguments pass a zod schema first
 * and are then held against the manifest or the variable limit. Table and variable requests go to
 * a gateway, or begin and end watches in the origin's deliveries. Events and observables go out
 * through the feeds of the build's slot, with the acting person noted on the services meanwhile. A
 * refused request throws.
 */
import { z } from 'zod';
import { checkRecord } from '../../sdk/contracts/provider/tool-arguments';
import type { Caller } from '../../sdk/contracts/types';
import { PERSISTENT_VAR_SCOPES } from '../../sdk/data/settings/names';
import { findContractEntry, findPackageTable } from '../../sdk/package-runtime/artifact/lookups';
import type { IsolatedProvidedContract } from '../../sdk/package-runtime/artifact/types';
import {
  ISOLATED_CONNECT_HOST_MEMBER,
  ISOLATED_CONSUME_HOST_MEMBER,
  ISOLATED_EVENT_HOST_MEMBER,
  ISOLATED_OBSERVABLE_HOST_MEMBER,
  ISOLATED_PERSISTENT_VAR_HOST_MEMBER,
  ISOLATED_TABLE_HOST_MEMBER,
} from '../../sdk/package-runtime/artifact/vocabulary';
import { isIsolatedTableOperation } from '../../sdk/package-runtime/gateways/types';
import { deepEqual } from '../../sdk/util/deep-equal';
import { tableWatchHandlerName, variableWatchHandlerName } from '../../worker/handler-names';
import type { PackageBuild } from '../build';
import type { FeedAddress } from '../inbound/feeds';
import type { InvocationOrigin } from '../process/worker-process';
import { NOBODY, ownCaller, tableGatewayOf, variableGatewayOf } from '../services';
import { assertMaySign } from '../signed-writes';
import { consume } from './consume';
import type { Deliveries } from './deliveries';
import { assertQueryFits } from './query-size';
import { WaitingChanges } from './waiting-changes';

/** The package and the person behind a host call, as the host knows them: nothing here comes from the worker. */
export interface HostCallOrigin extends InvocationOrigin {
  readonly build: PackageBuild;
  readonly deliveries: Deliveries;
}

/** The host keeps a watch under its name, so a name must not be as long as a package likes. */
const name = z.string().max(1000);
/**
 * Both emission and publication extend this, so notProvided can name the contract for either of
 * them.
 */
const contractVersion = z.object({ contractId: name, version: z.number() });

/**
 * The operation is any short string here. accessTable sorts it into gateway operations, watch and
 * unwatch, and refuses the rest.
 */
const tableCall = z.object({
  tableName: name,
  operation: name,
  args: z.array(z.unknown()).optional(),
  recordId: z.unknown(),
  record: z.unknown(),
});
const variableCall = z.object({
  scope: z.enum(PERSISTENT_VAR_SCOPES),
  name,
  operation: z.enum(['get', 'set', 'watch', 'unwatch']),
  value: z.unknown(),
});
const emission = contractVersion.extend({ eventName: name, payload: z.unknown() });
const publication = contractVersion.extend({ name, value: z.unknown() });
const connection = z.object({ deviceId: name });

/** Everything that a package can ask of the host. */
export function answerHostCall(member: string, args: unknown, origin: HostCallOrigin): unknown {
  // Reads the member and arguments of the enclosing call. Only the path of the first issue gets
  // into the error, such as "tableName"; arguments that are no object at all have an empty path,
  // hence the fallback word.
  function parse<Call>(schema: z.ZodType<Call>): Call {
    const parsed = schema.safeParse(args);
    if (parsed.success) return parsed.data;
    const [issue] = parsed.error.issues;
    throw new Error(`Malformed ${member} call: invalid ${issue?.path.join('.') || 'arguments'}`);
  }
  switch (member) {
    case ISOLATED_CONSUME_HOST_MEMBER:
      return consume(args, origin);
    case ISOLATED_TABLE_HOST_MEMBER:
      return accessTable(parse(tableCall), origin);
    case ISOLATED_PERSISTENT_VAR_HOST_MEMBER:
      return accessVariable(parse(variableCall), origin);
    case ISOLATED_EVENT_HOST_MEMBER:
      return emitEvent(parse(emission), origin);
    case ISOLATED_OBSERVABLE_HOST_MEMBER:
      return publishObservable(parse(publication), origin);
    case ISOLATED_CONNECT_HOST_MEMBER:
      return origin.build.services.options.connectToDevice(parse(connection).deviceId);
    default:
      throw new Error(`Host contract member not granted: ${member}`);
  }
}

function accessTable(call: z.infer<typeof tableCall>, origin: HostCallOrigin) {
  const { build, deliveries } = origin;
  const { tableName, operation } = call;
  const { packageId, tables } = build.manifest;
  const declared = findPackageTable(tables, tableName);
  // Must come before any use of the gateway, since the table name is the worker's own choice.
  if (!declared) {
    throw new Error(`Undeclared isolated table ${tableName}`);
  }
  const gateway = tableGatewayOf(build.services);
  const table = { packageId, tableName };
  if (isIsolatedTableOperation(operation)) {
    // A list in args wins, then record, then recordId. A call with only recordId 'a1' becomes
    // ['a1'], and one with none of the three becomes an empty list.
    const onlyArgument = call.record ?? call.recordId;
    const args = call.args ?? (onlyArgument === undefined ? [] : [onlyArgument]);
    assertQueryFits(operation, args, build.services.limits);
    assertMaySign(build, call, callerOf(origin).callerUserId);
    return gateway.call(table, operation, args);
  }
  // Watch and unwatch derive the same name from the table, which is how the second finds what the
  // first began.
  const handlerName = tableWatchHandlerName(tableName);
  if (operation === 'unwatch') return deliveries.end(handlerName);
  if (operation !== 'watch') throw new Error(`Unsupported package table operation '${operation}'`);
  // Changes gathered since the installation are preferred to a new subscription, which would miss
  // them. A change may come without its row when many are waiting, so read can fetch that row by
  // its id.
  return deliveries.beginInOrder(handlerName, {
    follow: () =>
      build.takeEarlyChanges(tableName) ?? new WaitingChanges(gateway, packageId, declared),
    read: (recordId) => gateway.get(table, recordId),
  });
}

function accessVariable(call: z.infer<typeof variableCall>, { build, deliveries }: HostCallOrigin) {
  const { scope, name, operation, value } = call;
  const gateway = variableGatewayOf(build.services);
  // Runs ahead of every operation, so even a get or an unwatch uses up a place. The scope is part
  // of the key: one name in two scopes counts twice.
  countVariable(build, `${scope}:${name}`);
  const variable = { packageId: build.manifest.packageId, scope, name };
  if (operation === 'get') return gateway.get(variable);
  if (operation === 'set') return gateway.set(variable, value);
  const handlerName = variableWatchHandlerName(scope, name);
  if (operation === 'unwatch') return deliveries.end(handlerName);
  // The value is not delivered: the package reads it anew, and is refused what has turned secret.
  return deliveries.begin(handlerName, (deliver) =>
    gateway.subscribe(variable, () => void deliver(null)),
  );
}

/**
 * A known key passes even at the limit. With a limit of 2 and two keys held, a third is refused
 * while the first two go on working. The set belongs to the slot, so a replacing build in that
 * slot goes on with the same count.
 */
function countVariable({ slot: { variableKeys }, services }: PackageBuild, key: string): void {
  const { maxVariables } = services.limits;
  if (variableKeys.size >= maxVariables && !variableKeys.has(key)) {
    throw new Error(`A package may use at most ${maxVariables} variables`);
  }
  variableKeys.add(key);
}

function emitEvent(call: z.infer<typeof emission>, origin: HostCallOrigin): void {
  const { contractId, version, eventName: name, payload } = call;
  const contract = findContractEntry(origin.build.manifest.provides, contractId, version);
  const event = contract?.events.find((each) => each.name === name);
  if (!contract || !event) throw notProvided('event', name, call);
  // An event that declares no fields takes its payload unchecked. The empty object stands in for a
  // missing payload during the check only; subscribers are sent the original.
  if (event.payloadFields.length > 0) {
    checkRecord(event.payloadFields, payload ?? {}, `Invalid payload for event '${name}'`);
  }
  publish(contract, { member: 'event', name }, payload, origin);
}

function publishObservable(call: z.infer<typeof publication>, origin: HostCallOrigin): void {
  const { build } = origin;
  const { contractId, version, name, value } = call;
  const contract = findContractEntry(build.manifest.provides, contractId, version);
  const observable = contract?.observables.find((each) => each.name === name);
  if (!contract || !observable) throw notProvided('observable', name, call);
  if (observable.persistentVar) {
    throw new Error(`Observable '${name}' is stored in a variable: set that instead`);
  }
  // An unchanged value stops here and reaches no feed. That includes a first value of undefined,
  // which equals the missing entry in the map.
  if (deepEqual(build.publishedValues.get(observable), value)) return;
  build.publishedValues.set(observable, value);
  // A replaced build that is finishing its calls must not overwrite its successor's value.
  if (build.slot.build !== build) return;
  publish(contract, { member: 'observable', name }, value, origin);
}

function publish(
  contract: IsolatedProvidedContract,
  member: Pick<FeedAddress, 'member' | 'name'>,
  value: unknown,
  origin: HostCallOrigin,
): void {
  const { services, slot } = origin.build;
  // Set only while the feeds publish synchronously. Code that needs the publisher has to read it
  // before that call returns, and the finally block keeps it from sticking to later work when
  // publishing throws.
  services.publisher = callerOf(origin);
  try {
    slot.feeds.publish(origin.build, contract, member, value);
  } finally {
    services.publisher = undefined;
  }
}

/** The person for whom the package acts. The user, for a call that names no invocation, as the library's events do. */
function callerOf({ build, caller, isAfterGuestCall }: HostCallOrigin): Caller {
  // Comes first, so that a caller named by the origin does not count in this case.
  if (isAfterGuestCall) return NOBODY;
  return caller ?? ownCaller(build.services);
}

/**
 * Returns the error instead of throwing it, so that the throw stands at the call site and
 * TypeScript knows the contract and its member exist afterwards.
 */
function notProvided(kind: string, name: string, call: z.infer<typeof contractVersion>): Error {
  return new Error(
    `The package does not provide ${kind} '${name}' on ${call.contractId} v${call.version}`,
  );
}
