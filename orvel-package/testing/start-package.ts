import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createIsolatedPackageRuntimeFactory } from '../../orvel-isolate/factory';
import { WORKER_SCRIPT_NAME } from '../../orvel-isolate/process/launcher';
import { ContractRegistry } from '../../sdk/contracts/registry/registry';
import type {
  ContractCall,
  ContractNotify,
  ContractProviderEndpoint,
} from '../../sdk/contracts/types';
import type { ConsumingHost, ContractRef } from '../../sdk/define/contract-ref';
import { parseIsolatedPackageArtifact } from '../../sdk/package-runtime/artifact/text';
import {
  createMemoryIsolatedPackagePersistentVarGateway,
  createMemoryIsolatedPackageTableGateway,
} from '../../sdk/package-runtime/gateways';
import { newid } from '../../sdk/util/ids';

export interface StartOptions {
  /** The package's folder; by default the current one. */
  folder?: string;
  /**
   * Answers for the tools that the package calls, by contract id and tool name.
   *
   * @example
   * { [SystemNotifications.contractId]: { notify: (input) => ({ queued: 1 }) } }
   */
  consumed?: Record<string, Record<string, (input: never) => unknown>>;
  workerScriptPath?: string;
}

type AnyContract<Members> = ContractRef<Members> | { ref: ContractRef<Members> };

export interface RunningPackage {
  /** The user who calls, in their personal store. */
  readonly userId: string;
  /** The tools, tables and observables of a contract that the package provides. */
  contract<Members>(contract: AnyContract<Members>): Members;
  /** Answers once the listener is live. It hears the event until the package stops. */
  subscribe(
    contract: AnyContract<unknown>,
    eventName: string,
    listener: (payload: unknown) => unknown,
  ): Promise<void>;
  stop(): Promise<void>;
}

/**
 * Starts the package's last build in a real sandbox, with its tables and variables in memory.
 * There, filters know equality and `$in` only, and rows come in the order in which they were made.
 *
 * @example
 * const running = await startPackage();
 * after(() => running.stop());
 * await running.contract(listContract).tools['add-item']({ title: 'milk' });
 */
export async function startPackage({
  folder = '.',
  consumed = {},
  workerScriptPath = fileURLToPath(new URL(WORKER_SCRIPT_NAME, import.meta.url)),
}: StartOptions = {}): Promise<RunningPackage> {
  const artifact = parseIsolatedPackageArtifact(
    await readFile(join(folder, 'dist/package.bundle.js'), 'utf8'),
  );
  const { packageId, version } = artifact.manifest;
  // Roles live in a store, and there is none. In their personal one, every tool admits the user.
  for (const tool of artifact.manifest.provides.flatMap(({ tools }) => tools)) {
    Object.assign(tool, { suggestedAccessLevel: 0, authorityPropagation: 'cap' });
  }
  const [userId, deviceId] = [newid(), newid()];
  const runtime = createIsolatedPackageRuntimeFactory({ workerScriptPath })({
    registry: new ContractRegistry(),
    dataContextId: userId,
    getLocalUserContext: () => ({ userId }),
    tableGateway: createMemoryIsolatedPackageTableGateway(userId),
    persistentVarGateway: createMemoryIsolatedPackagePersistentVarGateway(),
    providerGateway: { resolveEndpoint: async () => answeringEndpoint(consumed) },
    onWorkerOutput: ({ stream, line }) => process[stream].write(`${line}\n`),
    getDeviceId: () => deviceId,
    connectToDevice: async () => false,
  });
  try {
    await runtime.install(artifact, {
      contractLifecycle: 'mutable',
      packageVersionId: newid(),
      packageVersion: version,
      assertCurrent() {},
    });
    await runtime.whenStarted(packageId);
  } catch (error) {
    await runtime.dispose();
    throw error;
  }

  const context = { callerUserId: userId, localUserId: userId };
  async function send(call: ContractCall, notify: ContractNotify = async () => {}) {
    const { contractId, version } = call;
    const endpoint = runtime.resolveEndpoint({ contractId, version, context, notify });
    if (!endpoint) throw new Error(`The package does not provide ${contractId} v${version}`);
    return endpoint.handleCall(call, context);
  }

  return {
    userId,
    contract: (contract) => refOf(contract)(consumingHost(send)),
    async subscribe(contract, name, listener) {
      const { contractId, version } = refOf(contract);
      await send(
        {
          contractId,
          version,
          member: 'event',
          name,
          operation: 'subscribe',
          args: [],
          subscriptionId: newid(),
        },
        async ({ value }) => listener(value),
      );
    },
    stop: () => runtime.dispose(),
  };
}

function refOf<Members>(contract: AnyContract<Members>): ContractRef<Members> {
  return 'ref' in contract ? contract.ref : contract;
}

function consumingHost(send: (call: ContractCall) => Promise<unknown>): ConsumingHost {
  return {
    callConsumedTool: (contractId, version, name, input) =>
      send({ contractId, version, member: 'tool', name, operation: 'run', args: [input] }),
    callConsumedTable: (contractId, version, name, operation, args) =>
      send({ contractId, version, member: 'table', name, operation, args }),
    getConsumedObservable: (contractId, version, name) =>
      send({ contractId, version, member: 'observable', name, operation: 'get', args: [] }),
    setConsumedObservable: (contractId, version, name, value) =>
      send({ contractId, version, member: 'observable', name, operation: 'set', args: [value] }),
  };
}

function answeringEndpoint(
  consumed: NonNullable<StartOptions['consumed']>,
): ContractProviderEndpoint {
  return {
    async handleCall({ contractId, member, name, operation, args }) {
      if (operation === 'subscribe') return true; // and nothing ever happens
      const answer = member === 'tool' ? consumed[contractId]?.[name] : undefined;
      if (!answer)
        throw new Error(
          `startPackage has no answer in \`consumed\` for ${member} ${name} of ${contractId}`,
        );
      return answer(args[0] as never);
    },
    dispose() {},
  };
}
