/*
 * Checks, on a fake colour terminal, that control characters in logged text are replaced whether
 * they come through the console or a direct write.
 */
import assert from 'node:assert/strict';
import { Console } from 'node:console';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { keepTerminalPlain } from './plain-terminal';

test("nobody's words command the terminal, and other processes keep their coloured names", () => {
  const terminal = Object.assign(new PassThrough(), { isTTY: true, getColorDepth: () => 8 });
  keepTerminalPlain(terminal as unknown as NodeJS.WriteStream);
  const console = new Console(terminal);
  const attack = '\u001b]0;owned\u0007\u001b[31mé\u009b2J\rx';
  console.log(attack);
  console.error('Error handling %s', attack, new Error(attack), { attack });
  terminal.write(Buffer.from(attack));
  console.log('\u001b[36m[ui]\u001b[0m', `${attack}\n`, 'next\tline');
  const written = String(terminal.read());
  // Newlines and tabs are exempt. The two escapes that remain are those around the [ui] name,
  // which matches PROCESS_NAME and passes unchanged.
  assert.deepEqual(written.match(/\p{Cc}(?<![\n\t])/gu), ['\u001b', '\u001b']);
  assert.ok(written.endsWith('\u001b[36m[ui]\u001b[0m �]0;owned��[31mé�2J�x\n next\tline\n'));
});
