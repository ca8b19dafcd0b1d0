/*
 * Publishes a pairing ceremony from an in-process host and checks which of three open forms close
 * when its success is withdrawn. One form is on show, one sits in a hidden tab, and one is opened
 * only after the success.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerHostContractTransport } from '../../../sdk/contracts/host-client/host-transport';
import { createContractProviderSession } from '../../../sdk/contracts/provider/endpoint';
import { inProcessTransportPair } from '../../../sdk/contracts/transports';
import { observable } from '../../../sdk/events/observable';
import type { PairingState } from '../../../sdk/pairing/state';
import { identityContractId } from '../../../sdk/system/ids';
import { render, settle } from '../../../test/support/dom';
import { TabIsActiveContext } from '../../navigation/tabs/tab-context';
import { SourceDevicePairing } from './source-pairing';

test('a success that the host takes away closes its own form, once on show, and not the next one', async (t) => {
  const ceremony = { sessionId: 'first', role: 'source' } as const;
  const state = observable<PairingState>({ ...ceremony, phase: 'transferring' });
  const [windowSide, hostSide] = inProcessTransportPair();
  const host = { contractId: identityContractId, version: 1, tools: {}, observables: { state } };
  createContractProviderSession(host, hostSide);
  t.after(registerHostContractTransport(windowSide));
  const exits: string[] = [];
  const form = (name: string, isOnShow = true) => (
    <TabIsActiveContext value={isOnShow}>
      <SourceDevicePairing onClose={() => exits.push(name)} />
    </TabIsActiveContext>
  );

  // Both forms must be mounted while the phase is still "transferring", since that is when they
  // record session "first" as theirs and can later count its result as their own.
  await render(form('first'));
  const hidden = await render(form('hidden', false));
  await settle(() => state({ ...ceremony, phase: 'complete' }));
  // Mounted after "complete", this form has recorded no session, so it shows the code input
  // instead of the result.
  const next = await render(form('next'));
  assert.ok(next.container.querySelector('input'));
  await settle(() => state({ phase: 'idle' }));
  assert.deepEqual(exits, ['first']);
  // Nothing is published here: coming on show is enough to make the waiting form leave.
  await hidden.show(form('hidden'));
  assert.deepEqual(exits, ['first', 'hidden']);
});
