/*
 * Turns a contract id and version into a frozen, callable reference, and that reference plus a
 * host into the contract's tools, tables and observables. Creating a reference contacts no host.
 * Binding it gives members made by name, and each call on one goes to the host with the contract
 * id, version and member name. Typed and untyped references run the same code and differ only for
 * the compiler.
 */
import type { ContractShape } from '../contracts/consumer/consumer';
import { isFilledText } from '../util/text';
import { lazyMembers } from './lazy-members';
import { type PackageTableMethods, packageTableMethods } from './package-table-methods';
import { snapshotUnlessMissing } from './snapshot-package-value';

export interface ProviderChoice {
  providerPackageId?: string;
}

/** What a reference needs of the context that the sandbox hands to package code. */
export interface ConsumingHost {
  callConsumedTool(
    contractId: string,
    version: number,
    toolName: string,
    input: unknown,
    options?: ProviderChoice,
  ): Promise<unknown>;
  /**
   * Unlike the tool and observable calls, this one has no options, so a provider choice cannot
   * travel with it.
   */
  callConsumedTable(
    contractId: string,
    version: number,
    tableName: string,
    operation: string,
    args: unknown[],
  ): Promise<unknown>;
  getConsumedObservable(
    contractId: string,
    version: number,
    name: string,
    options?: ProviderChoice,
  ): Promise<unknown>;
  setConsumedObservable(
    contractId: string,
    version: number,
    name: string,
    value: unknown,
    options?: ProviderChoice,
  ): Promise<unknown>;
}

/** The members of a contract whose types are known. */
export interface TypedRefMembers<Shape extends ContractShape> {
  readonly tools: Shape['tools'];
  readonly tables: { [Name in keyof Shape['tables']]: PackageTableMethods<Shape['tables'][Name]> };
  readonly observables: {
    [Name in keyof Shape['observables']]: {
      get(): Promise<Shape['observables'][Name]>;
      set(value: Shape['observables'][Name]): Promise<Shape['observables'][Name]>;
    };
  };
}

export interface ContractRefMembers {
  readonly tools: Readonly<Record<string, (input?: unknown) => Promise<unknown>>>;
  readonly tables: Readonly<Record<string, PackageTableMethods>>;
  readonly observables: Readonly<
    Record<string, { get(): Promise<unknown>; set(value: unknown): Promise<unknown> }>
  >;
}

/** Names a consumed contract version; called with a host, it gives that contract's members. */
export interface ContractRef<Members = ContractRefMembers> {
  (host: ConsumingHost, options?: ProviderChoice): Members;
  readonly kind: 'contract-ref';
  readonly contractId: string;
  readonly version: number;
}

/**
 * Names a contract of another package. List it with `pkg.consumes`.
 *
 * @example
 * const Tasks = contractRef('00mp287gdomtx12ald8oelyp0', 1);
 * await Tasks(ctx).tools['add-task']({ title: 'Call Ada' });
 */
export function contractRef(contractId: string, version: number): ContractRef;
/**
 * The shape is the caller's claim: nothing compares it with the contract at run time.
 */
export function contractRef<Shape extends ContractShape>(
  contractId: string,
  version: number,
): ContractRef<TypedRefMembers<Shape>>;
export function contractRef(contractId: string, version: number): ContractRef<unknown> {
  return createContractRef(contractId, version, {});
}

export function createContractRef<Extras extends object>(
  contractId: string,
  version: number,
  extras: Extras,
): ContractRef & Readonly<Extras> {
  if (!isFilledText(contractId)) throw new Error('contractRef requires a non-empty contract id');
  // Refuses 0, 1.5, NaN and the text "1" alike.
  if (!Number.isSafeInteger(version) || version < 1) {
    throw new Error('contractRef requires a version that is a positive integer');
  }
  const bind = (host: ConsumingHost, options: ProviderChoice = {}) =>
    bindMembers(contractId, version, host, options);
  const identity = { kind: 'contract-ref', contractId, version } as const;
  // The identity is assigned last, so extras cannot replace `kind`, `contractId` or `version`. An
  // extra called `name` or `length` would throw, since those properties of a function are
  // read-only.
  const reference = Object.assign(bind, extras, identity);
  Object.freeze(reference);
  return reference;
}

/**
 * Looks at the `kind` mark only, not at the id or version. The function test comes first because
 * `in` throws on a primitive.
 */
export function isContractRef(value: unknown): value is ContractRef {
  return typeof value === 'function' && 'kind' in value && value.kind === 'contract-ref';
}

function bindMembers(
  contractId: string,
  version: number,
  host: ConsumingHost,
  { providerPackageId }: ProviderChoice,
): ContractRefMembers {
  // Left out, it means no preference. Any other value must be filled text, or binding throws
  // before a member can be used.
  if (providerPackageId !== undefined && !isFilledText(providerPackageId)) {
    throw new Error('providerPackageId must be a non-empty package id');
  }
  // Copies just this one field, so nothing else in the caller's options reaches the host.
  const choice = providerPackageId === undefined ? undefined : { providerPackageId };
  return Object.freeze({
    tools: lazyMembers(
      (name) => async (input?: unknown) =>
        host.callConsumedTool(contractId, version, name, snapshotUnlessMissing(input), choice),
    ),
    tables: lazyMembers((name) =>
      packageTableMethods((operation, args) => {
        // The refusal waits until a table operation is called, so a reference bound with a
        // provider still serves tools and observables.
        if (!choice) return host.callConsumedTable(contractId, version, name, operation, args);
        throw new Error(
          `Table calls on ${contractId}@${version} can't pick a provider; call ${name} without providerPackageId`,
        );
      }),
    ),
    observables: lazyMembers((name) =>
      Object.freeze({
        get: async () => host.getConsumedObservable(contractId, version, name, choice),
        // Being async, it turns an error thrown while the value is prepared into a rejected
        // promise, so callers have one way to handle failures.
        set: async (value: unknown) =>
          host.setConsumedObservable(
            contractId,
            version,
            name,
            snapshotUnlessMissing(value),
            choice,
          ),
      }),
    ),
  });
}
