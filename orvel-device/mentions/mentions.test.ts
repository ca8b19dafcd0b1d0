/*
 * Checks the search for mentionable records, the resolving of references to them, and the watch
 * that reports changes, against real tables of two groups. People, groups and tasks are made once
 * at the top and shared by the tests. Later tests add groups of their own, with titles that the
 * earlier searches do not match, so a new title with a word like milk would upset the expected
 * lists.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { MentionSearchInput } from '../../sdk/contracts/system/mentions-shape';
import { newid } from '../../sdk/util/ids';
import { sleep } from '../../sdk/util/timers';
import { eventually } from '../../test/support/eventually';
import { installTasks, type Task } from '../../test/support/mention-sources';
import { addMember, foundGroup, newIdentity, openPerson } from '../../test/support/people';
import { MentionWatch } from './mention-watch';
import { resolveMentions } from './resolve';
import { searchMentions } from './search';

const me = await openPerson('Ada Milk');
const { userContext } = me;
const [home, work] = [await foundGroup(me, 'Home'), await foundGroup(me, 'Work')];
const emile = newIdentity('Émile');
await addMember(work, emile, 20);
const watch = new MentionWatch(userContext);
watch.follow();
/**
 * Read before any tasks are installed, as the last test compares these triggers with the ones that
 * include the tasks' own.
 */
const triggersWithoutSources = watch.triggers();
after(() => {
  watch.dispose();
  me.close();
});

const task = (title: string, more?: Partial<Task>): Task => ({ taskId: newid(), title, ...more });
/**
 * Saved in both groups under one taskId, with another title at work, so that it counts as one
 * record in two places.
 */
const shared = task('Shared plan', { state: 'open', notes: '# Agreed\n- **all** of it' });
const [homeTasks, workTasks] = [await installTasks(home), await installTasks(work)];
await homeTasks.bulkSave([
  task('Milk', { state: 'done' }),
  task('Buttermilk'),
  task('Buy oat milk'),
  task('Milk the cow'),
  task('100% [done] a_b'),
  task('1000 done axb'),
  task('Позвонить Ивану'),
  task('Note: call back'),
  { ...shared },
]);
await workTasks.bulkSave([task('Order more milk'), { ...shared, title: 'Shared plan at work' }]);

const titlesFor = async (input: MentionSearchInput) =>
  (await searchMentions(userContext, input)).map(({ title }) => title);

test('a search finds words in any order and case, the best first', async () => {
  const milk = [
    'Milk the cow',
    'Ada Milk',
    'Buy oat milk',
    'Order more milk',
    'Buttermilk',
    'Milk',
  ];
  const tasks = milk.filter((title) => title !== 'Ada Milk');
  const groupId = work.dataContextId;
  // Milk comes last although it matches exactly, because it is done. With a groupId the records of
  // that group move up: 'Order more milk' goes from fourth to second. The characters % and _ stand
  // for themselves, so '100%' passes over '1000 done axb', and 'A_B' finds 'a_b' but not 'axb'.
  for (const [input, titles] of [
    [{ text: 'milk' }, milk],
    [{ text: 'milk', limit: 2 }, milk.slice(0, 2)],
    [{ text: 'milk', groupId, limit: 3 }, ['Ada Milk', 'Order more milk', 'Milk the cow']],
    [{ text: ' MILK  buy' }, ['Buy oat milk']],
    [{ text: 'milk', trigger: '@' }, ['Ada Milk']],
    [{ text: 'milk', trigger: '#' }, tasks],
    [{ text: 'milk', kinds: ['task'] }, tasks],
    [{ text: 'milk', kindFilter: 'To-dos' }, tasks],
    [{ text: '', kindFilter: 'people' }, ['Émile', 'Ada Milk']],
    [{ text: 'call', kindFilter: 'note' }, ['Note: call back']],
    [{ text: 'émile' }, ['Émile']],
    [{ text: 'иван' }, ['Позвонить Ивану']],
    [{ text: '100%' }, ['100% [done] a_b']],
    [{ text: '[DONE]%' }, []],
    [{ text: 'A_B' }, ['100% [done] a_b']],
    [{ text: "' OR 1=1 --" }, []],
    [{ text: 'Home' }, []],
    [{ text: home.dataContextId, trigger: '@' }, ['Home']],
  ] satisfies [MentionSearchInput, string[]][]) {
    assert.deepEqual(await titlesFor(input), titles, JSON.stringify(input));
  }
});

test('a record in two groups is offered once, as the nearer group has it, and resolves to both', async () => {
  const { taskId: id } = shared;
  const groupId = work.dataContextId;
  for (const text of ['plan', id]) {
    const results = await searchMentions(userContext, { text, groupId });
    const shown = results.map((one) => [
      one.title,
      one.groupName,
      one.places,
      one.done,
      one.preview,
    ]);
    assert.deepEqual(shown, [['Shared plan at work', 'Work', 2, false, 'Agreed all of it']]);
    assert.equal(results[0]?.route, `package-nav/${results[0]?.packageId}/app?task=${id}`);
  }
  const refs = [
    { kind: 'task', id },
    { kind: 'user', id },
    { kind: 'ref', id: me.userId },
    { kind: 'task', id: '$taskId' },
  ];
  // Keeps one list for each reference, in the order asked, and an unknown one gives an empty list.
  // A person's place has no group name, so its route is shown.
  const placesFor = async (nearest: boolean) =>
    (await resolveMentions(userContext, { refs, groupId, nearest })).map(({ places }) =>
      places.map((place) => place.groupName ?? place.route),
    );
  const myRoute = `identity/people/${me.userId}`;
  assert.deepEqual(await placesFor(false), [['Work', 'Home'], [], [myRoute], []]);
  assert.deepEqual(await placesFor(true), [['Work'], [], [myRoute], []]);
  const tooMany = resolveMentions(userContext, { refs: Array(201).fill(refs[0]) });
  await assert.rejects(tooMany, /Invalid mention references/);
});

// A million characters come back as the first 1000 and an ellipsis, while the state of the task is
// still read correctly.
test("a record's title is cut before it reaches the window, however long a Writer has made it", async () => {
  const tasks = await installTasks(await foundGroup(me, 'Long'));
  const { taskId: id } = await tasks.save(task('x'.repeat(1_000_000), { state: 'done' }));
  const [found] = await resolveMentions(userContext, { refs: [{ kind: 'task', id }] });
  const [place] = found?.places ?? [];
  assert.deepEqual([place?.title, place?.done], [`${'x'.repeat(1000)}…`, true]);
});

test('the best match is found in any slice of a large table, and no more than 50 are given', async () => {
  const tasks = await installTasks(await foundGroup(me, 'Large'));
  // Sorted ids make the position in the list follow the order of the keys. The four best titles
  // stand at the very start and on both sides of position 10,000, so a search that stopped at that
  // many rows would miss two of them.
  const ids = Array.from({ length: 10_002 }, newid).sort();
  const edges = [0, 9999, 10_000, 10_001];
  await tasks.bulkSave(
    ids.map((taskId, at) => ({
      taskId,
      title: edges.includes(at) ? `Hay ${at}` : `Some hay ${at}`,
    })),
  );
  const titles = await titlesFor({ text: 'hay', limit: 500 });
  assert.deepEqual([titles.slice(0, 4), titles.length], [edges.map((at) => `Hay ${at}`), 50]);
});

test('the triggers follow the sources, and a change is told for a group that came later', async () => {
  assert.deepEqual(
    [triggersWithoutSources, watch.triggers()],
    [
      ['@', '<'],
      ['@', '<', '#'],
    ],
  );
  const tasks = await installTasks(await foundGroup(me, 'Later'));
  // The count must stand still for 600 ms, more than twice the watch's shortest pause of 250 ms,
  // before it is taken. Otherwise a late report about the founding of the group could pass for the
  // one about the new task.
  const before = await eventually(async () => {
    const earlier = watch.changes();
    await sleep(600);
    assert.equal(watch.changes(), earlier, 'the changes of the founding have been told');
    return earlier;
  });
  await tasks.save(task('New'));
  await eventually(() => assert.ok(watch.changes() > before));
});
