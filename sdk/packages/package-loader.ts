// A catalog registers the system contracts that are declared when it starts.
import '../contracts/system';
import { setPackageLoaderFactory } from '../context/current';
import type { DataContext } from '../context/data-context';
import type {
  EndpointResolutionOptions,
  IPackageLoader,
  LoadPackagesOptions,
} from '../context/types';
import { ToolCatalog } from '../contracts/catalog/catalog';
import { getContractResolver } from '../contracts/provider/resolvers';
import { ContractRegistry } from '../contracts/registry/registry';
import { resolveRemoteTargetEndpoint } from '../contracts/router/remote-endpoint';
import type {
  ConsumedContract,
  ContractEndpointRequest,
  ContractProviderEndpoint,
} from '../contracts/types';
import { orvelSystemPackageId } from '../system/ids';
import { guardedEndpoint } from './guarded-endpoint';
import { bindProvider } from './provider-binding';

/** Where a contract call made in one data context finds its provider. */
export class PackageLoader implements IPackageLoader {
  readonly contractRegistry = new ContractRegistry();
  readonly toolCatalog: ToolCatalog;
  readonly #dataContext: DataContext;
  #isDisposed = false;

  constructor(dataContext: DataContext) {
    this.#dataContext = dataContext;
    // Field initialisers run before this body, so the registry already exists here. The catalog
    // gets the same instance that the lookups below read.
    this.toolCatalog = new ToolCatalog(dataContext, this.contractRegistry);
  }

  get catalogReady(): Promise<void> {
    return this.toolCatalog.ready();
  }

  /** Brings up the system package, whose contracts the catalog registers. */
  async loadAllPackages({ after }: LoadPackagesOptions = {}): Promise<void> {
    // A failure of `after` is swallowed: it only sets the order, and must not keep this load from
    // running.
    await after?.catch(() => {});
    await this.toolCatalog.ready();
  }

  getActiveContractProviderPackageId(contractId: string, version: number): string | undefined {
    return this.contractRegistry.getProviderPackageId(contractId, version);
  }

  /**
   * A remote target wins before any local provider is looked at. Otherwise the provider named in
   * the options comes first, then the one in the request, then the registry's active one.
   */
  async resolveContractEndpoint(
    request: ContractEndpointRequest,
    { providerPackageId, resolveVariable }: EndpointResolutionOptions = {},
  ): Promise<ContractProviderEndpoint> {
    // Binding reads the registry, which may lack the system contracts until the catalog is ready.
    await this.catalogReady;
    const { userContext } = this.#dataContext;
    const localDeviceId = userContext.deviceId();
    const remote = resolveRemoteTargetEndpoint(request, { localDeviceId, userContext });
    if (remote) return remote;

    const binding = bindProvider(
      this.contractRegistry,
      request,
      providerPackageId ??
        request.providerPackageId ??
        this.getActiveContractProviderPackageId(request.contractId, request.version),
    );
    // The override must follow the spread to replace the binding's own `isCurrent`. It reads the
    // flag at each call, so disposal also reaches endpoints that were handed out earlier.
    return guardedEndpoint(
      this.toolCatalog,
      request,
      { ...binding, isCurrent: () => !this.#isDisposed && binding.isCurrent() },
      resolveVariable,
    );
  }

  /** Every system contract is registered everywhere, but only some hosts have code behind it. */
  consumedContractServed(consumed: ConsumedContract, isReportedSatisfied: boolean): boolean {
    if (!isReportedSatisfied) return false;
    const registry = this.contractRegistry;
    // Also true when the registry selects no provider at all, since undefined differs from the
    // system id: the reported answer then stands.
    if (registry.selectProvider(consumed)?.providerPackageId !== orvelSystemPackageId) return true;
    // The resolver is looked up by the id and version of the registered implementation, and by the
    // consumed ones only if there is none.
    const { contractId, version } =
      registry.getProviderImplementation(
        consumed.contractId,
        consumed.version,
        orvelSystemPackageId,
      ) ?? consumed;
    return getContractResolver(contractId, version, orvelSystemPackageId) !== undefined;
  }

  async dispose(): Promise<void> {
    // Set before the wait, so that endpoints stop being current while the catalog is still
    // closing.
    this.#isDisposed = true;
    await this.toolCatalog.dispose();
  }
}

// Runs on import: loading this module is what puts the factory in place.
setPackageLoaderFactory((dataContext) => new PackageLoader(dataContext));
