/*
 * Fills a table with 100,000 titles and times the mention search over them against one plain SQL
 * scan of the same table. Three queries range from a single match to a letter found in most
 * titles.
 */
import assert from 'node:assert/strict';
import { searchMentions } from '../orvel-device/mentions/search';
import { newid } from '../sdk/util/ids';
import { installTasks } from '../test/support/mention-sources';
import { openPerson } from '../test/support/people';
import { race, report } from './measure';

const TITLE_COUNT = 100_000;
const LIMIT = 10;
const WORDS = 'plan call order review draft budget garden invoice meeting trip'.split(' ');

const person = await openPerson();
const tasks = await installTasks(person.personal);
const wordAt = (index: number) => WORDS[Math.floor(index) % WORDS.length];
for (let start = 0; start < TITLE_COUNT; start += 5000) {
  const rows = Array.from({ length: 5000 }, (_, offset) => {
    const index = start + offset;
    // The three words change at different paces, so many pairs occur. Index 54321 gives "call the
    // order review no. 54321", the only title with that number.
    const title = `${wordAt(index)} the ${wordAt(index / 10)} ${wordAt(index / 100)} no. ${index}`;
    return { taskId: newid(), title, state: index % 3 ? 'open' : 'done' };
  });
  await tasks.bulkSave(rows);
}

for (const [name, text] of [
  ['a rare word', '54321'],
  ['two words', 'garden trip'],
  ['one letter, in most titles', 'r'],
] as const) {
  // The least that gives the best first: one scan that keeps the shortest matches.
  const patterns = text.split(' ').map((word) => `%${word}%`);
  const sql = `SELECT * FROM "${tasks.tableName}"
    WHERE ${patterns.map(() => 'title LIKE ?').join(' AND ')} ORDER BY length(title) LIMIT ${LIMIT}`;
  const bare = () => person.databaseOf().allSync(sql, patterns);
  const ours = () => searchMentions(person.userContext, { text, limit: LIMIT });
  // Compares only how many rows each side finds, at most ten, before anything is timed. A search
  // that finds too little must not win the race.
  assert.equal((await ours()).length, bare().length);
  report({
    name: `mention search in 100,000 titles: ${name}`,
    ...(await race(ours, bare, 15)),
    aim: 2,
  });
}
person.close();
