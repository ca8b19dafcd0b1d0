/*
 * Drives provider endpoints over a small notes contract and checks how they dispatch calls, ask
 * for permission, validate tool arguments and share subscriptions. Most tests build their own
 * endpoint with endpointOf, send it calls written as 'member name operation', and read what it
 * notified from the sent list. Gates hold a permission check or an event filter open, so that a
 * test can act in the middle of a wait. The argument checker is also tested directly, without an
 * endpoint.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captureErrors } from '../../../test/support/console';
import { callOf, fieldOf, notesContract } from '../../../test/support/contracts';
import { gate } from '../../../test/support/gate';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { nextTurn } from '../../util/timers';
import { registerSystemContract } from '../system-contracts';
import type {
  ContractCall,
  ContractCallContext,
  ContractNotification,
  ContractResolution,
  ToolRunContext,
} from '../types';
import { createContractProviderEndpoint } from './endpoint';
import { createContractProvider } from './provider';
import { sameUserContractPermissionCheck } from './resolution';
import { checkToolArguments } from './tool-arguments';

function endpointOf(overrides?: Partial<ContractResolution>) {
  const contract = notesContract(overrides);
  const sent: ContractNotification[] = [];
  const endpoint = createContractProviderEndpoint(contract.resolution, {
    notify: async (notification) => {
      // Plays a transport that fails on one particular value, which a later test uses to see that
      // the subscription survives it.
      if (notification.value === 'unsendable') throw new Error('too large');
      sent.push(notification);
    },
  });
  // Without a context the endpoint falls back to an empty one, so such a call has neither a caller
  // nor a local user.
  const call = (address: string, members?: Partial<ContractCall>, context?: ContractCallContext) =>
    endpoint.handleCall(callOf(contract, address, members), context);
  return { ...contract, endpoint, sent, call };
}

test('each call that a provider cannot serve is refused in its own words', async () => {
  const { call, contractId: id } = endpointOf();
  const subscriptionId = 's';
  // Names such as 'constructor', '__proto__' and 'toString' exist on any plain object by
  // inheritance. A lookup that did not stop at the contract's own members would find them and
  // answer with something that was never offered. The rows with a subscription operation or an
  // event are refused on the endpoint's subscription path, the others on the way through dispatch.
  const cases: [string, Partial<ContractCall>, string][] = [
    [
      'tool echo run',
      { version: 2 },
      `Contract mismatch: resolution provides ${id} v1 but call targets ${id} v2`,
    ],
    ['tool echo get', {}, "Unsupported tool operation 'get' on 'echo'"],
    ['tool constructor run', {}, `Contract ${id} does not provide tool 'constructor'`],
    ['table __proto__ list', {}, `Contract ${id} does not provide table '__proto__'`],
    ['table notes constructor', {}, "Table method 'notes.constructor' is not remotely callable"],
    [
      'table notes hasOwnProperty',
      {},
      "Table method 'notes.hasOwnProperty' is not remotely callable",
    ],
    ['table notes count', {}, "Table 'notes' has no method 'count'"],
    [
      'table notes save',
      { args: [{}, { writtenAt: 1 }] },
      'writtenAt is host-only; use signAndSave to sign a new change',
    ],
    ['observable toString get', {}, `Contract ${id} does not provide observable 'toString'`],
    ['observable size set', { args: [1] }, "Observable 'size' is read-only"],
    ['observable size run', {}, "Unsupported observable operation 'run' on 'size'"],
    ['widget a get', {}, "Unsupported contract member type 'widget'"],
    ['tool echo subscribe', {}, "Contract member type 'tool' does not support subscriptions"],
    ['event saved get', {}, "Unsupported subscription operation 'get' on 'saved'"],
    ['table notes subscribe', { event: 'x' }, "Unsupported table event 'x' on 'notes'"],
    [
      'event saved subscribe',
      { event: 'dataChanged' },
      "Contract event 'saved'.subscribe cannot specify a table event",
    ],
    ['event saved unsubscribe', {}, "event 'saved'.unsubscribe requires a subscriptionId"],
    ['event lost subscribe', { subscriptionId }, `Contract ${id} does not provide event 'lost'`],
  ];
  for (const [address, members, message] of cases) {
    // A string message must match in full, so changing the wording of a refusal breaks its row.
    await assert.rejects(call(address, members), { message });
  }
});

test('a table gets only the open save options, and only its marked methods can be called', async () => {
  class Notes {
    tableName = 'Notes';
    groupId = undefined;
    dataSource = {};
    /**
     * Returns its arguments, so the test sees what was left of them when they reached the table.
     */
    async save(...args: unknown[]) {
      return args;
    }
    update = this.save;
    /**
     * The mark is what opens a method outside the standard table operations to remote callers. The
     * unmarked wipe below shows the opposite.
     */
    @ProxyClientTableMethodCalls()
    async archive(id: string) {
      // Reads tableName through this, which would fail if the method were called detached from its
      // table.
      return `${this.tableName} ${id}`;
    }
    async wipe() {}
  }
  const { call } = endpointOf({ tables: { notes: new Notes() } });
  const args = [{}, { weakInsert: true, insertOnly: 'yes', skipChecks: true }, 'more'];
  // Of the second argument just weakInsert: true gets through. The text given for insertOnly, the
  // unknown skipChecks and the third argument are dropped without an error.
  assert.deepEqual(await call('table notes save', { args }), [{}, { weakInsert: true }]);
  // An update loses even weakInsert, so the table receives the record alone.
  assert.deepEqual(await call('table notes update', { args }), [{}]);
  assert.equal(await call('table notes archive', { args: ['n1'] }), 'Notes n1');
  await assert.rejects(call('table notes wipe'), /is not remotely callable/);
});

test('either permission check can refuse a call or a subscribe, but none an unsubscribe', async () => {
  const { call, resolution, contractId } = endpointOf({
    permissionCheck: sameUserContractPermissionCheck,
  });
  const me = { localUserId: 'me', callerUserId: 'me' };
  const denial = (what: string) => ({
    message: `Permission denied: observable 'title'.${what} on contract ${contractId}`,
  });
  assert.equal(await call('observable title get', {}, me), 'first');
  // With no context there is no user to compare, and the check refuses rather than lets it pass.
  await assert.rejects(call('observable title get'), denial('get'));
  const stranger = { ...me, callerUserId: 'you' };
  const subscription = { subscriptionId: 's' };
  await assert.rejects(
    call('observable title subscribe', subscription, stranger),
    denial('subscribe'),
  );
  // No such subscription exists, since the subscribe was refused. The unsubscribe still resolves,
  // because it asks no permission and ignores unknown ids.
  await call('observable title unsubscribe', subscription, stranger);

  // The contract's own check accepts this user, so the refusal comes from the one in the options.
  // Both have to agree.
  const closed = createContractProvider(resolution, { permissionCheck: () => false });
  await assert.rejects(closed(callOf(resolution, 'observable title get'), me), denial('get'));
});

test("a forwarded context is the host's word, which a second argument cannot replace", async () => {
  // Hands the context straight back, so the test can look at what a tool receives.
  const toolFn = (_input: unknown, context: ToolRunContext) => context;
  const { call } = endpointOf({
    forwardCallContext: true,
    tools: { who: { tool: { name: 'who', accessLevel: 0 }, toolFn } },
  });
  const caller = { callerUserId: 'ann', callerPackageId: 'pkg' };
  const context = (await call('tool who run', {}, caller)) as ToolRunContext;
  assert.deepEqual(
    [context.actorUserId, context.callerPackageId, context.dataContextId],
    ['ann', 'pkg', ''],
  );
  // The incoming context is kept as it came, while callContext adds the authority granted to this
  // run, for calls the tool makes in turn.
  assert.deepEqual(context.incomingCallContext, caller);
  assert.deepEqual(context.callContext, { ...caller, authority: context.authority });
  await assert.rejects(context.getVariable('token'), /are not available to this contract tool/);
  // Refused rather than dropped, since the second position is where the tool expects the host's
  // context.
  await assert.rejects(
    call('tool who run', { args: [{}, { actorUserId: 'root' }] }, caller),
    /accept a single argument when host context is forwarded/,
  );
});

test("a tool's argument must fit its schema, or a system contract's declaration", async () => {
  const inputSchema = { fields: [fieldOf('at', { type: 'Date' })] };
  const entry = (name: string) => ({
    tool: { name, accessLevel: 0, inputSchema },
    toolFn: (input: unknown) => input,
  });
  const { call, contractId, definition } = endpointOf({
    tools: { echo: entry('echo'), hidden: entry('hidden') },
  });
  const asText = { at: '2026-01-01' };
  // The comparison is by identity: the tool gets the very object that was sent, with the date
  // still as text. The schema check here accepts or refuses, but its converted copy is not passed
  // on.
  assert.equal(await call('tool hidden run', { args: [asText] }), asText);
  await assert.rejects(call('tool echo run'), /failed for echo: at: Required/);

  const getDefinition = () => definition;
  // From here on the contract's declaration decides instead of the inputSchema in the entry. The
  // echo tool therefore no longer requires 'at', and 'hidden' is refused although the provider has
  // it.
  registerSystemContract({ providerPackageId: 'system', contractId, version: 1, getDefinition });
  await call('tool echo run');
  await assert.rejects(call('tool echo run', { args: [{ text: 1 }] }), /failed for echo: text: /);
  await assert.rejects(
    call('tool hidden run', { args: [asText] }),
    /does not declare tool 'hidden'/,
  );
});

test('the argument check converts a copy and names every problem', () => {
  // The field called 'constructor' is optional and absent from the input. Reading it through the
  // prototype would find Object's function and report a wrong type.
  const fields = [
    fieldOf('at', { type: 'Date', optional: true }),
    fieldOf('days', { type: 'Date', isArray: true, optional: true }),
    fieldOf('constructor', { optional: true }),
    fieldOf('size', { defaultValue: 's', enumValues: ['s', 'm'] }),
  ];
  // Frozen, so that a conversion in place would throw.
  const input = Object.freeze({ at: '1970-01-01T00:00:01Z', size: null, extra: 1 });
  // The time one second after the epoch becomes new Date(1000). A null size counts as not given,
  // its default is not filled in, and the undeclared extra is kept.
  assert.deepEqual(checkToolArguments(fields, input, 't'), { at: new Date(1000), extra: 1 });
  assert.deepEqual(checkToolArguments(fields, undefined, 't'), {});
  // Undefined stands for no arguments, but null does not. Arrays and dates are objects to typeof,
  // so they need a test of their own.
  for (const odd of [[], null, 'text', new Date()]) {
    assert.throws(() => checkToolArguments(fields, odd, 't'), {
      message: 'Tool argument validation failed for t: input must be an object',
    });
  }
  // Problems are joined by semicolons, and one inside an array carries its index, as in days.0.
  // Text is refused there, although a single Date field converts it.
  assert.throws(
    () => checkToolArguments(fields, { at: 'never', days: ['2026-01-01'], size: 'xl' }, 't'),
    /failed for t: at: [^;]+; days\.0: [^;]+; size: /,
  );
});

test('a date without a year, or whose month two countries read differently, is refused', () => {
  const check = (input: object) =>
    checkToolArguments([fieldOf('at', { type: 'Date' })], input, 't');
  // Node's date parser fills in 2001 when a text has no year, so '1 March' would quietly become a
  // day in 2001. In '3/1/2001' the year is there, but it reads as 1 March in some countries and 3
  // January in others.
  for (const text of [
    ...['31 December', '1 March', '01 March', 'March 01', '12-31', '01/03', '01', '3'],
    ...['Thu, 1 Mar 10:00 +0100', '1 January GMT', '3/1/2001', '03.01.2001 09:00', '03/01/01'],
  ]) {
    const message = 'Tool argument validation failed for t: at: Write the date as in 2027-01-31';
    assert.throws(() => check({ at: text }), { message }, text);
  }
  // The year 2001 is deliberate in effect: a text that really says 2001 must not be taken for one
  // whose year was filled in. A slashed date passes when the year leads.
  for (const text of [
    ...['2001-03-01T00:00', '2001/3/1', '1 March 2001', 'Mar 1, 2001', '1 Mar 01', 'March 2001'],
    String(new Date(2001, 2)),
  ]) {
    // Months count from 0, so this is local midnight on 1 March. The texts without a zone must be
    // read as local time too, or the test would depend on where it runs.
    assert.deepEqual(check({ at: text }), { at: new Date(2001, 2) }, text);
  }
});

test('subscribers share one subscription at the provider, which goes with the last', async (t) => {
  const errors = captureErrors(t);
  const { call, title, sent, contractId } = endpointOf();
  for (const subscriptionId of ['a', 'b'])
    await call('observable title subscribe', { subscriptionId });
  // Two subscriptions, yet the observable sees a single subscriber.
  assert.equal(title.subscriberCount(), 1);
  await call('observable title unsubscribe', { subscriptionId: 'a' });
  // The notify for 'b' throws. That is logged and neither reaches the code that set the value nor
  // ends the subscription, as the delivery of 'second' shows.
  title('unsendable');
  assert.equal(await call('observable title set', { args: ['second'] }), 'second');
  await call('observable title unsubscribe', { subscriptionId: 'b' });

  assert.equal(title.subscriberCount(), 0);
  // Neither the 'first' that the observable already held nor the failed value is here: subscribing
  // sends no current value, and a failed one is not repeated.
  assert.deepEqual(sent, [
    { subscriptionId: 'b', value: 'second', contractId, name: 'observable:title' },
  ]);
  assert.deepEqual(errors(), ["Contract notify failed for subscription 'b'"]);
});

test('an event reaches those whom the filter admits and who are still there', async () => {
  const filter = gate();
  const { call, saved, sent } = endpointOf({
    // Each delivery waits at the gate before the filter answers, which gives the test time to
    // unsubscribe somebody.
    eventFilter: (_name, _value, { callerUserId }) =>
      filter.opened.then(() => callerUserId !== 'spy'),
  });
  for (const user of ['spy', 'leaver', 'friend']) {
    await call('event saved subscribe', { subscriptionId: user }, { callerUserId: user });
  }
  saved.emit(1);
  // The filter would admit 'leaver', so it is the second look at the subscription after the filter
  // that drops the value.
  await call('event saved unsubscribe', { subscriptionId: 'leaver' });
  filter.open();
  // The emit does not wait for the deliveries, so they need a turn to finish before sent is read.
  await nextTurn();
  assert.deepEqual(
    sent.map(({ subscriptionId }) => subscriptionId),
    ['friend'],
  );
});

test('a subscribe that waits for permission holds its id, and yields to an unsubscribe or disposal', async () => {
  for (const interruption of ['unsubscribe', 'dispose']) {
    const permission = gate<boolean>();
    // Permission is granted in the end, so what stops the subscription can only be the
    // interruption.
    const { call, endpoint, saved } = endpointOf({ permissionCheck: () => permission.opened });
    const subscribe = () => call('event saved subscribe', { subscriptionId: 's' });
    const waiting = subscribe();
    // The first subscribe is still waiting, but it reserved its id before the wait.
    await assert.rejects(subscribe(), { message: "Duplicate contract subscriptionId 's'" });

    if (interruption === 'dispose') endpoint.dispose();
    else await call('event saved unsubscribe', { subscriptionId: 's' });
    permission.open(true);
    // After a disposal the waiting subscribe is rejected. After an unsubscribe it resolves as
    // usual, since its caller asked for nothing more.
    await (interruption === 'dispose' ? assert.rejects(waiting, /v1 is disposed/) : waiting);
    // Whichever way it was interrupted, no handler stays behind on the event.
    assert.equal(saved.handlers.size, 0);
  }
});
