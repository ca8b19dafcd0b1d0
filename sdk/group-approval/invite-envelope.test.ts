/*
 * Sends invite messages from Alice to Bob through sealing, JSON and opening, then checks what
 * arrives and whom `verifyInviteSender` takes for the sender. The people, ids and `decline`
 * message are made once and shared by the tests. Forged envelopes are put together by hand,
 * because `sealInviteEnvelope` signs and boxes with one and the same secret key.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ZodError } from 'zod';
import { boxDataWithKeys } from '../crypto/boxes';
import { newKeys } from '../crypto/keys';
import { addSignatureToObject, signObjectWithSecretKey } from '../crypto/signatures';
import type { InviteIdentity } from '../invites/shapes';
import { createInviteToken, newInviteNonce } from '../invites/tokens';
import { newid } from '../util/ids';
import type { GroupApproval } from './approval-message';
import { openInviteEnvelope, sealInviteEnvelope, verifyInviteSender } from './invite-envelope';
import type { InviteMessage } from './invite-message';

function newPerson() {
  const { secretKey, ...keys } = newKeys();
  // The secret key stays out of `identity`, which goes into messages as it is and is compared
  // whole with the proven sender.
  const identity: InviteIdentity = { userId: newid(), ...keys };
  return { ...identity, secretKey, identity };
}

const [alice, bob, mallory] = [newPerson(), newPerson(), newPerson()];
const [inviteNonce, deviceId, groupId] = [newInviteNonce(), newid(), newid()];
const decline: InviteMessage = { kind: 'invite-decline', inviteNonce, by: alice.identity };

function approvalSeededWith(userCount: number): GroupApproval {
  const { userId, publicKey, publicBoxKey, secretKey } = alice;
  const group = { groupId, name: 'Team', description: '', founderUserId: userId };
  const membership = { groupMemberId: newid(), groupId, userId: bob.userId, role: 40 } as const;
  const user = { userId, name: 'Alice', publicKey, publicBoxKey };
  return {
    kind: 'group-approval',
    group: addSignatureToObject({ ...group, publicKey, publicBoxKey }, secretKey),
    membership: addSignatureToObject(membership, secretKey),
    seed: { groupMembers: [], users: Array(userCount).fill(user), devices: [] },
    approver: alice.identity,
    approverDeviceId: deviceId,
    boxedSecret: boxDataWithKeys('group secret', bob.publicBoxKey, secretKey),
  };
}

test('every kind of message arrives whole, with its sender proven', () => {
  const expiresAt = '2999-01-01T00:00:00Z';
  const token = createInviteToken(
    { type: 'contact', inviter: bob.identity, expiresAt, nonce: inviteNonce, epoch: 0, uses: 1 },
    bob.secretKey,
  );
  const from = alice.identity;
  const messages: InviteMessage[] = [
    {
      kind: 'contact-reply',
      inviteNonce,
      inviteEpoch: 0,
      responder: from,
      responderDeviceId: deviceId,
    },
    { kind: 'group-join-request', token, requester: from, requesterDeviceId: deviceId },
    { kind: 'invite-accepted', inviteNonce, groupId: undefined, by: from, byDeviceId: deviceId },
    approvalSeededWith(20),
    decline,
  ];
  for (const message of messages) {
    const sent = JSON.stringify(sealInviteEnvelope(message, alice, bob));
    const opened = openInviteEnvelope(JSON.parse(sent), bob);
    // Strict equality tells `groupId: undefined` from a missing key, so the field has to survive
    // inside the box, where JSON does not reach it.
    assert.deepEqual(opened.message, message);
    assert.deepEqual(verifyInviteSender(opened), from);
  }
  // One profile more than the 20 that passed above. The message is parsed before it is signed, so
  // the sender gets the error and nothing is boxed.
  assert.throws(() => sealInviteEnvelope(approvalSeededWith(21), alice, bob), ZodError);
});

test('an envelope opens for its addressee only', () => {
  const envelope = sealInviteEnvelope(decline, alice, bob);
  assert.throws(() => openInviteEnvelope(envelope, mallory), /addressed to a different user/);
  // `to` lies outside the box and can be rewritten. The addressee check then passes, but the box
  // was made for Bob's key and does not open with Mallory's.
  const readdressed = { ...envelope, to: mallory.userId };
  assert.throws(() => openInviteEnvelope(readdressed, mallory), /verification failed/);
});

test("nobody passes a message off as another's", () => {
  // The key that boxes is chosen apart from the one that signed. Boxing happens at once; only
  // opening and verifying wait for `assert.throws`.
  const receive = (signed: unknown, boxer: { secretKey: string }) => {
    const box = boxDataWithKeys(signed, bob.publicBoxKey, boxer.secretKey);
    return () => verifyInviteSender(openInviteEnvelope({ v: 1, to: bob.userId, box }, bob));
  };
  const byAlice = signObjectWithSecretKey(decline, alice.secretKey);
  const withOwnBoxKey = {
    ...decline,
    by: { ...alice.identity, publicBoxKey: mallory.publicBoxKey },
  };
  const byMallory = signObjectWithSecretKey(withOwnBoxKey, mallory.secretKey);
  // The box key named is the one used, but the signature is by Mallory's key while the message
  // names Alice's.
  assert.throws(receive(byMallory, mallory), /not sent by the identity it names/);
  // Here the signature is truly Alice's, and only the box key gives the sender away.
  assert.throws(receive(byAlice, mallory), /not sent by the identity it names/);
  // Both named keys would match now, so the signature over the changed contents is all that stops
  // it.
  const altered = { ...byAlice, contents: withOwnBoxKey };
  assert.throws(receive(altered, mallory), /Signature verification failed/);
});
