/*
 * Checks which store answers when several know the same user, and whose trust level comes with the
 * answer. `usersCursor` walks over all users and lets personal trust win, while `getUserById`
 * takes the row and the trust from one store. The tests share a setup of four stores, and make one
 * of them unreadable to see that the search goes on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addMember, foundGroup, newIdentity, openPerson } from '../../../test/support/people';
import type { DataContext } from '../../context/data-context';
import { GroupMemberRole, TrustLevel } from '../../system/levels';
import { newid } from '../../util/ids';
import { getUserById, type UserLookupOptions, usersCursor } from './lookup';
import { setUserTrustLevel, UserTrustLevels } from './trust-levels';
import { Users } from './users';

const { Unknown, Known, Trusted, Untrusted, Self } = TrustLevel;

/**
 * Saves the same ids under a different name in each store, so the name in a result tells which row
 * was chosen. The levels differ as well, which shows where the trust came from.
 */
async function fourStores() {
  const { userContext, personal } = await openPerson('me');
  const newGroup = () => userContext.getDataContext(newid());
  const [current, second, third] = [newGroup(), newGroup(), newGroup()];
  const [everywhere, contact, far] = [newid(), newid(), newid()];
  const rows: [DataContext, string, string, TrustLevel?][] = [
    [current, everywhere, 'everywhere', Trusted],
    [personal, everywhere, 'everywhere, personal', Untrusted],
    [second, everywhere, 'everywhere, second'],
    [personal, contact, 'contact'],
    [third, contact, 'contact, third', Trusted],
    [second, far, 'far', Known],
    [third, far, 'far, third', Trusted],
  ];
  for (const [store, userId, name, level] of rows) {
    await Users(store).save({ userId, name, publicKey: '', publicBoxKey: '' });
    // Entries without a level get no trust row, so the tests also cover a user whose trust was
    // never set.
    if (level) await setUserTrustLevel(userId, level, store);
  }
  return { current, second, everywhere, far };
}

test('the cursor gives each user once, from the nearest store, with personal trust first', async () => {
  const { current } = await fourStores();
  async function walk(options: UserLookupOptions, filter = {}) {
    const found: Record<string, unknown> = {};
    for await (const user of usersCursor(filter, { currentDataContext: current, ...options })) {
      // Keyed by name, so a second row of the same user from another store would show up as an
      // extra entry.
      found[user.name] = [user.source, user.trustLevel];
    }
    return found;
  }
  // 'everywhere' comes from the current store, yet with the personal Untrusted instead of the
  // Trusted saved beside it. 'contact' stays Unknown although the third store trusts them.
  assert.deepEqual(await walk({}), {
    everywhere: ['currentDataContext', Untrusted],
    me: ['userDataContext', Self],
    contact: ['userDataContext', Unknown],
    far: ['otherDataContexts', Known],
  });
  // The filter skips the row in the second store, but the level is still Known from there, not
  // Trusted from the third: row and trust are looked up apart.
  assert.deepEqual(await walk({}, { name: 'far, third' }), {
    'far, third': ['otherDataContexts', Known],
  });
  const currentOnly = { includeUserDataContext: false, includeOtherDataContexts: false };
  assert.deepEqual(await walk({ ...currentOnly, includeTrustLevel: false }), {
    everywhere: ['currentDataContext', undefined],
  });
  assert.deepEqual(await walk({ ...currentOnly, includeCurrentDataContext: false }), {});
});

test('a group that cannot be read hides nobody whom another group knows', async (t) => {
  const { current, second } = await fourStores();
  const fail = () => Promise.reject(new Error('unreadable'));
  // Trust is made unreadable too, so the level must come from the third store: Trusted, where the
  // second would have given Known.
  for (const table of [Users(second), UserTrustLevels(second)]) {
    for (const method of ['get', 'list'] as const) t.mock.method(table, method, fail);
  }
  const found: unknown[] = [];
  for await (const { name, trustLevel } of usersCursor({}, { currentDataContext: current })) {
    found.push([name, trustLevel]);
  }
  assert.deepEqual(found.at(-1), ['far, third', Trusted]);
});

test('one user is found in the first readable store that has them, with its trust', async (t) => {
  const { current, second, everywhere, far } = await fourStores();
  async function find(userId: string) {
    const user = await getUserById(userId, { currentDataContext: current });
    return user && [user.name, user.source, user.trustLevel];
  }
  // Trusted is the current store's own level; the cursor would report the personal Untrusted for
  // the same user.
  assert.deepEqual(await find(everywhere), ['everywhere', 'currentDataContext', Trusted]);
  assert.equal(await find(newid()), undefined);
  t.mock.method(Users(second), 'get', () => Promise.reject(new Error('unreadable')));
  assert.deepEqual(await find(far), ['far, third', 'otherDataContexts', Trusted]);
});

test('a name that somebody made up in one group hides no member of another', async () => {
  const me = await openPerson('me');
  const ann = newIdentity('Ann');
  // The planted group is founded first, so a search that went by order alone could answer
  // 'Impostor'. Ann is a member only of the other group, and that must count for more than a bare
  // profile.
  const [planted, theirs] = [await foundGroup(me), await foundGroup(me)];
  await Users(planted).save({ ...newIdentity('Impostor', ann.userId).user });
  await addMember(theirs, ann, GroupMemberRole.Reader);
  assert.equal((await getUserById(ann.userId, { currentDataContext: me.personal }))?.name, 'Ann');
});
