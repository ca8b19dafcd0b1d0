import assert from 'node:assert/strict';
import { test } from 'node:test';
import { signObjectWithSecretKey } from '../../sdk/crypto/signatures';
import { Devices, deviceOwnerStatement } from '../../sdk/data/devices/devices';
import { GroupMembers } from '../../sdk/data/groups/members';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users } from '../../sdk/data/users/users';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  addMember,
  foundGroup,
  newIdentity,
  openPerson,
  withSecretsOf,
} from '../../test/support/people';
import { acceptRow } from './accepting';
import { inviteDirectly } from './direct-invite';
import { applyMessage, openMessage } from './receiving';
import { renewInvites } from './renewing';

const { None, Writer } = GroupMemberRole;

test('whoever accepts an invite finds those who are in the group by then', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const [ann, ben] = [await openPerson('Ann'), await openPerson('Ben')];
  const [anns, bens] = [inviteContextOf(ann), inviteContextOf(ben)];
  for (const [one, other] of [
    [ann, ben],
    [ben, ann],
  ] as const) {
    await Users(one.personal).save({ ...other.user });
    await setUserTrustLevel(other.userId, TrustLevel.Known, one.personal);
  }
  const group = await foundGroup(ann);
  const groupId = group.dataContextId;
  const { inviteId } = await inviteDirectly(anns, { groupId, userId: ben.userId, role: Writer });
  const letter = async () => {
    await renewInvites(anns);
    return (await anns.rows.get(inviteId))!.payload!;
  };

  const alone = await letter();
  const [cat, mo] = [newIdentity('Cat'), newIdentity('Mo')];
  for (const { keys, user, userId } of [cat, mo]) {
    t.mock.timers.tick(1000);
    await addMember(group, { keys, user, userId }, Writer);
    const claim = { deviceId: newid(), userId };
    const { signature } = signObjectWithSecretKey(deviceOwnerStatement(claim), keys.secretKey);
    const seen = { firstSeen: new Date(), lastSeen: new Date(), trustLevel: TrustLevel.NewDevice };
    await Devices(group).save({ ...claim, ...seen, ownerSignature: signature });
  }
  const withMo = await letter();
  t.mock.timers.tick(1000);
  await GroupMembers(group).delete((await GroupMembers(group).findOne({ userId: mo.userId }))!);
  const withoutMo = await letter();
  assert.deepEqual(await letter(), withoutMo, 'What is up to date goes once');

  await withSecretsOf(ben, async () => {
    for (const box of [alone, withMo, withoutMo]) {
      await applyMessage(bens, await openMessage(bens, { v: 1, to: ben.userId, box }));
    }
    const [offer, ...others] = await bens.rows.table.list();
    assert.deepEqual(others, []);
    await acceptRow(bens, offer!);
  });
  const joined = ben.userContext.getDataContext(groupId);
  const roleOf = (userId: string) => GroupMembers(joined).roleOf(userId);
  assert.deepEqual([await roleOf(cat.userId), await roleOf(mo.userId)], [Writer, None]);
  const dialled = (await Devices(joined).list()).map(({ userId }) => userId);
  assert.deepEqual(dialled, [cat.userId]);
});
