/*
 * Rates made-up devices through `getTrustLevelFn` and reads the stores back, since a rating both
 * answers a level and may write notes. A test opens a person, turns identities into devices,
 * prepares personal or group rows where the case needs them, and calls `rate`, often several
 * times. The order of those calls matters: what an earlier device left in the store decides how a
 * later one under the same id is treated.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captureConsole } from '../../test/support/console';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  type Person,
  rotated,
} from '../../test/support/people';
import { newKeys } from '../crypto/keys';
import { signObjectWithSecretKey } from '../crypto/signatures';
import { getUserAccessLevel } from '../data/authority/authority';
import type { DeviceInfo } from '../data/devices/device-records';
import { Devices, deviceOwnerStatement } from '../data/devices/devices';
import { UserTrustLevels } from '../data/users/trust-levels';
import { Users } from '../data/users/users';
import { AccessLevel, GroupMemberRole, TrustLevel } from '../system/levels';
import { newid } from '../util/ids';
import { getTrustLevelFn, NOTES_A_DAY } from './trust';

const { Malicious, Untrusted, Unknown, NewDevice, Known, Trusted } = TrustLevel;
const HOUR_MS = 3_600_000;

function deviceOf({ userId, keys: { publicKey, publicBoxKey } }: Identity): DeviceInfo {
  return { userId, deviceId: newid(), publicKey, publicBoxKey };
}

function rate(me: Person, remote: DeviceInfo, serverUrl?: string) {
  return getTrustLevelFn(me.user, serverUrl, me.userContext)(remote, true);
}

async function meet(
  me: Person,
  { deviceId, userId }: DeviceInfo,
  hoursAgo: number,
  trustLevel: TrustLevel,
) {
  // The age of a device is counted from `firstSeen`, so setting that back makes a device old
  // without touching the clock.
  const firstSeen = new Date(Date.now() - hoursAgo * HOUR_MS);
  await Devices(me.personal).save({ deviceId, userId, firstSeen, lastSeen: firstSeen, trustLevel });
}

test("a device's level follows from whose it is, its age and what the user has set", async (t) => {
  captureConsole(t);
  const me = await openPerson();
  // An own device is settled after 48 hours and its stored level has no say: at 47 hours a stored
  // Untrusted becomes NewDevice. Another's device is Known after 168 hours, so 100 fall short and
  // 169 suffice. Trusted after one hour needs both the device and its user at Trusted; otherwise
  // age decides. A level below Unknown on either side outweighs even 900 hours.
  const cases = [
    { own: true, hours: 48.1, stored: NewDevice, expected: Trusted },
    { own: true, hours: 47, stored: Untrusted, expected: NewDevice },
    { hours: 100, stored: Unknown, expected: NewDevice },
    { hours: 169, stored: NewDevice, expected: Known },
    { hours: 1, stored: Trusted, user: Trusted, expected: Trusted },
    { hours: 1, stored: NewDevice, user: Trusted, expected: NewDevice },
    { hours: 900, stored: Malicious, expected: Malicious },
    { hours: 900, stored: Known, user: Untrusted, expected: Untrusted },
  ];
  for (const { own, hours, stored, user, expected } of cases) {
    const remote = { ...deviceOf(own ? me : newIdentity()), deviceName: 'Laptop' };
    await meet(me, remote, hours, stored);
    if (user) await UserTrustLevels(me.personal).save({ userId: remote.userId, trustLevel: user });
    assert.equal(await rate(me, remote), expected);
    const row = await Devices(me.personal).get(remote.deviceId);
    // A refusal returns before anything is saved, so the row keeps its stored level and gets no
    // reported name.
    assert.deepEqual(
      [row?.trustLevel, row?.reportedName],
      expected < 0 ? [stored, undefined] : [expected, 'Laptop'],
    );
  }
});

test('a stranger is noted under the best name at hand', async () => {
  const me = await openPerson();
  for (const [userName, serverUrl] of [['Bo', 'ws://a'], [undefined, 'ws://a'], []]) {
    const remote = { ...deviceOf(newIdentity()), userName };
    assert.equal(await rate(me, remote, serverUrl), NewDevice);
    const user = await Users(me.personal).get(remote.userId);
    // The rating cuts the user id at position 20 while this takes the last five characters, which
    // is the same for ids of 25 characters.
    const name = userName ?? serverUrl ?? `Unnamed_${remote.userId.slice(-5)}`;
    assert.deepEqual([user?.name, user?.publicKey], [name, remote.publicKey]);
    assert.equal((await Devices(me.personal).get(remote.deviceId))?.serverUrl, serverUrl);
  }
});

test('a flood of made-up strangers is not all noted, and hides nobody who is known', async () => {
  const [me, member] = [await openPerson(), newIdentity()];
  await addMember(await foundGroup(me), member, GroupMemberRole.Reader);
  const { publicKey, publicBoxKey } = newKeys();
  // Strangers draw on one allowance together, so the last ten of these 510 are still rated
  // NewDevice but leave no row. The member draws on a separate one and is noted even now, which
  // makes 501 rows.
  for (let count = 0; count < NOTES_A_DAY + 10; count++) {
    const madeUp = { userId: newid(), deviceId: newid(), publicKey, publicBoxKey };
    assert.equal(await rate(me, madeUp), NewDevice);
  }
  const known = deviceOf(member);
  await rate(me, known);
  assert.equal(await Devices(me.personal).count(), NOTES_A_DAY + 1);
  assert.ok(await Devices(me.personal).get(known.deviceId));
});

test("another's id or key is untrusted, and changes no row", async (t) => {
  captureConsole(t);
  const me = await openPerson();
  const known = deviceOf(newIdentity());
  await rate(me, known);
  // Without this rating the known user would be a mere stranger, and the third impostor, with both
  // keys changed, would be let in as a rival.
  await UserTrustLevels(me.personal).save({ userId: known.userId, trustLevel: Known });
  const rows = () => Promise.all([Devices(me.personal).list(), Users(me.personal).list()]);
  const before = await rows();
  const { publicKey, publicBoxKey } = newKeys();
  // The first shows a known device id under another user. The next two show the known user with a
  // wrong box key, then with both keys wrong, and the last two do the same with one's own user id.
  const impostors = [
    { ...deviceOf(newIdentity()), deviceId: known.deviceId },
    { ...known, publicBoxKey },
    { ...known, publicKey, publicBoxKey },
    { ...deviceOf(me), publicBoxKey },
    { ...deviceOf(me), publicKey, publicBoxKey },
  ];
  for (const impostor of impostors) assert.equal(await rate(me, impostor), Untrusted);
  assert.deepEqual(await rows(), before);
});

test("a device is its own user's, or that of the member who has claimed it, whoever came first under its id", async (t) => {
  captureConsole(t);
  const [me, member] = [await openPerson(), newIdentity()];
  const own = deviceOf(me);
  // A stranger takes the id first. The rating of an own device disregards a row of another user
  // and starts a new one in its place.
  await rate(me, { ...deviceOf(newIdentity()), deviceId: own.deviceId });
  assert.equal(await rate(me, own), NewDevice);
  assert.equal((await Devices(me.personal).get(own.deviceId))?.userId, me.userId);

  const group = await foundGroup(me);
  await addMember(group, member, GroupMemberRole.Writer);
  const real = deviceOf(member);
  const { signature } = signObjectWithSecretKey(deviceOwnerStatement(real), member.keys.secretKey);
  const seen = { firstSeen: new Date(), lastSeen: new Date(), trustLevel: NewDevice };
  const { deviceId, userId } = real;
  assert.equal(await rate(me, { ...deviceOf(newIdentity()), deviceId }), NewDevice);
  assert.equal(await rate(me, real), NewDevice);
  assert.equal((await Devices(me.personal).get(deviceId))?.userId, userId);
  await Devices(group).save({ deviceId, userId, ...seen, ownerSignature: signature });
  assert.equal(await rate(me, real), NewDevice);
  // By now the id is the member's by note and by a signed claim in the group, so a stranger like
  // the one let in above is refused.
  assert.equal(await rate(me, { ...deviceOf(newIdentity()), deviceId }), Untrusted);
});

test('a user known only from groups is rated as low as any of them rates that user', async () => {
  const me = await openPerson();
  const other = newIdentity();
  for (const trustLevel of [Known, Untrusted]) {
    const group = me.userContext.getDataContext(newid());
    await Users(group).save(other.user);
    await UserTrustLevels(group).save({ userId: other.userId, trustLevel });
  }
  // Nobody was made a member of these groups, so the low rating is not lifted to Unknown. As the
  // groups already hold a profile, none is written to the personal store.
  assert.equal(await rate(me, deviceOf(other)), Untrusted);
  assert.equal(await Users(me.personal).get(other.userId), undefined);
});

test('whatever others write of a fellow member in a group, that member is let in', async () => {
  const [me, member] = [await openPerson(), newIdentity()];
  const [trap, shared] = [await foundGroup(me), await foundGroup(me)];
  const impostor = newIdentity('Impostor', member.userId);
  await Users(trap).save(impostor.user);
  await addMember(shared, member, GroupMemberRole.Reader);
  for (const group of [trap, shared]) {
    await UserTrustLevels(group).save({ userId: member.userId, trustLevel: Malicious });
  }
  assert.equal(await rate(me, deviceOf(impostor)), Untrusted);
  // Both groups say Malicious, which is lifted to Unknown for a member. That is still lower than
  // the NewDevice the device has earned, so Unknown is the answer.
  assert.equal(await rate(me, deviceOf(member)), Unknown);
});

test('a group lets in a member whose new key only another group knows yet', async () => {
  const [me, former] = [await openPerson(), newIdentity()];
  const member = rotated(former);
  const [first, second] = [await foundGroup(me), await foundGroup(me)];
  await addMember(first, former, GroupMemberRole.Writer);
  await addMember(second, member, GroupMemberRole.Reader);
  const { userId, keys } = member;
  assert.equal(await rate(me, deviceOf(member)), NewDevice);
  // The rating is the only step since the members were added, so it must have carried the new key
  // into the first group, where the old role still applies.
  assert.equal(await getUserAccessLevel(first, userId, keys.publicKey), AccessLevel.Writer);
});

test('a false profile keeps nobody out whom neither the user nor a group vouches for', async () => {
  const [me, bob] = [await openPerson(), newIdentity('Bob')];
  const impostor = newIdentity('Bob', bob.userId);
  await rate(me, deviceOf(impostor));
  assert.equal(await rate(me, deviceOf(bob)), NewDevice);
  // Bob was let in as a rival without a note, so the profile that came first keeps its place.
  assert.equal((await Users(me.personal).get(bob.userId))?.publicKey, impostor.keys.publicKey);
  const device = deviceOf(bob);
  await rate(me, { ...deviceOf(impostor), deviceId: device.deviceId });
  assert.equal(await rate(me, device), NewDevice);

  await Users(me.personal).delete(bob.userId);
  // A profile that is merely saved in a group, with no membership behind it, does not bind the
  // user id to its key.
  await Users(await foundGroup(me)).save(impostor.user);
  assert.equal(await rate(me, deviceOf(bob)), NewDevice);
});

test('one damaged group store does not shut out the members of another', async (t) => {
  const [me, member] = [await openPerson(), newIdentity()];
  const [damaged, healthy] = [await foundGroup(me), await foundGroup(me)];
  await addMember(healthy, member, GroupMemberRole.Reader);
  // This takes effect only as long as `Users` answers the same object for the same context.
  t.mock.method(Users(damaged), 'get', () => Promise.reject(new Error('malformed')));
  assert.equal(await rate(me, deviceOf(member)), NewDevice);
  assert.equal(await rate(me, deviceOf(newIdentity('Impostor', member.userId))), Untrusted);
});
