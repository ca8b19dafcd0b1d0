/*
 * Connects a package definition with its worker in two phases. Handlers for tools and writable
 * observables are registered at once, while the source is evaluated; events, variables and
 * observables are bound later, when the worker starts. The promise `stateBound` links the two,
 * since each registered handler awaits it before doing its work.
 */
import { deferred } from '../util/deferred';
import type { ContractDeclaration } from './declare/contract';
import type { PackageDefinition } from './declare/package';
import type { GuestContext, GuestGlobals } from './guest-interface';
import { observableWriterHandlerName } from './handler-names';
import { setPackageContext } from './package-context';
import { bindPackageEvents } from './state/events';
import {
  inMemoryObservableWriter,
  isPackageObservable,
  servePackageObservables,
} from './state/observables';
import { bindPackageVars } from './state/variables';

/** Makes a package known to the worker that evaluates it. The build tool's entry calls this. */
export function servePackage(definition: PackageDefinition, worker: GuestGlobals): void {
  // The host calls while the start is under way. Those calls wait for the variables, but for no hook.
  const stateBound = deferred();
  for (const contract of definition.provides) registerMembers(contract, worker, stateBound.promise);
  worker.onWorkerStart(async (ctx) => {
    // `finally` releases the waiting calls even if binding fails, so they do not hang. The failure
    // still rejects the start, and the start hooks are then skipped.
    await bindState(definition, ctx).finally(stateBound.resolve);
    await Promise.all(definition.startHooks.map(async (hook) => hook(ctx)));
  });
  for (const hook of definition.stopHooks) worker.onWorkerStop(hook);
}

function registerMembers(
  { contractId, version, tools = [], observables = [] }: ContractDeclaration,
  worker: GuestGlobals,
  stateBound: Promise<void>,
): void {
  for (const tool of tools) {
    worker.registerContractTool(contractId, version, tool.definition.name, async (input, ctx) => {
      await stateBound;
      return tool.run?.(input, ctx);
    });
  }
  for (const observable of observables.filter(isPackageObservable)) {
    const { name, writable } = observable.definition;
    // Read-only observables and those held by a persistent variable get no writer handler.
    if (!writable || observable.persistentVar) continue;
    worker.registerHandler(
      observableWriterHandlerName(contractId, version, name),
      async (value) => {
        await stateBound;
        return inMemoryObservableWriter(observable)?.(value);
      },
    );
  }
}

async function bindState({ provides }: PackageDefinition, ctx: GuestContext): Promise<void> {
  bindPackageEvents(provides);
  // This also resolves `whenPackageStarts`, so code waiting there can go on before the variables
  // below are bound.
  setPackageContext(ctx);
  await bindPackageVars(ctx);
  await servePackageObservables(provides, ctx);
}
