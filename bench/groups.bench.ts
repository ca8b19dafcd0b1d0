/*
 * Measures how fast a device applies signed membership changes in a small and in a large group,
 * and whether the cost of a row grows with the group. Each group has a store of its own, filled
 * once with profiles and first grants; the timed rounds then change the roles of some members
 * again and again. Each timing is set against bare signature checks of the same rows, and at the
 * end the two groups are set against each other.
 */
import { createPublicKey, verify } from 'node:crypto';
import { changesToBytes } from '../orvel-device/sync/exchange/protocol';
import { groupAccessRules } from '../orvel-device/sync/group-access';
import { canonicalJSONString } from '../sdk/crypto/canonical-json';
import { getGroupAuthority } from '../sdk/data/authority/authority';
import type { GroupMember } from '../sdk/data/groups/members';
import { GroupMemberRole } from '../sdk/system/levels';
import { newid } from '../sdk/util/ids';
import {
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  signedMembership,
} from '../test/support/people';
import { forgeChange, peerAnswering, SyncedStore } from '../test/support/synced-stores';
import { medianTiming, report, type Timing, timeMs } from './measure';

const GROUP_SIZES = [1000, 5000];
const ROUNDS = 5;

const groups = [];
for (const size of GROUP_SIZES) groups.push(await groupOf(size));

// A page of 1 is the worst case: the authority changes, and is asked for again, at every row.
for (const { pageSize, rows } of [
  { pageSize: 100, rows: 1000 },
  { pageSize: 1, rows: 200 },
]) {
  const timings = groups.map((): Timing[] => []);
  // The groups take turns within a round, so a busy moment of the machine falls on both. No
  // warm-up round is dropped here; the median has to absorb a slow first one.
  for (let round = 0; round < ROUNDS; round++) {
    for (const [index, group] of groups.entries())
      timings[index]!.push(await group.regrant(rows, pageSize));
  }
  const [small, large] = timings.map(medianTiming);
  for (const [index, timing] of [small!, large!].entries()) {
    const name = `memberships in pages of ${pageSize}, ${GROUP_SIZES[index]} members`;
    report({ name, ...timing, per: [rows, 'rows'] });
  }
  const name = '  the larger group against the smaller';
  // The smaller group's time stands in the place of the bare one, so the ratio tells how much five
  // times the members cost for the same number of rows.
  report({ name, oursMs: large!.oursMs, bareMs: small!.oursMs, aim: 1.3, per: [rows, 'rows'] });
}
for (const { store } of groups) await store.close();

/** A group of that many members with their profiles, on a device that applies what it is sent. */
async function groupOf(size: number) {
  const founder = await openPerson('Founder');
  const groupId = (await foundGroup(founder)).dataContextId;
  const rules = groupAccessRules(() => founder.keys);
  const store = await SyncedStore.open({ user: founder, groupId, rules });
  const sender = { userId: founder.userId, publicKey: founder.keys.publicKey };
  const members = Array.from({ length: size }, () => newIdentity());
  // Its parity picks the role: the first grant, in the setup, makes everyone a reader, the next
  // makes writers, and so on.
  let grantCount = 0;

  async function apply(changes: unknown[], pageSize: number): Promise<void> {
    // Serves the changes in pages, with `after` as a place in this call's array: pages of 100 end
    // at 100, 200 and so on. The new device id presents a sender that the store has not met, as a
    // place reached in an earlier array would mean nothing here.
    const peer = peerAnswering({ ...sender, deviceId: newid() }, async (_name, { after }) => {
      const page = changes.slice(Number(after), Number(after) + pageSize);
      return { changes: changesToBytes(page), through: Number(after) + page.length };
    });
    await store.sync.pull(peer);
  }

  /** Gives each of them the other of two roles, in rows whose signatures nobody has checked yet. */
  async function grant(to: Identity[], pageSize: number): Promise<Timing> {
    const role = ++grantCount % 2 ? GroupMemberRole.Reader : GroupMemberRole.Writer;
    // Signing happens before the clock starts, since it is the sender's work and not that of the
    // device under test.
    const rows = to.map((member) => signedMembership(groupId, founder, member, role));
    const changes = rows.map((value) => {
      const { groupMemberId: recordId, signedAt: createdAt } = value;
      return forgeChange({ tableName: 'GroupMembers', recordId, value, createdAt });
    });
    const oursMs = await timeMs(async () => {
      await apply(changes, pageSize);
      // Asking for the authority is part of the timed work, and it proves that each row took
      // effect. A rejected row would leave the old role and stop the bench.
      const { roles } = await getGroupAuthority(founder.userContext, groupId);
      if (to.some(({ userId }) => roles.get(userId) !== role)) throw new Error('A grant was lost');
    });
    return { oursMs, bareMs: await timeBareChecks(rows, founder.keys.publicKey) };
  }

  const profiles = members.map(({ userId: recordId, user: value }) =>
    forgeChange({ tableName: 'Users', recordId, value }),
  );
  await apply(profiles, 100);
  await grant(members, 100);
  // Takes members at even steps: 200 out of 5000 are those at 0, 25, 50 and so on. The size must
  // be a multiple of the count. The 200 are also among the 1000 taken before, so they all hold the
  // same role and each grant really changes it.
  const spread = (count: number) => members.filter((_, index) => index % (size / count) === 0);
  return { store, regrant: (count: number, pageSize: number) => grant(spread(count), pageSize) };
}

/** The limit: one native signature check for each row, with the key and the bytes at hand. */
function timeBareChecks(rows: GroupMember[], publicKey: string): Promise<number> {
  const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x: publicKey } });
  // The signature covers the row without its own field, in canonical JSON. It is stored as text
  // with a prefix before a colon, and only the part after that is decoded.
  const signed = rows.map(({ signature, ...content }) => ({
    message: Buffer.from(canonicalJSONString(content)),
    signature: Buffer.from(signature.split(':')[1]!, 'base64url'),
  }));
  return timeMs(() => {
    for (const { message, signature } of signed) {
      if (!verify(null, message, key, signature)) throw new Error('The bare check fails');
    }
  });
}
