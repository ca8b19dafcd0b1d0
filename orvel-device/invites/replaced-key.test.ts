import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataBox } from '../../sdk/crypto/boxes';
import { setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { Users, writeResolvedUserKey } from '../../sdk/data/users/users';
import { encodeInviteToken } from '../../sdk/invites/tokens';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  foundGroup,
  openPerson,
  type Person,
  rotated,
  withSecretsOf,
} from '../../test/support/people';
import { acceptLink, acceptRow, approveRequest } from './answering';
import { inviteDirectly, issueGroupLink } from './issuing';
import { applyMessage, openMessage } from './receiving';

test('a yes that was on its way counts for who knows its sender by a new key, and a new invite under the earlier one does not', async () => {
  const [ada, cat] = [await openPerson('Ada'), await openPerson('Cat')];
  const [adas, cats] = [inviteContextOf(ada), inviteContextOf(cat)];
  for (const [one, other] of [
    [ada, cat],
    [cat, ada],
  ] as const) {
    await Users(one.personal).save({ ...other.user });
    await setUserTrustLevel(other.userId, TrustLevel.Known, one.personal);
  }
  const receive = (person: Person, box: DataBox | undefined) =>
    withSecretsOf(person, async () => {
      const context = person === ada ? adas : cats;
      return applyMessage(context, await openMessage(context, { v: 1, to: person.userId, box }));
    });
  const found = async () => (await foundGroup(ada)).dataContextId;
  const [groupId, others, trap] = [await found(), await found(), await found()];
  const terms = { groupId, role: GroupMemberRole.Reader };
  const { token } = await issueGroupLink(adas, { ...terms, mode: 'approve', uses: 1 });
  const asked = await acceptLink(cats, encodeInviteToken(token));
  await receive(ada, asked.payload);
  const [request] = await adas.rows.table.list({ direction: 'in' });
  const { payload } = await withSecretsOf(ada, () => approveRequest(adas, request!));
  const offer = await inviteDirectly(adas, { ...terms, groupId: others, userId: cat.userId });
  await receive(cat, offer.payload);
  const [offered] = await cats.rows.table.list({ groupId: others });
  const yes = await withSecretsOf(cat, () => acceptRow(cats, offered!));
  const byThief = await inviteDirectly(adas, { ...terms, groupId: trap, userId: cat.userId });
  await writeResolvedUserKey(ada.personal, rotated(cat).user);
  await writeResolvedUserKey(cat.personal, rotated(ada).user);

  await receive(ada, yes.payload);
  assert.equal((await adas.rows.get(offer.inviteId))?.status, 'accepted');

  await receive(cat, payload);
  assert.equal((await cats.rows.get(asked.inviteId))?.status, 'accepted');

  assert.deepEqual(await receive(cat, byThief.payload), { isDeferred: true });
  assert.equal(await cats.rows.table.count({ groupId: trap }), 0);
});
