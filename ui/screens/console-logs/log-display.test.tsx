/*
 * Renders single rows into a real table and compares the text of their cells, covering the time
 * format, the dash for a missing source and the forms that a context can take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { render } from '../../../test/support/dom';
import { logRow } from '../../../test/support/log-rows';
import { LogDisplay } from './log-display';

async function cellTexts(members: object): Promise<string[]> {
  const { container } = await render(
    <table>
      <tbody>
        <LogDisplay log={logRow(members)} columns={[]} />
      </tbody>
    </table>,
  );
  return [...container.querySelectorAll('td')].map((cell) => cell.textContent);
}

test('a row shows midnight as hour 00, and a dash for a missing source', async () => {
  // Month 0 is January. The added 0.9 ms must be cut off rather than rounded up, hence 042 and not
  // 043.
  const timestamp = new Date(2024, 0, 5, 0, 7, 9, 42).getTime() + 0.9;
  assert.deepEqual(await cellTexts({ timestamp }), [
    '01/05 00:07:09.042',
    'log',
    'host',
    '-',
    'A line',
  ]);
});

test('a context of any form is shown and never fails its row', async () => {
  for (const [context, shown] of [
    [{ a: [1] }, '{\n  "a": [\n    1\n  ]\n}'],
    ['{"a":1}', '{\n  "a": 1\n}'],
    ['not json', '"not json"'],
  ]) {
    assert.equal((await cellTexts({ context })).at(-1), `A lineContext${shown}`);
  }
  // An object that contains itself makes a plain `JSON.stringify` throw, which would take the
  // whole row down.
  const cycle: Record<string, unknown> = { name: 'loop' };
  cycle.self = cycle;
  assert.match((await cellTexts({ context: cycle })).at(-1)!, /"name": "loop"/);
});
