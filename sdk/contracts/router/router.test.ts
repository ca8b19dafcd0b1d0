/*
 * Exercises the contract router over an in-process transport pair, with calls sent from the near
 * end and the router listening at the far one. A helper builds the router around watched endpoints
 * and lets each test delay or fail a chosen step of its work. The tests then check how endpoints
 * are shared, what the authorisation decides, and how subscriptions survive races, retirement and
 * disposal. The number of handlers on the contract's saved event shows whether a subscription is
 * really alive at the provider.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callOf, notesContract } from '../../../test/support/contracts';
import { gate } from '../../../test/support/gate';
import { nextTurn } from '../../util/timers';
import { CONTRACT_NOTIFY_CHANNEL, CONTRACT_REQUEST_CHANNEL } from '../channels';
import { createContractProviderEndpoint } from '../provider/endpoint';
import { RetiredContractProviderEndpointError } from '../provider/retired-endpoint-error';
import { inProcessTransportPair } from '../transports';
import type { ContractCall, ContractEndpointRequest, ContractProviderEndpoint } from '../types';
import { type ContractRouterOptions, createContractProviderRouter } from './router';

/**
 * A real endpoint wrapped to record what the router does with it. Setting isRetired makes its
 * calls fail with the retirement error.
 */
interface WatchedEndpoint extends ContractProviderEndpoint {
  request: ContractEndpointRequest;
  calls: ContractCall[];
  disposals: number;
  isRetired: boolean;
}

/** What runs, and may hold up or fail, before each step of the router's work. */
interface Hooks {
  authorize?(): unknown;
  chooseProvider?(): unknown;
  resolve?(): unknown;
  handle?(endpoint: WatchedEndpoint): unknown;
}

/**
 * The options are spread last, so a test that passes its own authorizeCall replaces the hooked
 * one, and its authorize hook no longer runs.
 */
function routerOf(hooks: Hooks = {}, options: Partial<ContractRouterOptions> = {}) {
  const contract = notesContract();
  const [near, far] = inProcessTransportPair();
  const endpoints: WatchedEndpoint[] = [];
  const heard: unknown[] = [];
  near.on(CONTRACT_NOTIFY_CHANNEL, (notification) => heard.push(notification));

  const router = createContractProviderRouter(far, {
    async authorizeCall({ dataContextId }) {
      await hooks.authorize?.();
      return { dataContextId };
    },
    async resolveProviderPackageId({ requestedProviderPackageId }) {
      await hooks.chooseProvider?.();
      // The router fills in the requested package only under allowRequestedProvider; otherwise
      // each call ends up at 'default'.
      return requestedProviderPackageId ?? 'default';
    },
    async resolveEndpoint(request) {
      await hooks.resolve?.();
      const inner = createContractProviderEndpoint(contract.resolution, request);
      const endpoint: WatchedEndpoint = {
        request,
        calls: [],
        disposals: 0,
        isRetired: false,
        async handleCall(call, context) {
          // Recorded before the hook runs, so that calls which are held up or fail are counted
          // too.
          endpoint.calls.push(call);
          await hooks.handle?.(endpoint);
          // Read after the hook, so a test can retire the endpoint while a call waits in it. The
          // error names this endpoint because the router repeats a call only for the retirement of
          // the endpoint it used.
          if (endpoint.isRetired) throw new RetiredContractProviderEndpointError(endpoint);
          return inner.handleCall(call, context);
        },
        dispose() {
          endpoint.disposals++;
          inner.dispose();
        },
      };
      endpoints.push(endpoint);
      return endpoint;
    },
    ...options,
  });
  const send = (message: unknown) => near.emit(CONTRACT_REQUEST_CHANNEL, message);
  const call = (address: string, members?: Partial<ContractCall>) =>
    send(callOf(contract, address, members));
  const subscribe = (subscriptionId: string, members?: Partial<ContractCall>) =>
    call('event saved subscribe', { subscriptionId, ...members });
  const unsubscribe = (subscriptionId: string) =>
    call('event saved unsubscribe', { subscriptionId });
  const echo = (members?: Partial<ContractCall>) =>
    call('tool echo run', { args: [1], ...members });
  return { ...contract, router, endpoints, heard, send, call, subscribe, unsubscribe, echo };
}

/**
 * In the order in which the router reaches them, and named like the hooks, so that each can serve
 * as a key.
 */
const STEPS = ['authorize', 'chooseProvider', 'resolve', 'handle'] as const;

test('calls share one endpoint for each store and provider; a failed one is not kept', async () => {
  let failures = 1;
  const { echo, endpoints } = routerOf(
    { resolve: () => failures-- > 0 && assert.fail('not yet') },
    { allowRequestedProvider: true },
  );
  // Both calls wait on the same pending route, so a single resolution fails them both. Had each
  // resolved its own endpoint, the second would have found failures at 0 and succeeded.
  await Promise.all([assert.rejects(echo(), /not yet/), assert.rejects(echo(), /not yet/)]);
  await Promise.all([echo(), echo()]);
  const variations = [
    { dataContextId: 'g' },
    { providerPackageId: 'p' },
    { version: 2 },
    { contractId: 'other' },
  ];
  for (const [index, variation] of variations.entries()) {
    await echo();
    await echo(variation).catch(() => {}); // the provider may refuse it, once it has an endpoint
    // The plain echo reuses the first endpoint and each variation adds one: at index 0 there are 2
    // endpoints, at index 3 there are 5.
    assert.equal(endpoints.length, index + 2);
    const { request } = endpoints.at(-1)!;
    // Laying the variation over the request changes nothing only if the request already carries
    // it.
    assert.deepEqual({ ...request, ...variation }, request);
  }
});

test('store and provider come from the authorisation, and an authority from nobody', async () => {
  const context = { callerUserId: 'ann', authority: { userAccessLevel: 100 } };
  // The authorisation grants an authority and names neither store nor provider. The router takes
  // the authority from its own options, which have none here, so the granted one is overwritten
  // with undefined.
  const { echo, endpoints } = routerOf({}, { authorizeCall: async () => ({ context }) });
  await echo({ dataContextId: 'wished', providerPackageId: 'wished' });
  const { request, calls } = endpoints[0]!;
  assert.deepEqual(request.context, { callerUserId: 'ann', authority: undefined });
  assert.deepEqual([calls[0]?.dataContextId, request.providerPackageId], [undefined, 'default']);
});

test('malformed and misdirected calls are refused before any endpoint is made', async () => {
  const authority = { userAccessLevel: 100, strictActionScope: true };
  const { send, call, echo, endpoints, definition } = routerOf({}, { context: { authority } });
  const valid = callOf(definition, 'tool echo run');
  // Each flaw spoils one member of an otherwise valid call.
  const flaws = [{ args: 'x' }, { dataContextId: {} }, { version: 1.5 }, { name: null }];
  for (const message of [null, 'text', ...flaws.map((flaw) => ({ ...valid, ...flaw }))]) {
    await assert.rejects(send(message), /Malformed contract call/);
  }
  await assert.rejects(call('event saved unsubscribe'), /requires a subscriptionId/);
  // Refused for its kind before authorisation. The echo below is a tool run, so it gets past that
  // check and fails on the strict authority instead.
  await assert.rejects(call('table notes list', { targetDeviceId: 'd' }), {
    message:
      "Contract table 'notes'.list cannot target a remote device; only tool runs are remotely callable",
  });
  await assert.rejects(echo({ targetDeviceId: 'd' }), /Strict delegated calls cannot target/);
  assert.equal(endpoints.length, 0);
});

for (const step of STEPS) {
  test(`an unsubscribe that overtakes its subscribe at "${step}" still ends it`, async () => {
    const held = gate();
    const { subscribe, unsubscribe, saved } = routerOf({ [step]: () => held.opened });
    const subscribing = subscribe('s');
    // Gives the subscribe time to reach the held step.
    await nextTurn();
    await assert.rejects(subscribe('s'), { message: "Duplicate contract subscriptionId 's'" });
    // No subscription is stored yet, so this only marks the attempt as given up and returns
    // without waiting for the gate. The subscribe then completes and ends itself at once.
    await unsubscribe('s');
    held.open();
    await subscribing;
    assert.equal(saved.handlers.size, 0);

    // The id is free again, and the gate stays open, so this one runs through.
    await subscribe('s');
    assert.equal(saved.handlers.size, 1);
  });

  test(`disposal during the wait at "${step}" fails the call and leaves nothing behind`, async () => {
    const held = gate();
    const { subscribe, router, saved, endpoints } = routerOf({ [step]: () => held.opened });
    const subscribing = subscribe('s');
    await nextTurn();
    router.dispose();
    // A second disposal must do nothing, or the endpoint would be disposed twice.
    router.dispose();
    held.open();
    await assert.rejects(subscribing, /is disposed/);
    assert.equal(saved.handlers.size, 0);
    // Holds trivially for the steps before resolve, where no endpoint was made. At "resolve" the
    // endpoint arrives after the disposal and must still be disposed.
    assert.ok(endpoints.every(({ disposals }) => disposals === 1));
  });
}

test('a subscriber who has lost the right can still unsubscribe', async () => {
  let isAllowed = true;
  const { subscribe, unsubscribe, saved, heard } = routerOf({
    // Would reject the unsubscribes below if the router authorised them.
    authorize: () => assert.ok(isAllowed),
  });
  await subscribe('s', { dataContextId: 'g' });
  saved.emit(1);
  isAllowed = false;
  // An unknown id is ignored without an error.
  await unsubscribe('never seen');
  await unsubscribe('s');
  assert.deepEqual([heard.length, saved.handlers.size], [1, 0]);
});

test('calls whose endpoint retires under them are answered by one fresh endpoint', async () => {
  const hooks: Hooks = {};
  const { echo, subscribe, unsubscribe, endpoints, saved } = routerOf(hooks);
  await subscribe('s');
  const held = gate();
  // Set after the first subscribe, so only the three calls below are held.
  hooks.handle = () => held.opened;
  const inFlight = Promise.all([echo(), echo(), subscribe('late')]);
  await nextTurn();
  endpoints[0]!.isRetired = true;
  held.open();

  assert.deepEqual(await inFlight, [1, 1, undefined]);
  // The first call to fail drops the old route; the other two find it gone and join the new one,
  // so only one replacement is made.
  assert.deepEqual(
    endpoints.map(({ disposals }) => disposals),
    [1, 0],
  );
  // This subscription went with the first endpoint, so there is nothing left to end and the
  // remaining handler belongs to 'late'.
  await unsubscribe('s');
  assert.equal(saved.handlers.size, 1);
  await unsubscribe('late');
  assert.equal(saved.handlers.size, 0);
});

test('a call is repeated once at most, and never for the retirement of another endpoint', async () => {
  // Each endpoint retires during its own call, so the repeat fails as well and its error reaches
  // the caller after two endpoints.
  const restless = routerOf({ handle: (endpoint) => Object.assign(endpoint, { isRetired: true }) });
  await assert.rejects(restless.echo(), RetiredContractProviderEndpointError);
  assert.equal(restless.endpoints.length, 2);

  const foreign = new RetiredContractProviderEndpointError(restless.endpoints[0]!);
  const { echo, endpoints } = routerOf({ handle: () => Promise.reject(foreign) });
  await assert.rejects(echo(), foreign);
  assert.deepEqual(
    endpoints.map(({ calls }) => calls.length),
    [1],
  );
});

test('an unsubscribe ends the subscription even when its endpoint has retired', async () => {
  const { subscribe, unsubscribe, endpoints, saved } = routerOf();
  await subscribe('s');
  // The endpoint now refuses the unsubscribe call, so the router has to dispose it to remove the
  // handler.
  endpoints[0]!.isRetired = true;
  await unsubscribe('s');
  assert.equal(saved.handlers.size, 0);
});

test('invalidating a provider drops its endpoints and subscriptions only', async () => {
  const { subscribe, router, saved } = routerOf({}, { allowRequestedProvider: true });
  await subscribe('kept');
  await subscribe('dropped', { providerPackageId: 'p' });
  router.invalidateProvider('p');
  assert.equal(saved.handlers.size, 1);
  // The id is still taken, which shows that the router kept this subscription in its own records,
  // not just at the provider.
  await assert.rejects(subscribe('kept'), /Duplicate/);
  await subscribe('dropped', { providerPackageId: 'p' });
  assert.equal(saved.handlers.size, 2);
});
