/*
 * Provokes failures in the contract client, the socket calls and the access rules, and checks
 * which sentence `plainFailure` makes of each. The wordings come from the code that raises them,
 * so rewording one there so that its pattern no longer matches fails here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import { registerHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import { decideToolAccess } from '../../sdk/data/tools/tool-access';
import { newid } from '../../sdk/util/ids';
import { sendCall } from '../../shared/socket-calls';
import { plainFailure } from './plain-failure';

const noAnswer = () => new Promise<never>(() => {});
/**
 * A call that succeeds gives its result as text, which then fails the match.
 */
const textOf = (call: Promise<unknown>) => call.then(String, plainFailure);

test('a link to the host that breaks, or is not there, is told in plain words', async () => {
  const options = { dataContextId: () => undefined, timeoutMs: 1 };
  const { tools } = hostContract(newid(), 1, options);
  const noSubscription = () => () => {};
  const disconnect = registerHostContractTransport({ emit: noAnswer, on: noSubscription });
  const inFlight = textOf(tools.save!());
  // Nothing answers the first save, so cutting the link after 10 ms is what ends it. The second
  // finds no transport and gives up after the 1 ms of `timeoutMs`.
  setTimeout(disconnect, 10);
  assert.match(await inFlight, /^The connection to Orvel was lost before it answered\./);
  assert.match(await textOf(tools.save!()), /^There is no connection to Orvel at the moment\./);

  const goneSocket = { connected: false, emitWithAck: noAnswer, on() {}, off() {} };
  assert.match(await textOf(sendCall(goneSocket, 'save', [])), /^The connection to Orvel was lost/);
  assert.equal(plainFailure(new Error('No such group')), 'No such group');
});

test('whoever may not do something is told so without the names and numbers of access levels', () => {
  const decision = decideToolAccess({ userAccessLevel: 0, toolAccessLevel: 20 });
  assert.ok(decision.kind === 'deny');
  const failure = new Error(`Permission denied: ${decision.reason}`);
  assert.equal(plainFailure(failure), 'You have no role in this group that allows it.');
});
