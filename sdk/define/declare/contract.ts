import type { z } from 'zod';
import type { ContractEvent, ContractVersion } from '../../contracts/types';
import type { Observable } from '../../events/observable';
import type { IsolatedObservableDeclaration } from '../../package-runtime/artifact/types';
import { isFilledText } from '../../util/text';
import { type ContractRef, contractRef, type TypedRefMembers } from '../contract-ref';
import type { PackageEvent } from '../state/events';
import {
  defineObservable,
  isPackageObservable,
  type PackageObservable,
} from '../state/observables';
import type { AnyPackageTable } from './table';
import { defineTool, type PackageTool, type ToolHandler, type ToolPolicy } from './tool';

export interface ContractDeclaration extends ContractVersion {
  name: string;
  description?: string;
  tables?: readonly AnyPackageTable[];
  tools?: readonly PackageTool[];
  observables?: readonly (PackageObservable | IsolatedObservableDeclaration)[];
  events?: readonly (PackageEvent | ContractEvent)[];
  /** Other contracts of this package that are offered through this one. */
  exposes?: readonly ContractVersion[];
  /** Frozen versions of this contract, or other contracts, that the same members answer too. */
  alsoImplements?: readonly (number | { declaration: ContractDeclaration })[];
}

export type PackageContract<Declared extends ContractDeclaration> = Declared & {
  /** What `pkg.consumes` takes, and what calls the contract from a handler. */
  readonly ref: ContractRef<TypedRefMembers<ShapeOf<Declared>>>;
};

/**
 * The types of a contract's members, for the screens' client.
 *
 * @example
 * const list = hostContract<ShapeOf<typeof listContract>>(contractId, 1);
 */
export interface ShapeOf<Declared extends ContractDeclaration> {
  tools: { [Tool in Defined<Declared['tools']> as Tool['name']]: ToolFunction<Tool> };
  tables: { [Table in Defined<Declared['tables']> as Table['name']]: Parsed<Table, 'schema'> };
  observables: {
    [Value in Defined<Declared['observables']> as Value['name']]: Parsed<Value, 'schema'>;
  };
  events: {
    [Event in Defined<Declared['events']> as Event['name']]: Parsed<Event, 'payloadSchema'>;
  };
}

type Defined<Members> = Extract<
  Members extends readonly (infer Member)[] ? Member : never,
  { definition: { name: string } }
>['definition'];

type SchemaAt<Definition, Key extends string> = Key extends keyof Definition
  ? Extract<Definition[Key], z.ZodTypeAny>
  : never;

type Parsed<Definition, Key extends string> = z.output<SchemaAt<Definition, Key>>;

type ToolFunction<Tool, Input = z.input<SchemaAt<Tool, 'inputSchema'>>> = (
  ...input: Record<string, never> extends Input ? [input?: Input] : [input: Input]
) => Promise<Parsed<Tool, 'outputSchema'>>;

type HandlerOf<Tool> = ToolHandler<
  Extract<SchemaAt<Tool, 'inputSchema'>, z.AnyZodObject>,
  Extract<SchemaAt<Tool, 'outputSchema'>, z.AnyZodObject>
>;

export interface ContractMembers<Declared extends ContractDeclaration>
  extends Pick<ContractDeclaration, 'exposes' | 'alsoImplements'> {
  /** Each tool's handler, alone or with a policy in place of the declared one. */
  tools?: {
    [Tool in Defined<Declared['tools']> as Tool['name']]:
      | HandlerOf<Tool>
      | (ToolPolicy & { handler: HandlerOf<Tool> });
  };
  /** Each observable's source. */
  observables?: {
    [Value in Defined<Declared['observables']> as Value['name']]: Observable<
      Parsed<Value, 'schema'>
    >;
  };
}

/**
 * A version of a contract: what a package offers to its screens, to other packages and to agents.
 * With members from `defineTool` and `defineObservable` it is ready for `pkg.provides`. With those
 * from `declareTool` and `declareObservable` it is a declaration, to consume or to implement.
 *
 * @example
 * const listContract = defineContract({
 *   contractId,
 *   version: 1,
 *   name: 'List',
 *   tables: [Items],
 *   tools: [addItem],
 * });
 */
export function defineContract<const Declared extends ContractDeclaration>(
  declaration: Declared,
): PackageContract<Declared> {
  const { contractId, version, name } = declaration;
  if (!isFilledText(name)) throw new Error('defineContract requires a name');
  return { ...declaration, ref: contractRef<ShapeOf<Declared>>(contractId, version) };
}

/**
 * Gives a declared contract its handlers and sources, for `pkg.provides`.
 *
 * @example
 * pkg.provides(implementContract(greeter, { tools: { greet: ({ name }) => ({ text: `Hello, ${name}` }) } }));
 */
export function implementContract<Declared extends ContractDeclaration>(
  declaration: Declared,
  members: NoInfer<ContractMembers<Declared>>,
): Declared;
export function implementContract(
  declaration: ContractDeclaration,
  { tools = {}, observables = {}, ...relations }: UntypedMembers,
): ContractDeclaration {
  const declaredTools = declaration.tools ?? [];
  const declaredObservables = declaration.observables ?? [];
  refuseUndeclared(declaration, 'tool', tools, declaredTools);
  refuseUndeclared(
    declaration,
    'observable',
    observables,
    declaredObservables.filter(isPackageObservable),
  );
  return {
    ...declaration,
    ...relations,
    tools: declaredTools.map((tool) => {
      const given = tools[tool.definition.name];
      if (!given) return tool;
      return defineTool({
        ...tool.definition,
        ...(typeof given === 'function' ? { handler: given } : given),
      });
    }),
    observables: declaredObservables.map((declared) => {
      if (!isPackageObservable(declared)) return declared;
      const source = observables[declared.definition.name];
      return source ? defineObservable({ ...declared.definition, source }) : declared;
    }),
  };
}

type AnyHandler = ToolHandler<z.AnyZodObject, z.AnyZodObject>;

interface UntypedMembers extends Pick<ContractDeclaration, 'exposes' | 'alsoImplements'> {
  tools?: Record<string, AnyHandler | (ToolPolicy & { handler: AnyHandler })>;
  observables?: Record<string, Observable>;
}

function refuseUndeclared(
  contract: ContractDeclaration,
  kind: string,
  given: object,
  declared: readonly { definition: { name: string } }[],
): void {
  const names = declared.map(({ definition }) => definition.name);
  const stray = Object.keys(given).find((name) => !names.includes(name));
  if (stray) throw new Error(`Contract ${contract.name} declares no ${kind} "${stray}"`);
}
