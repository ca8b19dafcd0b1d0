import { readFileSync } from 'node:fs';
import { createIsolatedPackageRuntimeFactory, type IsolateOptions } from '../../orvel-isolate';
import type { DataContext } from '../../sdk/context/data-context';
import { ContractRegistry } from '../../sdk/contracts/registry/registry';
import type { ContractCallContext, ContractVersion } from '../../sdk/contracts/types';
import type { GuestContext } from '../../sdk/define/guest-interface';
import {
  createIsolatedPackagePersistentVarGateway,
  createIsolatedPackageTableGateway,
} from '../../sdk/package-runtime/gateways';
import type {
  IsolatedInstallOptions,
  IsolatedPackageRuntimeOptions,
} from '../../sdk/package-runtime/runtime';
import { newid } from '../../sdk/util/ids';
import { callOf } from './contracts';
import type { GuestPackage, Untyped } from './guest-packages';
import { loaderOf } from './providers';
import { workerScriptPath } from './worker-script';

export type TestIsolate = Awaited<ReturnType<typeof openIsolate>>;

type Target = ContractVersion & { packageId: string };

/** An isolated runtime over a real store, driven by the test in place of the package loader. */
export async function openIsolate(dataContext: DataContext, options?: IsolateOptions) {
  const { dataContextId, userContext } = dataContext;
  const { userId } = userContext;
  const loader = loaderOf(dataContext);
  const output: string[] = [];
  const connectedDeviceIds: string[] = [];
  const factory = createIsolatedPackageRuntimeFactory({
    workerScriptPath: await workerScriptPath(),
    ...options,
  });
  const runtime = factory({
    registry: loader.contractRegistry,
    dataContextId,
    getLocalUserContext: () => ({ userId, dataContext }),
    tableGateway: createIsolatedPackageTableGateway(dataContext),
    persistentVarGateway: createIsolatedPackagePersistentVarGateway(dataContext),
    providerGateway: {
      resolveEndpoint: (request) => loader.resolveContractEndpoint(request, { resolverOnly: true }),
    },
    onWorkerOutput: ({ stream, line }) => output.push(`${stream}: ${line}`),
    getDeviceId: () => userContext.deviceId(),
    connectToDevice: async (deviceId) => connectedDeviceIds.push(deviceId) > 0,
  });
  const asUser: ContractCallContext = { callerUserId: userId, localUserId: userId, dataContext };

  /** A caller of its own. `heard` holds the values of its subscriptions. */
  function connect(target: Target, context = asUser) {
    const heard: Untyped[] = [];
    const notify = async ({ value }: { value: unknown }) => heard.push(value);
    const { contractId, version, packageId: providerPackageId } = target;
    const request = { contractId, version, providerPackageId, dataContextId, context, notify };
    const endpoint = runtime.resolveEndpoint(request);
    if (!endpoint) throw new Error('The package does not serve that contract');
    /** `address` is a call's short form, such as "table notes list". */
    const call = (address: string, ...args: unknown[]): Promise<Untyped> =>
      endpoint.handleCall(callOf(target, address, { args }));
    return {
      endpoint,
      heard,
      call,
      run: (toolName: string, ...args: unknown[]) => call(`tool ${toolName} run`, ...args),
      /** For a package with `contextTool` under the name "ctx". */
      ctx: (use: keyof GuestContext, ...args: unknown[]) => call('tool ctx run', { use, args }),
      follow: (member: string) =>
        endpoint.handleCall(callOf(target, `${member} subscribe`, { subscriptionId: newid() })),
    };
  }

  return {
    runtime,
    registry: loader.contractRegistry,
    output,
    connectedDeviceIds,
    asUser,
    connect,
    /** Installs or replaces the package, and connects to it. */
    async load(loaded: GuestPackage, overrides?: Partial<IsolatedInstallOptions>) {
      const verb = runtime.isInstalled(loaded.packageId) ? 'replace' : 'install';
      const result = await runtime[verb](loaded.artifact, installOptions(overrides));
      return { ...connect(loaded), result };
    },
    healthOf: ({ packageId }: Target) => runtime.getPackageHealth(packageId)!,
  };
}

/** For a runtime whose packages need neither tables nor any provider in the host. */
export function storelessRuntimeOptions(): IsolatedPackageRuntimeOptions {
  return {
    registry: new ContractRegistry(),
    dataContextId: newid(),
    getLocalUserContext: () => undefined,
    providerGateway: { resolveEndpoint: () => Promise.reject(new Error('No provider')) },
    onWorkerOutput() {},
    getDeviceId: () => undefined,
    connectToDevice: async () => false,
  };
}

export function installOptions(
  overrides?: Partial<IsolatedInstallOptions>,
): IsolatedInstallOptions {
  return {
    contractLifecycle: 'mutable',
    packageVersionId: newid(),
    packageVersion: '1.0.0',
    assertCurrent() {},
    ...overrides,
  };
}

/** One that has ended but that no parent has collected yet does not count. */
export function isProcessAlive(processId: number | undefined): boolean {
  if (!processId) throw new Error('The worker has no process id');
  try {
    return !/^State:\s*Z/m.test(readFileSync(`/proc/${processId}/status`, 'utf8'));
  } catch {
    return false;
  }
}
