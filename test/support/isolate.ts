import { createIsolatedPackageRuntimeFactory, type IsolateOptions } from '../../orvel-isolate';
import type { DataContext } from '../../sdk/context/data-context';
import type { ContractCallContext, ContractVersion } from '../../sdk/contracts/types';
import type { GuestContext } from '../../sdk/define/guest-interface';
import {
  createIsolatedPackagePersistentVarGateway,
  createIsolatedPackageTableGateway,
} from '../../sdk/package-runtime/gateways';
import type { IsolatedInstallOptions } from '../../sdk/package-runtime/runtime';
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

export function isProcessAlive(processId: number | undefined): boolean {
  try {
    return process.kill(processId!, 0);
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ESRCH') return false;
    throw error;
  }
}
