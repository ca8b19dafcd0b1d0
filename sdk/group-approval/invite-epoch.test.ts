/*
 * Makes the read of a stored invite epoch fail once for asking and once for raising, and checks
 * that both callers get the error instead of a number.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testUserContext } from '../../test/support/user-context';
import { PersistentVars } from '../data/settings/persistent-vars-table';
import { bumpInviteEpoch, currentInviteEpoch, INVITE_EPOCH_VAR_NAME } from './invite-epoch';

test('an epoch that cannot be read is neither taken for the first nor reported as raised', async (t) => {
  const userContext = await testUserContext({ ephemeral: true });
  const table = PersistentVars(userContext.userDataContext);
  const name = INVITE_EPOCH_VAR_NAME;
  await table.save({ persistentVarId: '', name, scope: 'user', value: { value: 5 } });
  t.mock.method(console, 'error', () => {});
  const read = t.mock.method(table, 'list', () => Promise.reject(new Error('busy')));
  await assert.rejects(currentInviteEpoch(userContext), /busy/);
  await assert.rejects(bumpInviteEpoch(userContext), /busy/);
  read.mock.restore();
  // The stored 5 plus 1: the refused call raised nothing, and its failed read does not keep a
  // later one from succeeding.
  assert.equal(await bumpInviteEpoch(userContext), 6);
  assert.equal(await table.getPersistentVarValue(name), 6);
});
