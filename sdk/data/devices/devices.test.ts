/*
 * Checks the signed statements about devices, the rule that keeps the newest reachability, and the
 * limits and defaults of several tables. The first two tests call plain functions on one shared,
 * correctly signed device and vary a copy of it for each case. The last one saves rows through a
 * test user's data context and reads them back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testUserContext } from '../../../test/support/user-context';
import { newKeys } from '../../crypto/keys';
import { addSignatureToObject } from '../../crypto/signatures';
import { TrustLevel } from '../../system/levels';
import { newid } from '../../util/ids';
import { type Invite, Invites } from '../invites';
import { LocalFolderFiles } from '../packages/local-folders';
import { PeerTypes } from '../peer-types';
import {
  Devices,
  isDeviceOwnerSigned,
  isDeviceReachabilitySigned,
  retainDeviceReachability,
} from './devices';

const { secretKey, publicKey } = newKeys();
/**
 * The signing helper yields the key and the signature joined by a colon. Rows hold only the second
 * part, as the check puts the owner's key in front again.
 */
const sign = (statement: object) =>
  addSignatureToObject(statement, secretKey).signature.split(':')[1]!;
const [deviceId, userId] = [newid(), newid()];
/**
 * The time 5 is the middle value: the cases below use 4 for an older statement and 6 for a newer
 * one.
 */
const reach = { addresses: ['http://10.0.0.2:3333'], protocols: ['ws'], updatedAt: 5 };
const reachability = {
  ...reach,
  signature: sign({ purpose: 'orvel-device-reachability', deviceId, ...reach }),
};
const device = {
  deviceId,
  userId,
  firstSeen: new Date(1),
  lastSeen: new Date(2),
  trustLevel: TrustLevel.Known,
  ownerSignature: sign({ purpose: 'orvel-device-owner', deviceId, userId }),
  reachability,
};

test("only the owner's own unchanged statements verify", () => {
  const verdicts = (change: object, key: string | undefined) =>
    [isDeviceOwnerSigned, isDeviceReachabilitySigned].map((check) =>
      check({ ...device, ...change }, key),
    );
  assert.deepEqual(verdicts({}, publicKey), [true, true]);
  assert.deepEqual(verdicts({}, undefined), [false, false]);
  assert.deepEqual(verdicts({}, newKeys().publicKey), [false, false]);
  assert.deepEqual(verdicts({ deviceId: newid() }, publicKey), [false, false]);
  // Only the owner statement contains the user id, so a changed user breaks that one and leaves
  // the reachability valid. The device id is in both, which is why changing it above fails both.
  assert.deepEqual(verdicts({ userId: newid() }, publicKey), [false, true]);
  assert.deepEqual(verdicts({ reachability: { ...reachability, addresses: [] } }, publicKey), [
    true,
    false,
  ]);
  assert.deepEqual(verdicts({ ownerSignature: undefined, reachability: undefined }, publicKey), [
    false,
    false,
  ]);
});

test('the newest reachability is retained, unless the device has passed to another user', () => {
  // Its signature was made for time 5 and no longer fits, which does not matter here because
  // retaining compares times and verifies nothing.
  const newer = { ...reachability, updatedAt: 6 };
  // Each case pairs a change to the incoming row with the reachability expected afterwards. With
  // equal times but another signature the stored one wins, since only a strictly later time
  // replaces it.
  const cases = [
    [{ reachability: undefined }, reachability],
    [{ reachability: { ...reachability, updatedAt: 4 } }, reachability],
    [{ reachability: { ...reachability, signature: 'other' } }, reachability],
    [{ reachability: newer }, newer],
    [{ reachability: undefined, userId: newid() }, undefined],
  ] as const;
  for (const [change, expected] of cases) {
    // The new name shows that the other incoming fields come through even when the stored
    // reachability is put back.
    const incoming = { ...device, ...change, name: 'New' };
    assert.deepEqual(retainDeviceReachability(device, incoming), {
      ...incoming,
      reachability: expected,
    });
  }
});

test('the tables keep their rows, fill in defaults and hold their limits', async () => {
  const store = (await testUserContext()).userDataContext;
  await Devices(store).save(device);
  assert.deepEqual((await Devices(store).get(deviceId))?.reachability, reachability);
  // Each value is one above its limit: 17 addresses for 16, 257 characters for 256, and 9
  // protocols for 8.
  const overLimits = [
    { addresses: Array(17).fill('a') },
    { addresses: ['a'.repeat(257)] },
    { protocols: Array(9).fill('a') },
  ];
  for (const over of overLimits) {
    await assert.rejects(
      Devices(store).save({
        ...device,
        deviceId: newid(),
        reachability: { ...reachability, ...over },
      }),
    );
  }
  await assert.rejects(Devices(store).save({ ...device, name: 'n'.repeat(129) }));

  // The cast is needed because status and createdAt are left out on purpose, to see them filled in
  // on saving.
  const invite = {
    inviteId: newid(),
    direction: 'in',
    type: 'group',
    mode: 'open',
    epoch: 0,
    expiresAt: new Date(),
  } as Invite;
  await Invites(store).save(invite);
  const stored = await Invites(store).get(invite.inviteId);
  assert.deepEqual([stored?.status, stored?.createdAt instanceof Date], ['pending', true]);
  for (const wrong of [{ nonce: 'n'.repeat(21) }, { epoch: -1 }, { epoch: 1.5 }]) {
    await assert.rejects(Invites(store).save({ ...invite, ...wrong }));
  }

  const file = {
    grantId: newid(),
    relPath: 'a',
    size: 1,
    mtimeMs: 1,
    inode: '1',
    blocks: [{ hash: 'h', size: 1 }],
  };
  await LocalFolderFiles(store).save({ ...file, fileIndexId: newid() });
  // The second row has a fresh fileIndexId, so the uniqueness error must come from the values it
  // shares with the first, not from that id.
  await assert.rejects(LocalFolderFiles(store).save({ ...file, fileIndexId: newid() }), /UNIQUE/);

  const { peerTypeId } = await PeerTypes(store).save({
    peerTypeId: newid(),
    name: 'T',
    schema: { type: 'none', fields: [] },
  });
  assert.deepEqual((await PeerTypes(store).get(peerTypeId))?.schema, { type: 'none', fields: [] });
});
