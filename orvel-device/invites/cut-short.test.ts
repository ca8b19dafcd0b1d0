/*
 * Breaks off two invite actions at one write after another and looks at what is left behind.
 * `cutShort` replaces the database's transaction method with one that counts down and then throws,
 * and repeats prepare, act and look with one more write allowed each round. The tests hand it a
 * `prepare` that founds a fresh group and returns the other two steps. All three steps share the
 * count, but it limits only the act.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { readGroupSecretKey } from '../../sdk/data/groups/secret-key';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { ORVEL_INVITE_VERSION } from '../../sdk/invites/shapes';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { askByLink, inviteContextOf } from '../../test/support/invite-context';
import {
  foundGroup,
  newIdentity,
  openPerson,
  type Person,
  withSecretsOf,
} from '../../test/support/people';
import { acceptRow } from './accepting';
import { inviteDirectly } from './direct-invite';
import { issueGroupLink } from './links';
import { applyMessage, openMessage } from './receiving';

/**
 * What somebody does runs with an ever fuller disk, so that it is cut short before each of its writes to the personal
 * store, until it comes to its end.
 */
async function cutShort(
  t: TestContext,
  person: Person,
  prepare: () => Promise<{ act: () => Promise<unknown>; look: () => Promise<unknown> }>,
): Promise<void> {
  const disk = person.databaseOf();
  // Taken before the mock is in place, or the replacement would call itself without end.
  const { runInTransaction } = disk;
  let writesLeft = Number.POSITIVE_INFINITY;
  t.mock.method(disk, 'runInTransaction', (...args: Parameters<typeof runInTransaction>) => {
    if (--writesLeft < 0) throw new Error('database or disk is full');
    return runInTransaction.apply(disk, args);
  });
  let isWhole = false;
  // For an act of two writes, round 0 refuses the first and round 1 the second, each leaving the
  // count at -1. Round 2 lets both through, ends at 0 and is the last.
  for (let writes = 0; !isWhole; writes++) {
    const { act, look } = await prepare();
    writesLeft = writes;
    // An error is expected once a write was refused. With the count still at 0 or more, the act
    // failed for a reason of its own, and so does the test.
    await withSecretsOf(person, act).catch((error) => {
      if (writesLeft >= 0) throw error;
    });
    isWhole = writesLeft >= 0;
    // An act that got through round 0 would never be cut short, and the test would prove nothing.
    assert.ok(writes > 0 || !isWhole, 'it writes nothing');
    writesLeft = Number.POSITIVE_INFINITY;
    await withSecretsOf(person, look);
  }
}

test('an acceptance that is cut short lists no group without the key by which an Admin lets others in', async (t) => {
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const [anns, bens] = [inviteContextOf(ann), inviteContextOf(ben)];
  await Users(ann.personal).save({ ...ben.user });
  await setUserTrustLevel(ben.userId, TrustLevel.Known, ann.personal);
  await cutShort(t, ben, async () => {
    // A new group each round, since Ben's store keeps what the broken rounds left. The offer is
    // then found by this group's id.
    const { dataContextId: groupId } = await foundGroup(ann);
    const terms = { groupId, userId: ben.userId, role: GroupMemberRole.Admin };
    const { payload } = await withSecretsOf(ann, () => inviteDirectly(anns, terms));
    const envelope = { v: ORVEL_INVITE_VERSION, to: ben.userId, box: payload };
    await applyMessage(bens, await openMessage(bens, envelope));
    const [offer] = await bens.rows.table.list({ groupId });
    return {
      act: () => acceptRow(bens, offer!),
      async look() {
        // A round that leaves no group listed passes too. Where one is listed, the look fails if
        // reading its key rejects.
        const isListed = await Groups(ben.personal).get(groupId);
        if (isListed) await readGroupSecretKey(ben.userContext, groupId, ben.keys.secretKey);
      },
    };
  });
});

test('whoever uses a link for one gets in, wherever the device that takes their request is cut short', async (t) => {
  const ann = await openPerson('Ann');
  const context = inviteContextOf(ann);
  await cutShort(t, ann, async () => {
    const group = await foundGroup(ann);
    const terms = { groupId: group.dataContextId, role: GroupMemberRole.Writer } as const;
    const { token } = await issueGroupLink(context, { ...terms, mode: 'open', uses: 1 });
    const bob = newIdentity('Bob');
    const ask = () => askByLink(context, token, bob);
    return {
      act: ask,
      // After the last, unbroken round this is a second request by the same Bob on a link for one,
      // and it must not fail.
      async look() {
        await ask(); // the letter comes again
        assert.equal(await GroupMembers(group).roleOf(bob.userId), GroupMemberRole.Writer);
      },
    };
  });
});
