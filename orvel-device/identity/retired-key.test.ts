/*
 * Follows two open links of one user through a key replacement: one she issued herself, and one
 * made in a second store with the same old key and synced to hers. A new identity asks to join by
 * each link, first under the old key and then under the new one, and the group's roles show who
 * got in. In between, leaveRetiredKey boxes the old key for the new one, and
 * inheritFromRetiredKeys takes it over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import type { OrvelInvite } from '../../sdk/invites/shapes';
import { createInviteToken, newInviteNonce } from '../../sdk/invites/tokens';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { inviteContextOf } from '../../test/support/invite-context';
import {
  foundGroup,
  newIdentity,
  openPerson,
  type Person,
  rotated,
  withSecretsOf,
} from '../../test/support/people';
import { SyncedStore } from '../../test/support/synced-stores';
import { inviteIdOf } from '../invites/invite-rows';
import { issueGroupLink } from '../invites/links';
import { applyMessage } from '../invites/receiving';
import { inheritFromRetiredKeys, leaveRetiredKey } from './retired-key';

test('a thief of a replaced key lets nobody in by a link that they leave on a device of its user', async () => {
  const ann = await openPerson('Ann');
  const { userId, keys } = ann;
  const { dataContextId: groupId } = await foundGroup(ann);
  const role = GroupMemberRole.Admin;
  const terms = { groupId, role, mode: 'open', uses: 'unlimited' } as const;
  const { token: own } = await issueGroupLink(inviteContextOf(ann), terms);
  // Comes before the second link is planted, because closeBroughtLinks goes by what was brought
  // since the hand-over.
  const next = rotated(ann); // on another device of hers

  const thief = await openPerson(ann, { storeId: newid() });
  const [anns, thiefs] = [
    await SyncedStore.open({ user: ann, groupId: null }),
    await SyncedStore.open({ user: thief, groupId: null }),
  ];
  await thiefs.pullFrom(anns);
  const { rows } = inviteContextOf(thief);
  const { signature: _, ...offer } = own;
  const nonce = newInviteNonce();
  // Signed with the same key as her own link, so the signature cannot tell them apart. The new
  // nonce gives it a row of its own.
  const planted = createInviteToken({ ...offer, nonce }, keys.secretKey);
  const row = (await rows.get(inviteIdOf.issued(own.nonce)))!;
  await rows.add({ ...row, inviteId: inviteIdOf.issued(nonce), nonce, token: planted });
  await anns.pullFrom(thiefs);

  const askBy = async (person: Person, token: OrvelInvite) => {
    const { publicKey, publicBoxKey, userId } = newIdentity().user;
    const sender = { publicKey, publicBoxKey, userId };
    const request = { token, requester: sender, requesterDeviceId: newid() };
    const message = { kind: 'group-join-request', ...request } as const;
    const context = inviteContextOf(person);
    await applyMessage(context, { message, sender, box: { nonce: newid() } as never });
    return userId;
  };
  const [friend, accomplice] = [await askBy(ann, own), await askBy(ann, planted)];

  const [oldPublicKey, newPublicKey] = [keys.publicKey, next.keys.publicKey];
  // Has to run before inheritFromRetiredKeys, which looks here for the old key. Were
  // `oldPublicKey` not the account's own, nothing would be left.
  await leaveRetiredKey(ann, { userId, oldPublicKey, newPublicKey, detectedAt: '' });
  const paired = await openPerson(next);
  await withSecretsOf(next, () => inheritFromRetiredKeys(paired));
  const [guest, stranger] = [await askBy(paired, own), await askBy(paired, planted)];
  const { roles } = await getGroupAuthority(paired.userContext, groupId);
  assert.deepEqual(
    [friend, accomplice, guest, stranger].map((id) => roles.get(id)),
    [role, undefined, role, undefined],
  );
});
