import { isForLocalUser } from '../sdk/contracts/provider/dispatch-authority';
import type {
  Caller,
  ContractEndpointRequest,
  ContractProviderEndpoint,
} from '../sdk/contracts/types';
import type { IsolatedPackageRuntimeOptions } from '../sdk/package-runtime/runtime';
import type { PackageBuild } from './build';
import type { PackageFeeds } from './inbound/feeds';
import type { IsolateLimits } from './limits';
import type { Launch } from './process/launcher';
import type { StartQueue } from './start-queue';

/** What all the runtimes of a host share. */
export interface HostServices {
  readonly limits: IsolateLimits;
  readonly launch: Launch;
  readonly startQueue: StartQueue;
}

/** What a runtime lends to its packages. */
export interface RuntimeServices extends HostServices {
  readonly options: IsolatedPackageRuntimeOptions;
  /** Nothing unless the provider is installed in this runtime. */
  resolveEndpoint(request: ContractEndpointRequest): ContractProviderEndpoint | undefined;
  notifyHealth(packageId: string): void;
  /** The person for whom an event or a value is being published right now. Packages that hear it act for them too. */
  publisher?: Caller;
}

/** A package's place in a runtime. It outlives the builds, and so do the subscriptions to it. */
export interface PackageSlot {
  /** Absent while the package is not installed. */
  build?: PackageBuild;
  readonly feeds: PackageFeeds;
  /** The scope and name of each variable that its code has used. */
  readonly variableKeys: Set<string>;
}

export function tableGatewayOf({ options }: RuntimeServices) {
  if (!options.tableGateway) throw new Error('Package tables are not available here');
  return options.tableGateway;
}

export function variableGatewayOf({ options }: RuntimeServices) {
  if (!options.persistentVarGateway) throw new Error('Package variables are not available here');
  return options.persistentVarGateway;
}

/** The caller of what a package goes on doing after the call of somebody who is not the user. */
export const NOBODY: Caller = { callerUserId: 'nobody' };

/** The caller of what a package does by itself, as in a start hook: the user. */
export function ownCaller({ options }: RuntimeServices): Caller {
  return { callerUserId: options.getLocalUserContext()?.userId };
}

export function isForUser({ options }: RuntimeServices, callerUserId?: string): boolean {
  return isForLocalUser({ callerUserId, localUserId: options.getLocalUserContext()?.userId });
}
