import assert from 'node:assert/strict';
import { test } from 'node:test';
import { observable } from '../../../sdk/events/observable';
import type { PairingState } from '../../../sdk/pairing/state';
import { render, settle } from '../../../test/support/dom';
import { identityContract } from '../../clients/identity';
import { TabIsActiveContext } from '../../navigation/tabs/tab-context';
import { SourceDevicePairing } from './source-pairing';

test('a success that the host takes away closes its own form, once on show, and not the next one', async (t) => {
  const ceremony = { sessionId: 'first', role: 'source' } as const;
  const state = observable<PairingState>({ ...ceremony, phase: 'transferring' });
  t.mock.method(identityContract, 'get', async () => ({ tools: {}, observables: { state } }));
  const exits: string[] = [];
  const form = (name: string, isOnShow = true) => (
    <TabIsActiveContext value={isOnShow}>
      <SourceDevicePairing onClose={() => exits.push(name)} />
    </TabIsActiveContext>
  );

  await render(form('first'));
  const hidden = await render(form('hidden', false));
  await settle(() => state({ ...ceremony, phase: 'complete' }));
  const next = await render(form('next'));
  assert.ok(next.container.querySelector('input'));
  await settle(() => state({ phase: 'idle' }));
  assert.deepEqual(exits, ['first']);
  await hidden.show(form('hidden'));
  assert.deepEqual(exits, ['first', 'hidden']);
});
