import {
  describeCall,
  duplicateSubscription,
  isToolRun,
  parseContractCall,
  requireSubscriptionId,
} from '../call';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../channels';
import { strictCallToAnotherDevice } from '../provider/dispatch-authority';
import { isRetirementOf } from '../provider/retired-endpoint-error';
import type {
  ContractCall,
  ContractCallAuthorization,
  ContractCallContext,
  ContractEndpointRequest,
  ContractNotify,
  ContractProviderEndpoint,
  IContractTransport,
} from '../types';

export interface ContractRouterOptions {
  /** What is known of the caller before any call. The authority of each call is taken from here alone. */
  context?: ContractCallContext;
  authorizeCall(
    call: ContractCall,
    context: ContractCallContext,
  ): Promise<ContractCallAuthorization>;
  /** Throws if the caller may not get the answer: they can lose their rights while the provider works on it. */
  authorizeAnswer?(call: ContractCall): Promise<void>;
  resolveProviderPackageId?(request: ContractEndpointRequest): Promise<string | undefined>;
  resolveEndpoint(request: ContractEndpointRequest): Promise<ContractProviderEndpoint>;
  /** Lets callers choose the provider, by the `providerPackageId` of their calls. */
  allowRequestedProvider?: boolean;
}

export interface ContractProviderRouter {
  /** Drops the endpoints of that package, and with them their subscriptions. */
  invalidateProvider(providerPackageId: string): void;
  dispose(): void;
}

/** The endpoint for one contract version, provider, data context and target device. */
interface Route {
  key: string;
  /** The request that opened the route. */
  request: ContractEndpointRequest;
  pending: Promise<ContractProviderEndpoint>;
  endpoint?: ContractProviderEndpoint;
}

interface RoutedSubscription {
  route: Route;
  context: ContractCallContext;
  unsubscribeCall: ContractCall;
}

/** The one handler of a transport's requests: authorises each call and brings it to its provider. */
export function createContractProviderRouter(
  transport: IContractTransport,
  options: ContractRouterOptions,
): ContractProviderRouter {
  return new Router(transport, options);
}

class Router implements ContractProviderRouter {
  readonly #options: ContractRouterOptions;
  readonly #notify: ContractNotify;
  readonly #stopListening: () => void;
  readonly #routesByKey = new Map<string, Route>();
  readonly #subscriptionsById = new Map<string, RoutedSubscription>();
  /** Subscribes in progress; one is given up when its unsubscribe overtakes it. */
  readonly #attemptsById = new Map<string, { isGivenUp: boolean }>();
  #isDisposed = false;

  constructor(transport: IContractTransport, options: ContractRouterOptions) {
    this.#options = options;
    this.#notify = async (notification) => {
      this.#assertLive();
      return transport.emit(CONTRACT_NOTIFY_CHANNEL, notification);
    };
    this.#stopListening = transport.on(CONTRACT_REQUEST_CHANNEL, (message) =>
      this.#handle(message),
    );
  }

  invalidateProvider(providerPackageId: string): void {
    for (const route of this.#routesByKey.values()) {
      if (route.request.providerPackageId === providerPackageId) this.#drop(route);
    }
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#stopListening();
    this.#subscriptionsById.clear();
    for (const route of this.#routesByKey.values()) this.#drop(route);
  }

  async #handle(message: unknown): Promise<unknown> {
    this.#assertLive();
    const call = parseContractCall(message);
    if (call.operation === 'unsubscribe') return this.#unsubscribe(requireSubscriptionId(call));
    if (call.operation === 'subscribe' && call.subscriptionId) {
      return this.#subscribe(call.subscriptionId, call);
    }
    return (await this.#forward(call)).reply;
  }

  async #subscribe(id: string, call: ContractCall): Promise<unknown> {
    if (this.#subscriptionsById.has(id) || this.#attemptsById.has(id)) {
      throw duplicateSubscription(id);
    }
    const attempt = { isGivenUp: false };
    this.#attemptsById.set(id, attempt);
    try {
      const { reply, route, context, routedCall } = await this.#forward(call);
      const unsubscribeCall = { ...routedCall, operation: 'unsubscribe', args: [] };
      const subscription = { route, context, unsubscribeCall };
      if (attempt.isGivenUp) await this.#end(subscription);
      else if (this.#isCurrent(route)) this.#subscriptionsById.set(id, subscription);
      return reply;
    } finally {
      this.#attemptsById.delete(id);
    }
  }

  /** Ends a subscription. The caller is not authorised again, since who has lost a right must still be able to stop. */
  async #unsubscribe(id: string): Promise<void> {
    const attempt = this.#attemptsById.get(id);
    if (attempt) attempt.isGivenUp = true;
    const subscription = this.#subscriptionsById.get(id);
    this.#subscriptionsById.delete(id);
    if (subscription) await this.#end(subscription);
  }

  async #end({ route, context, unsubscribeCall }: RoutedSubscription): Promise<void> {
    const { endpoint } = route;
    if (!endpoint || !this.#isCurrent(route)) return;
    try {
      await endpoint.handleCall(unsubscribeCall, context);
    } catch (error) {
      // A retired endpoint takes no call at all, and would go on sending what nobody wants.
      if (!isRetirementOf(endpoint, error)) throw error;
      this.#drop(route);
    }
  }

  async #forward(call: ContractCall) {
    const request = await this.#authorize(call);
    const { context, version, dataContextId } = request;
    const routedCall = { ...call, version, dataContextId };

    for (let isFirstTry = true; ; isFirstTry = false) {
      const route = this.#routeFor(request);
      const endpoint = route.endpoint ?? (await route.pending);
      try {
        const reply = await endpoint.handleCall(routedCall, context);
        await this.#options.authorizeAnswer?.(routedCall);
        return { reply, route, context, routedCall };
      } catch (error) {
        if (!isFirstTry || this.#isDisposed || !isRetirementOf(endpoint, error)) throw error;
        this.#drop(route);
      }
    }
  }

  /** Settles as whom, in which data context and by which provider the call is to run. */
  async #authorize(call: ContractCall): Promise<ContractEndpointRequest> {
    const { contractId, targetDeviceId } = call;
    if (targetDeviceId && !isToolRun(call)) {
      throw new Error(
        `Contract ${describeCall(call)} cannot target a remote device; only tool runs are remotely callable`,
      );
    }
    const options = this.#options;
    const baseContext = options.context ?? {};
    const authorization = await options.authorizeCall(call, baseContext);
    this.#assertLive();

    const { dataContextId, version = call.version } = authorization;
    const { authority } = baseContext;
    // Assigned, since a spread that gains a member makes the engine build a new shape on every call.
    const context = Object.assign({}, authorization.context ?? baseContext, { authority });
    const request: ContractEndpointRequest = {
      contractId,
      version,
      dataContextId,
      targetDeviceId,
      context,
      notify: this.#notify,
    };
    if (targetDeviceId) {
      if (context.authority?.strictActionScope) throw strictCallToAnotherDevice();
      return request;
    }
    if (options.allowRequestedProvider) request.requestedProviderPackageId = call.providerPackageId;
    request.providerPackageId =
      authorization.providerPackageId ?? (await options.resolveProviderPackageId?.(request));
    return request;
  }

  #routeFor(request: ContractEndpointRequest): Route {
    this.#assertLive();
    const { contractId, version, providerPackageId, dataContextId, targetDeviceId } = request;
    const key = JSON.stringify([
      contractId,
      version,
      providerPackageId,
      dataContextId,
      targetDeviceId,
    ]);
    return this.#routesByKey.get(key) ?? this.#open(key, request);
  }

  #open(key: string, request: ContractEndpointRequest): Route {
    const pending = Promise.resolve().then(() => this.#resolve(route));
    const route: Route = { key, request, pending };
    this.#routesByKey.set(key, route);
    return route;
  }

  async #resolve(route: Route) {
    try {
      route.endpoint = await this.#options.resolveEndpoint(route.request);
    } catch (error) {
      this.#drop(route);
      throw error;
    }
    if (!this.#isCurrent(route)) route.endpoint.dispose();
    this.#assertLive();
    return route.endpoint;
  }

  /**
   * Ends a route with its subscriptions and its endpoint. One that is still being resolved is disposed when it arrives.
   */
  #drop(route: Route): void {
    if (!this.#isCurrent(route)) return;
    this.#routesByKey.delete(route.key);
    for (const [id, subscription] of this.#subscriptionsById) {
      if (subscription.route === route) this.#subscriptionsById.delete(id);
    }
    route.endpoint?.dispose();
  }

  #isCurrent(route: Route): boolean {
    return this.#routesByKey.get(route.key) === route;
  }

  #assertLive(): void {
    if (this.#isDisposed) throw new Error('Contract provider router is disposed');
  }
}
