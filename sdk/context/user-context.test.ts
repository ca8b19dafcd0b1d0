/*
 * Checks the life of a user context: how the singleton is set, how group contexts come and go, how
 * changes and package loads run across its stores, and that nothing holds it once it has ended.
 * The singleton test has to run first, because it expects that none is set and leaves one behind
 * for the rest of the process. The other tests make user contexts of their own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { eventually } from '../../test/support/eventually';
import { NOTES, type Note, notesMetaData } from '../../test/support/notes-table';
import { openTestUser, testUserContext } from '../../test/support/user-context';
import { authorityOf } from '../data/authority/authority';
import { PackageLoader } from '../package-loading/package-loader';
import { newid } from '../util/ids';
import { nextTurn } from '../util/timers';
import {
  getTableContainer,
  getUserContext,
  myUserId,
  setPackageLoaderFactory,
  setUserContext,
} from './current';

test('the singleton is waited for, and set once', async () => {
  assert.throws(myUserId, /before userContext singleton was initialized/);
  assert.throws(() => getTableContainer(), /singleton not yet set/);
  // Asked for before there is a singleton, so this promise has to stay open until one is set.
  const early = getUserContext();
  const userContext = await testUserContext({ isSingleton: true });
  assert.equal(await early, userContext);
  assert.throws(() => setUserContext(userContext), /Cannot set user context again/);
  const group = userContext.getDataContext(newid());
  group.setAsDefault();
  assert.equal(getTableContainer(), group.tableContainer);
});

test('group contexts are made on first use and can be removed', async () => {
  const userContext = await testUserContext();
  for (const id of [undefined, '', userContext.userId]) {
    assert.equal(userContext.getDataContext(id), userContext.userDataContext);
  }
  assert.throws(() => userContext.getDataContext('abc'), /groupId is not a valid id: abc/);
  const groupId = newid();
  const seenBySubscriber: unknown[] = [];
  // The subscriber asks for the context while the list is being announced. The context must be
  // registered by then, or this call would make a second one for the same group.
  userContext.groupIds.subscribe((ids) => {
    seenBySubscriber.push(...ids.map((id) => userContext.getDataContext(id)));
  });
  const group = userContext.getDataContext(groupId);
  assert.equal(seenBySubscriber[0], group);
  group.setAsDefault();
  // The removed group was the default, so the personal context has to take its place.
  userContext.removeGroupDataContext(groupId);
  assert.deepEqual(userContext.groupIds(), []);
  assert.equal(userContext.defaultDataContext(), userContext.userDataContext);
});

test("one subscription hears a table in all the user's stores, and in nobody else's", async () => {
  const [mine, other] = [await testUserContext(), await testUserContext()];
  const groupId = newid();
  const heard: string[] = [];
  const subscription = mine.subscribeToDataChangedAcrossAllGroups<Note>(NOTES, (change) =>
    heard.push(`${change.dataContext.dataContextId} ${change.data.dataObject.title}`),
  );
  // Both users save under the same group id, so the id alone cannot keep the foreign change out.
  const save = (userContext: typeof mine, id: string | undefined, title: string) =>
    userContext.getDataContext(id).tableContainer.getTable(notesMetaData()).save({ title });
  await save(mine, undefined, 'personal');
  await save(mine, groupId, 'shared');
  await save(other, groupId, 'foreign');
  subscription.unsubscribe();
  await save(mine, undefined, 'late');
  assert.deepEqual(heard, [`${mine.userId} personal`, `${groupId} shared`]);
});

test('other groups load their packages after the active ones; a loader is disposed once', async () => {
  const steps: string[] = [];
  const [active, other] = [newid(), newid()];
  setPackageLoaderFactory((dataContext) => {
    const loader = new PackageLoader(dataContext);
    loader.loadAllPackages = async (options) => {
      // A load that was given something to wait for waits for it, and the others take one turn.
      // The recorded order therefore shows which loads were told to wait.
      await (options?.after ?? nextTurn());
      steps.push(dataContext.groupId ?? 'personal');
    };
    loader.dispose = async () => {
      steps.push('disposed');
      throw new Error('stuck');
    };
    return loader;
  });
  const userContext = await testUserContext();
  const otherContext = userContext.getDataContext(other);
  userContext.getDataContext(active).setAsDefault();
  await Promise.all(userContext.startPackageLoads().byContext.values());
  await assert.rejects(otherContext.dispose(), /stuck/);
  // The second call gets the same failure, yet the steps hold a single 'disposed': the loader's
  // own disposal is not run again.
  await assert.rejects(otherContext.dispose(), /stuck/);
  assert.deepEqual(steps, ['personal', active, other, 'disposed']);
});

test('a user context that has ended leaves memory', async () => {
  setFlagsFromString('--expose-gc');
  // The inner function keeps the strong references in a scope that has ended, and only the weak
  // one comes out.
  const ended = await (async () => {
    const { userContext, close } = await openTestUser();
    await authorityOf(userContext.getDataContext(newid()));
    close();
    return new WeakRef(userContext);
  })();
  await eventually(() => {
    // A flag set while running does not add gc to the global object that exists already, but a new
    // context gets it.
    runInNewContext('gc()');
    // Compares first and asserts a boolean, since a failed assertion on the object itself would
    // keep it in the error and so in memory.
    assert.ok(ended.deref() === undefined);
  });
});
