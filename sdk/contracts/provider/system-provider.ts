import type { DataContext } from '../../context/data-context';
import { withoutEmptyFields } from '../../orm/schema/fields';
import { orvelSystemPackageId } from '../../system/ids';
import { AccessLevel } from '../../system/levels';
import type { ContractShape } from '../consumer/consumer';
import type {
  ContractDefinition,
  ContractResolution,
  ContractToolEntry,
  ToolRunContext,
} from '../types';
import { assertOpenToCaller } from './open-to-packages';
import { registerContractResolver } from './resolvers';

/** What answers a system contract in one data context. */
export interface SystemProvider<Shape extends ContractShape>
  extends Omit<ContractResolution, 'contractId' | 'version' | 'tools' | 'permissionCheck'> {
  tools: SystemTools<Shape['tools']>;
}

/** The implementations by tool name, typed after the functions that consumers call. */
export type SystemTools<Tools> = {
  [Name in keyof Tools]: Tools[Name] extends (input: infer Input) => infer Output
    ? SystemTool<NonNullable<Input>, Awaited<Output>>
    : never;
};

export type SystemTool<Input = never, Output = unknown> = ToolAdmission & {
  /** The input has passed the declared fields, and an optional member is never null. */
  run(input: Input, context: ToolRunContext): Output | Promise<Output>;
};

/** Every tool states its level, but for one that only passes its caller's authority on. */
type ToolAdmission =
  | { accessLevel: AccessLevel; authorityPropagation?: undefined }
  | { accessLevel?: undefined; authorityPropagation: 'preserve' };

/** Makers of tools for callers of at least the named level: `vacuum: ownerTool(() => storage.vacuum())`. */
export const readerTool = toolFor(AccessLevel.Reader);
export const writerTool = toolFor(AccessLevel.Writer);
export const adminTool = toolFor(AccessLevel.Admin);
export const ownerTool = toolFor(AccessLevel.Owner);
export const selfTool = toolFor(AccessLevel.Self);

export function toolFor(accessLevel: AccessLevel) {
  return <Input, Output>(
    run: SystemTool<Input, Output>['run'],
  ): { accessLevel: AccessLevel; run: typeof run } => ({ accessLevel, run });
}

/**
 * Registers the provider of a system contract. `provide` runs once for each endpoint.
 *
 *     provideSystemContract<NotesContract>(getNotesDefinition, (dataContext) => ({
 *       tools: { count: readerTool(() => Notes(dataContext).count()) },
 *     }));
 */
export function provideSystemContract<Shape extends ContractShape>(
  getDefinition: () => ContractDefinition,
  provide: (dataContext: DataContext) => SystemProvider<Shape> | Promise<SystemProvider<Shape>>,
): void {
  const definition = getDefinition();
  registerContractResolver(
    definition.contractId,
    definition.version,
    async ({ dataContext }) => {
      if (!dataContext) throw new Error(`${definition.name} needs a signed-in user`);
      return systemResolution<Shape>(definition, await provide(dataContext));
    },
    { providerPackageId: orvelSystemPackageId },
  );
}

/** The resolution of a system contract whose provider registers a resolver of its own. */
export function systemResolution<Shape extends ContractShape>(
  definition: ContractDefinition,
  provider: SystemProvider<Shape>,
): ContractResolution {
  const { contractId, version } = definition;
  const implementations: [string, SystemTool][] = Object.entries(provider.tools ?? {});
  const tools = Object.fromEntries(
    implementations.map(([name, tool]) => [name, toolEntry(definition, name, tool)]),
  );
  return {
    ...provider,
    contractId,
    version,
    tools,
    forwardCallContext: true,
    permissionCheck(call, context) {
      assertOpenToCaller(call, context);
      return true;
    },
  };
}

function toolEntry(
  definition: ContractDefinition,
  name: string,
  { accessLevel, authorityPropagation, run }: SystemTool,
): ContractToolEntry {
  const fields = definition.tools.find((declared) => declared.name === name)?.inputFields ?? [];
  return {
    tool: { name, accessLevel, authorityPropagation },
    toolFn: (input: unknown, context: ToolRunContext) =>
      run(withoutEmptyFields(fields, input ?? {}) as never, context),
  };
}

export function isRemoteCaller({ incomingCallContext }: ToolRunContext): boolean {
  return incomingCallContext.callerDeviceId !== undefined;
}
