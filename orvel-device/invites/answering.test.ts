/*
 * Accepts a direct group invite again and again, each time letting one more database transaction
 * through before the disk "fails", until an acceptance completes. After each round, a group that
 * is listed in Ben's personal store must also have a readable secret key. The rounds share one
 * mocked disk and one counter, which is unlimited except during the acceptance itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Groups } from '../../sdk/data/groups/groups';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { ORVEL_INVITE_VERSION } from '../../sdk/invites/shapes';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { inviteContextOf } from '../../test/support/invite-context';
import { foundGroup, openPerson, withSecretsOf } from '../../test/support/people';
import { acceptRow } from './answering';
import { inviteDirectly } from './issuing';
import { applyMessage, openMessage } from './receiving';

test('wherever an acceptance is cut short, no group is listed without the key that lets others in', async (t) => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const [anns, bens] = [inviteContextOf(ann), inviteContextOf(ben)];
  await Users(ann.personal).save({ ...ben.user });
  await setUserTrustLevel(ben.userId, TrustLevel.Known, ann.personal);
  const disk = ben.databaseOf();
  // Taken before the mock is installed, so that the mock can call the real method and not itself.
  const { runInTransaction } = disk;
  let writesLeft = Number.POSITIVE_INFINITY;
  t.mock.method(disk, 'runInTransaction', (...args: Parameters<typeof runInTransaction>) => {
    // With writesLeft at 2, two transactions pass and the third brings the counter to -1 and
    // throws. Infinity never runs down.
    if (--writesLeft < 0) throw new Error('database or disk is full');
    return runInTransaction.apply(disk, args);
  });

  let [listed, isAccepted] = [0, false];
  for (let writes = 0; !isAccepted; writes++) {
    // A new group for each round, so that nothing left by an earlier, interrupted join can help
    // this one.
    const { dataContextId: groupId } = await foundGroup(ann);
    const terms = { groupId, userId: ben.userId, role: GroupMemberRole.Admin };
    const { payload } = await withSecretsOf(ann, () => inviteDirectly(anns, terms));
    const envelope = { v: ORVEL_INVITE_VERSION, to: ben.userId, box: payload };
    await applyMessage(bens, await openMessage(bens, envelope));
    const [offer] = await bens.rows.table.list({ groupId });
    writesLeft = writes;
    const accepted = await withSecretsOf(ben, () => acceptRow(bens, offer!)).catch((error) => {
      // A negative counter shows that the simulated failure has struck. Any other error is a real
      // one and must fail the test.
      if (writesLeft >= 0) throw error;
    });
    isAccepted = accepted !== undefined;
    writesLeft = Number.POSITIVE_INFINITY;
    if (!(await Groups(ben.personal).get(groupId))) continue;
    listed++;
    await readGroupSecretKey(ben.userContext, groupId, ben.keys.secretKey);
  }
  // The completed round can account for one listing. More than one proves that some interruption
  // came after the group was listed, which is the case under test.
  assert.ok(listed > 1, 'it was never cut short in between');
});
