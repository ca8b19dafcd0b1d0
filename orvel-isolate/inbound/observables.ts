/*
 * Answers `get` and `set` for an observable, which is kept in one of two places. One with a
 * `persistentVar` is read and written through the variable gateway, without running the package.
 * For any other, a write invokes the package's writer handler and a read takes what the build has
 * published.
 */
import { checkRecord } from '../../sdk/contracts/provider/tool-arguments';
import type { ContractCall, ContractCallContext } from '../../sdk/contracts/types';
import type {
  IsolatedObservableDeclaration,
  IsolatedProvidedContract,
} from '../../sdk/package-runtime/artifact/types';
import { fitsValueType } from '../../sdk/package-runtime/artifact/validate-members';
import { observableWriterHandlerName } from '../../sdk/package-runtime/artifact/vocabulary';
import type { PackageBuild } from '../build';
import { variableGatewayOf } from '../services';

/** Reads and writes an observable. The common dispatch cannot: it expects a value that is at hand. */
export async function accessObservable(
  build: PackageBuild,
  contract: IsolatedProvidedContract,
  { contractId, name, operation, args }: ContractCall,
  { callerUserId, localUserId, authority }: ContractCallContext,
): Promise<unknown> {
  const observable = contract.observables.find((each) => each.name === name);
  if (!observable) throw new Error(`Contract ${contractId} does not provide observable '${name}'`);
  if (operation === 'get') return read(build, observable);
  if (operation !== 'set') {
    throw new Error(`Unsupported observable operation '${operation}' on '${name}'`);
  }
  if (!observable.writable) throw new Error(`Observable '${name}' is read-only`);
  const value = args[0] ?? null;
  // Checked before the two ways part, so neither the gateway nor the handler receives a value that
  // does not fit.
  checkValue(observable, value);
  if (observable.persistentVar) {
    // Read back after the write, so the caller gets what a `get` would answer: if null is set and
    // the gateway then holds null, that is the default value.
    await variableGatewayOf(build.services).set(variableOf(build, observable.persistentVar), value);
    return read(build, observable);
  }
  // The handler is named after the contract that implements the call, not the version in the call:
  // a call for version 1 that version 2 implements runs the writer of version 2.
  return build.invoke(
    observableWriterHandlerName(contract.contractId, contract.version, name),
    value,
    {
      label: `Writing observable '${name}'`,
      caller: { callerUserId: callerUserId || localUserId, authority },
    },
  );
}

async function read(build: PackageBuild, observable: IsolatedObservableDeclaration) {
  const { persistentVar } = observable;
  if (persistentVar) {
    const stored = await variableGatewayOf(build.services).get(variableOf(build, persistentVar));
    // Only null or undefined gives way to the default; a stored 0 or false is kept. The clone
    // keeps the receiver from changing the declaration.
    return stored ?? structuredClone(persistentVar.defaultValue);
  }
  await build.supervisor.whenRunning(); // the first value is published by a start hook
  // The map is keyed by the declaration object itself, so an equal copy would find nothing. Null
  // stands for a value not published yet.
  return structuredClone(build.publishedValues.get(observable) ?? null);
}

function variableOf(
  { manifest }: PackageBuild,
  { scope, name }: NonNullable<IsolatedObservableDeclaration['persistentVar']>,
) {
  return { packageId: manifest.packageId, scope, name };
}

/** A value that goes into a variable passes no code of the package that could refuse it. */
function checkValue(observable: IsolatedObservableDeclaration, value: unknown): void {
  const { name, valueType, value: declaration } = observable;
  const failureText = `Invalid value for observable '${name}'`;
  // `checkRecord` works on named fields, so the value is wrapped as a record whose one field is
  // called 'value'. Without a declaration only the value type is compared, and null passes.
  if (declaration) checkRecord([{ ...declaration, name: 'value' }], { value }, failureText);
  else if (value !== null && !fitsValueType(value, valueType)) {
    throw new Error(`${failureText}: expected ${valueType}`);
  }
}
