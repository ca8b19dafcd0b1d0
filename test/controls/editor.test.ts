/*
 * Drives a markdown editor, a read-only view of the same markdown and a schema editor in a browser
 * page, and checks what they show, store and tell their owner. A test mounts a control with a set
 * of props, acts through keys, clicks or the page's `probe` object, and then compares the
 * markdown, the visible text or the calls that were told. One person and two tasks are saved
 * before the first test and shared by those that follow. The tests therefore depend on their
 * order: the one about chips that follow their records deletes the task "Buy [oat] milk", which
 * earlier tests still look up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { configureHostShell, type HostShellHooks } from '../../orvel-device/contracts/host-shell';
import { PeerTypes } from '../../sdk/data/peer-types';
import { Users } from '../../sdk/data/users/users';
import { newid } from '../../sdk/util/ids';
import { installTasks } from '../support/mention-sources';
import { peerCommands } from '../support/peer-commands';
import { newIdentity } from '../support/people';
import { type SeededRandom, seededRandom, seedsToRun } from '../support/seeded-random';
import {
  dialogs,
  expectEqual,
  expectFocus,
  expectTexts,
  expectTold,
  find,
  host,
  inspect,
  page,
  passTime,
  press,
  show,
  userContext,
} from './stage';

/**
 * The person must be stored before a test runs, since chips and the picker look the name up by id.
 * The constant built from her id is the form in which the editor writes a mention: a link whose
 * address carries kind and id.
 */
const ada = newIdentity('Ada Lovelace');
await Users(userContext.userDataContext).save(ada.user);
const ADA = `[Ada Lovelace](orvel://user/${ada.userId})`;

/**
 * A second data context beside the personal one, so that one record can exist in two places.
 */
const work = userContext.getDataContext(await peerCommands.createGroup('Work'));
const [tasks, workTasks] = [
  await installTasks(userContext.userDataContext),
  await installTasks(work),
];
const milk = {
  taskId: newid(),
  title: 'Buy [oat] milk',
  state: 'open',
  notes: 'From the **corner** shop',
};
/**
 * This task is saved under the same id in both contexts. That is what makes the preview say "2
 * places" and the chip ask "Which one?"; the milk task is in the personal context alone and opens
 * no such question.
 */
const plan = { taskId: newid(), title: 'Buy a plan', state: 'done' };
await tasks.bulkSave([milk, plan]);
await workTasks.save({ ...plan });
/**
 * The brackets of the title are escaped, because a bare one could be taken for part of the link's
 * own syntax.
 */
const MILK = `[Buy \\[oat\\] milk](orvel://task/${milk.taskId})`;

/** A chip is not underlined, and what is done is faded. */
const CHIP_FINDINGS = ['link-in-text-block', 'color-contrast'];

const text = find('textbox', 'Text');
const options = find('option');
const type = (typed: string) => page.keyboard.type(typed);
const expectMarkdown = (markdown: string) =>
  expectEqual(() => page.evaluate('probe.markdown()'), markdown);
/**
 * Stringifying turns the text into a valid script literal, so quotes, backslashes and line breaks
 * reach the page unchanged.
 */
const setMarkdown = (markdown: string) =>
  page.evaluate(`probe.markdown(${JSON.stringify(markdown)})`);

/**
 * Waits for the focus because the keyboard helpers type into whatever has it; keys sent earlier
 * would be lost. The props come after autoFocus and can override it.
 */
async function edit(props: Parameters<typeof show<'Editor'>>[1] = {}): Promise<void> {
  await show('Editor', { autoFocus: true, ...props });
  await expectFocus(text);
}

/** The editor learns of a caret that the browser has moved only from a later event. */
async function moveCaret(...keys: string[]): Promise<void> {
  for (const key of keys) {
    // The listener has to be in place before the key is pressed, or the event could be missed. The
    // timeout lets the page's other listeners for the same event run first. The closing 0 keeps
    // the promise from being the script's result, which evaluate would wait for although the key
    // is still to come. A key that leaves the caret where it is would never resolve it.
    await page.evaluate(`window.moved = new Promise((resolve) =>
      document.addEventListener('selectionchange', () => setTimeout(resolve), { once: true })); 0`);
    await press(key);
    await page.evaluate('moved');
  }
}

/** What React leaves for a free moment has to wait meanwhile, as it does on a busy machine. */
const whileReactWaits = (act: () => Promise<void>) =>
  whileHeldBack('MessagePort.prototype', 'postMessage', act);
/** So does a search, which begins after a pause in the typing. */
const whileTimersWait = (act: () => Promise<void>) => whileHeldBack('window', 'setTimeout', act);

/**
 * Swaps a function of the page for one that only queues its calls, runs the act, and then makes
 * the queued calls in their order. The release function is named after the held one, so holds on
 * two different functions can be nested. The outer braces keep the constants local, so the script
 * can run again on the same page. Do not use moveCaret while timers are held: its promise is
 * resolved by setTimeout.
 */
async function whileHeldBack(owner: string, name: string, act: () => Promise<void>): Promise<void> {
  await page.evaluate(`{
    const original = ${owner}.${name};
    const held = [];
    ${owner}.${name} = function (...given) {
      held.push(() => original.apply(this, given));
    };
    window.letGoOf_${name} = () => {
      ${owner}.${name} = original;
      for (const call of held) call();
    };
  }`);
  await act();
  // The real function is put back before the queue runs, so whatever those calls schedule in turn
  // goes straight through.
  await page.evaluate(`letGoOf_${name}()`);
}

/**
 * Sends the editor a paste event that carries only HTML. A browser inserts nothing for an event
 * made by script, so what appears afterwards is the editor's own import. The HTML is handed over
 * as an argument because the callback runs in the page and cannot see variables of the test.
 */
function paste(html: string): Promise<void> {
  return text.evaluate((element, html) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/html', html);
    element.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    );
  }, html);
}

test('markdown is read and written back unchanged, or in its one written form', async () => {
  // A case with one entry must come back exactly as it was read; a second entry gives the form it
  // is written in. For example, "* a" with a nested "+ b" comes back with "-" for both marks and
  // four spaces before the inner one.
  const cases: [read: string, written?: string][] = [
    [`Hi ${ADA}, **bold** *it* ~~gone~~ \`a_b\`\n\n\n> one\n> two\n\`\`\`js\nx_y\n\`\`\``],
    [`[a] then ${MILK} and [site](https://a.org/x_y)`],
    ['# not a heading'],
    [
      '**Note:** use **the `x` flag** of D:\\\\**dir** in C:\\dir\\\nand E:\\\\[dir](https://a.org) or F:\\',
    ],
    ['**see https://a.org/b.** and *https://a.org.* **[1]** [site](https://a.org)'],
    ['`` `a` `` ` ``` ` and\n`a``b`'],
    ['*a* `b` **c `d` *e*** ~~`f`~~ and ***g `h`***'],
    ['3. three\n4. four\n    - inner\n    - [x] ticked\n5. five'],
    ['run `curl https://a.org/x_y -o z` or **`www.b.org`** ` ` ~~https://c.org/~d_e~~'],
    ['9. a\n    - inner\n10. b\n    if x:\n        y\n    \n    z'],
    [
      'http://a.b.com/c_d and www.b.org/__init__.py (https://c.org/~e_f) **http://d.org/_g_** a_b@c.org',
    ],
    ['[x](orvel://user/%E0) <@user:Ada_L:>'],
    ['![[IMG_2034_a.jpg]] #to_do 読_む *a_b* \\_c\\_'],
    ['```js\r\na_b\r\n```\r\n# **c**\r\n* d', '```js\na_b\n```\n# **c**\n- d'],
    [String.raw`\\\server\share \&#65;`],
    ['[x] a\n- [ ] b\n\t[X] c', '- [x] a\n- [ ] b\n    - [ ] c'],
    [`- a\n${' '.repeat(8000)}- b\n${' '.repeat(8000)}[x] c`],
    ['* a\n  + b', '- a\n    - b'],
    [`<@User:Ada_Lovelace:${ada.userId}>!`, `${ADA}!`],
  ];
  for (const [read, written = read] of cases) {
    await edit({ text: read });
    await expectMarkdown(written);
    await press('Control+End');
    // The added line is given as "* end" and expected as "- end", so the check can only pass once
    // the new text has been read and written again. It also shows that the written form is stable
    // when it is read a second time.
    await setMarkdown(`${written}\n* end`);
    await expectMarkdown(`${written}\n- end`);
  }
});

test('commands are shown as they were typed, and as they were read when another word is edited', async () => {
  // Renders markdown in the view and returns its HTML, to compare two spellings of the same text.
  const shown = async (content: string) => {
    await show('View', { content });
    return page.locator('.markdown').innerHTML();
  };
  // Code is rewritten as a fence of backticks, whichever way it was marked. The fence must be
  // longer than any run of backticks that starts a line of the code: in the second case the code
  // itself contains a line of three, so the fence gets four.
  for (const [read, written] of [
    ['a\n\n    rm *.o\n\n    \tx_y\n\nb', 'a\n\n```\nrm *.o\n\n\tx_y\n```\n\nb'],
    ['# a\n    ```\n    rm *.o\n    ```\nb', '# a\n````\n```\nrm *.o\n```\n````\nb'],
    ['a\n\t\n    rm *.o\n\nb', 'a\n\t\n```\nrm *.o\n```\n\nb'],
    ['``` sh -x\nrm *.o\n``` \nb', '```sh -x\nrm *.o\n```\nb'],
    [
      '~~~ sh\n  s/\\./_x_/\n\n```\n~~~~\n```md\n~~~\n```\nb',
      '````sh\n  s/\\./_x_/\n\n```\n````\n```md\n~~~\n```\nb',
    ],
    ['- a\n\n  ~~~\n  rm *.o\n  ~~~\n- b', '- a\n\n   ```\n   rm *.o\n   ```\n- b'],
    [
      '- ~~~sh\n  s/\\./_x_/\n  ~~~\n- ```\n  rm *.o\n  ```\n\n*c*',
      '- \n   ```sh\n   s/\\./_x_/\n   ```\n- \n   ```\n   rm *.o\n   ```\n\n*c*',
    ],
    [
      '\t\ta\n\t\t~~~\n*b*\n\t\tc\n\t\t~~~\nd',
      '\t\ta\n\t\t\\~\\~\\~\n*b*\n\t\tc\n\t\t\\~\\~\\~\nd',
    ],
    [
      '1. a\n\n       rm *.o\n\n\t*b*\n\n    - c\n1. d',
      '1. a\n\n   ```\n   rm *.o\n   ```\n\n\t*b*\n\n    - c\n1. d',
    ],
    ['1. a\n  b\n\n    ```\n    *c*\n    ```\n1. d', '1. a\n   b\n\n   ```\n   *c*\n   ```\n1. d'],
    ['- a\n\n\t\trm *.o\n- b', '- a\n\n   ```\n     rm *.o\n   ```\n- b'],
  ] as const) {
    await edit({ text: read });
    // The caret is at the end, so this changes only the last word. It is enough to have the whole
    // text written anew, the code before it included.
    await type('!');
    await expectMarkdown(`${written}!`);
    // The spelling may differ, but the view has to render both alike; otherwise an edit at the end
    // would change what a command further up looks like.
    assert.equal(await shown(`${written}!`), await shown(`${read}!`));
  }

  // Quotes hold only text, so code leaves them.
  await edit({
    text: '> a\n>\n>     rm *.o\n> ```sh\n>   s/\\./_x_/\n> ```\n> b\n> ~~~\n> *c*\nd',
  });
  await type('!');
  await expectMarkdown(
    '> a\n>\n```\nrm *.o\n```\n```sh\n  s/\\./_x_/\n```\n> b\n```\n*c*\n```\nd!',
  );
  // Here the last fence is never closed, so the end of the text is inside the code. The typed mark
  // lands there, and the fence is closed when it is written.
  await edit({ text: 'a\n>     rm *.o\n> b\n~~~\ns/\\./_x_/' });
  await type('!');
  await expectMarkdown('a\n```\nrm *.o\n```\n> b\n```\ns/\\./_x_/!\n```');

  await edit();
  await type('a\n\n    rm *.o\n      x_y');
  await expectMarkdown('a\n\n    rm *.o\n      x_y');
  // Bold cannot exist inside indented code, so this line has to be read as text. Its first space
  // is written as &#32;, which leaves three plain spaces, one too few for code, and the lone star
  // is escaped.
  await type('\n\n    **b** *.o');
  await expectMarkdown('a\n\n    rm *.o\n      x_y\n\n&#32;   **b** \\*.o');
});

test('what is pasted is shown the same when it is opened again', async () => {
  const shown = () => text.innerText();
  // An end mark that follows punctuation and is followed directly by a letter does not count as an
  // end in markdown. The letter is therefore written as a character code: "Note:" in bold and then
  // "this" becomes **Note:**&#116;his, where 116 is the "t". Text that only looks like a list or a
  // quote gets a backslash instead.
  for (const [html, markdown] of [
    [
      '<blockquote><p>Intro</p><ul><li>a</li><li>b</li></ul><p>End</p></blockquote>',
      '> Intro\n- a\n- b\n> End',
    ],
    [
      '<ol><li><h2>Title</h2><p>one</p>two<ul><li>in<br>it</li></ul></li></ol>',
      '1. Title\n   one\n   two\n    - in\n      it',
    ],
    ['<p><b>Note:</b>this <i>(is)</i>it</p>', '**Note:**&#116;his *(is)*&#105;t'],
    ['<b>(a)</b>*\\b\\c<i>(d)</i>\\e', '**(a)**&#42;\\b\\\\&#99;*(d)*&#92;e'],
    ['<b>C:\\ </b>is <i>D:\\</i> or E:\\ <b>a</b>', '**C:\\\\** is *D:\\\\* or E:\\ **a**'],
    ['<a href="https://a.org">C:\\</a>', '[C:\\\\](https://a.org)'],
    ['<blockquote><p>C:\\<br>D:\\</p></blockquote>', '> C:\\\n> D:\\'],
    ['<b>「重要」</b>です', '**「重要」**&#12391;す'],
    ['<b>www.a.org/b👍<i>!</i></b>', '**www.a.org/b&#128077;*!***'],
    ['<s>👍</s>a <i>!</i><s>b</s>c', '~~👍~~&#97; *!*~~&#98;~~&#99;'],
    ['<b>Done!</b>👍<s><b>a</b></s>b', '**Done!**&#128077;**~~a~~**&#98;'],
    ['<a href="https://b.org"><img></a>', '[https://b.org](https://b.org)'],
    ['<p>- Non.</p><p>1914. War</p><p>&gt; a</p>', '\\- Non.\n1914\\. War\n\\> a'],
  ] as const) {
    await edit();
    await paste(html);
    await expectMarkdown(markdown);
    // The visible text is kept before the editor is mounted again from the expected markdown; both
    // the text and the markdown must then come out the same.
    const pasted = await shown();
    await edit({ text: markdown });
    await expectEqual(shown, pasted);
    await expectMarkdown(markdown);
  }
});

/**
 * Words with punctuation, emoji, other scripts or markdown signs at their edges, where format
 * marks are hardest to place. The four lists are split at "|", so no choice may contain that sign.
 */
const WORDS =
  'word|two words|Note:|(is)|Done!|👍|a_b|2*3|שלום|日本語。|「重要」|です|“so”|€5|A&amp;B|https://a.org/x_y|c:\\dir|D:\\|&lt;b&gt;';
/**
 * The bare $ stands in the list three times, which gives plain words more weight than any single
 * format.
 */
const PHRASES =
  '$|$|$|$<br>$|<b>$</b>|<i>$</i>|<s>$</s>|<code>$</code>|<a href="https://a.org">$</a>|<b>$<i>$</i></b>|<i><b>$</b>$</i>';
/**
 * In these templates # stands for a run of phrases, @ for list items and $ for words.
 */
const BLOCKS =
  '<p>#</p>|<h2>#</h2>|<blockquote><p>#</p><p>#</p></blockquote>|<ul><li>#</li>@</ul>|<ol><li>#</li>@@</ol>';
const ITEMS =
  '<li>#</li>|<li><p>#</p></li>|<li>#<ul><li>#</li></ul></li>|<li>#<pre>if x:\n    y\n\nz</pre></li>';

function randomHtml({ below, pick }: SeededRandom): string {
  // Joins one or more random choices, either with a space or with nothing between them. The second
  // way makes formats touch each other and the words around them.
  const some = (choices: string) =>
    Array.from({ length: 1 + below(3) }, () => pick(choices.split('|'))).join(pick(['', ' ']));
  // The order of the replacements matters: items bring in new #, and phrases bring in new $.
  // Functions are passed so that each placeholder gets its own draw, and because a replacement
  // string containing $ could be read as a pattern.
  return some(BLOCKS)
    .replaceAll('@', () => some(ITEMS))
    .replaceAll('#', () => some(PHRASES))
    .replaceAll('$', () => some(WORDS));
}

test('random pages that are pasted stay as they are, however often they are opened and saved', async () => {
  // Empty lines are dropped, so only lines with visible text are compared.
  const lines = async () => (await text.innerText()).split('\n').filter(Boolean);
  for (const seed of seedsToRun(20)) {
    const html = randomHtml(seededRandom(seed));
    await edit();
    await paste(html);
    // The paste has to be visible before its lines and markdown are recorded, or an empty editor
    // would become the expected result.
    await expectEqual(async () => (await lines()).length > 0, true);
    const [pasted, markdown] = [await lines(), await page.evaluate('probe.markdown()')];
    await edit({ text: String(markdown) });
    // The seed is part of both values only so that a failure names the page that caused it.
    await expectEqual(
      async () => ({
        seed,
        lines: await lines(),
        markdown: await page.evaluate('probe.markdown()'),
      }),
      { seed, lines: pasted, markdown },
    );
  }
});

test('typing writes markdown once for each change; undo goes back to the loaded text and no further', async () => {
  await edit({ text: 'first\nlast' });
  // The closing 0 keeps the result of subscribe from being passed back to the test.
  await page.evaluate('probe.markdown.subscribe((text) => probe.told.push(text)); 0');
  await type('ly');
  await expectTold('first\nlastl', 'first\nlastly');
  // Two letters were typed but undo is pressed three times, so a further step would show if the
  // loading itself could be undone.
  await press('Control+z', 'Control+z', 'Control+z');
  await expectMarkdown('first\nlast');

  await press('Enter');
  // Two backslashes are typed before the x and three are written: the first is escaped as a pair,
  // and the second needs no escape before a letter. The full stop after the address stays outside
  // the link. Enter after "to do" continues the check list, which gives "next" its own box.
  await type(`**b** http://a.b.com/c_d. \\\\x ${ADA}\n[] to do\nnext`);
  await expectMarkdown(
    `first\nlast\n**b** http://a.b.com/c_d. \\\\\\x ${ADA}\n- [ ] to do\n- [ ] next`,
  );
  assert.equal(await find('link', /^http/).getAttribute('href'), 'http://a.b.com/c_d');
  // The whole list item has the role of a checkbox, so the click is aimed near its left edge,
  // where the box is, and not at its text.
  await find('checkbox')
    .first()
    .click({ position: { x: 8, y: 12 } });
  await expectEqual(
    async () => /- \[x\] to do/.test(await page.evaluate('probe.markdown()')),
    true,
  );

  // Neither a new observable nor a text set from outside may take the focus from another control.
  // Only the focus effect does, and it leaves the caret at the end, where " !" is then typed.
  await find('textbox', 'Elsewhere').click();
  await page.evaluate('probe.act()'); // a record that was saved or read again has a new observable
  assert.equal(await page.evaluate('document.activeElement.ariaLabel'), 'Elsewhere');
  await setMarkdown('from www.outside.org');
  assert.equal(await find('link').getAttribute('href'), 'https://www.outside.org');
  await expectFocus(find('textbox', 'Elsewhere'));
  await page.evaluate('probe.effects.focus()');
  await expectFocus(text);
  await type(' !');
  await expectMarkdown('from www.outside.org !');
});

test('a format that is switched off after code, a tab and a space is stored with its end', async () => {
  await edit();
  // A space or tab typed before bold is switched off is written after the end mark, since a mark
  // that follows white space ends nothing. The backslash of C:\ is doubled, or it would escape the
  // first star of that mark.
  await press('Control+b');
  await page.keyboard.type('Run `npm start` ');
  await press('Control+b');
  await page.keyboard.type('in ');
  await press('Control+b');
  await page.keyboard.type('Place:');
  await press('Tab', 'Control+b');
  await page.keyboard.type('D');
  await press('Control+b');
  await page.keyboard.type('C:\\');
  await press('Tab', 'Tab');
  await expectMarkdown('**Run `npm start`** in **Place:**\tD**C:\\\\**\t\t');
});

test('the picker inserts real records by keyboard and by mouse, and the owner gets no key meanwhile', async () => {
  await edit({ sends: true });
  // A picked mention is followed by a space that nobody typed, which is why "to" can come directly
  // after Enter.
  await type('Ask @ada l');
  await expectTexts(options, '@Ada Lovelace');
  await press('Enter');
  await type('to #to-dos:buy');
  await expectTexts(options, 'Buy [oat] milkTo-do · open', 'Buy a planTo-do · done');
  // The second option is the task stored in two contexts, so its preview counts two places.
  // ArrowUp then returns to the first.
  await press('ArrowDown');
  await expectTexts(page.locator('.orvel-mention-preview-where'), 'done · Personal · 2 places');
  await press('ArrowUp');
  // The editor library makes a list box of all that stands at the caret, the preview included.
  await inspect('picker', { allow: [...CHIP_FINDINGS, 'aria-required-children'] });
  await options.first().click();
  await type('now');
  // The picker is closed by now, so this Enter reaches the owner. It is the only one told: the
  // Enter that picked the person must not appear in the list.
  await press('Enter');
  const markdown = `Ask ${ADA} to ${MILK} now`;
  await expectTold(markdown);
  await expectMarkdown(markdown);

  await edit({ text: markdown });
  await expectTexts(find('link'), '@Ada Lovelace', 'Buy [oat] milk');
  await expectMarkdown(markdown);
});

test('Enter inserts the highlighted record, also when keys come faster than the picker and its results', async () => {
  const titles = ['Plant', 'Plant beans', 'Plant berries', 'Plant beetroot'];
  const plants = titles.map((title) => ({ taskId: newid(), title }));
  await tasks.bulkSave(plants);
  const [all, narrowed] = [titles, titles.slice(1)].map((some) =>
    some.map((title) => `${title}To-do`),
  );
  const BERRIES = `[Plant berries](orvel://task/${plants[2]!.taskId}) `;

  // Two steps down from "Plant" lead to "Plant berries", and the narrowed list must not change
  // that, although "Plant" drops out of it. With one early key the highlight is on "Plant beans"
  // when the results arrive, and one more step gives the berries. The highlight thus follows the
  // record, not the position. With three early keys, Enter comes before the new results.
  for (const keysBeforeResults of [3, 2, 1]) {
    const keys = ['ArrowDown', 'ArrowDown', 'Enter'];
    await edit();
    await type('#plant');
    await expectTexts(options, ...all!);
    await whileReactWaits(async () => {
      await whileTimersWait(async () => {
        await type(' b');
        await press(...keys.splice(0, keysBeforeResults));
      });
      // Once all keys are used the picker has closed, so there is no narrowed list to wait for.
      if (keys.length > 0) await expectTexts(options, ...narrowed!);
      await press(...keys);
    });
    await expectMarkdown(BERRIES);
  }
});

test('a picker without results leaves the keys alone, and one low in the window opens upwards', async () => {
  await edit({ text: 'above\n', top: 600 });
  await type('@nobody');
  // With no results the arrow belongs to the text and moves the caret to the end of "above", where
  // the next character lands.
  await moveCaret('ArrowUp');
  await type('!');
  await expectMarkdown('above!\n@nobody');
  await type(' <buy');
  await expectEqual(() => options.count(), 2);
  const [menu, editor] = [
    await page.locator('.orvel-mention-menu').boundingBox(),
    await text.boundingBox(),
  ];
  // The lower edge of the menu may reach at most ten pixels below the top of the editor, which
  // holds only if it opened upwards.
  assert.ok(menu!.y + menu!.height < editor!.y + 10);
  await press('Escape');
  await expectTexts(options);
});

test('no picker opens in code, in a link, or in an editor without one', async () => {
  for (const props of [
    { text: '`see @ad`' },
    { text: '```\n@ad\n```' },
    { text: '[see @ad](https://a.org)' },
    { text: '@ad', mentions: false },
  ]) {
    await edit(props);
    // One step left from the end puts the caret inside the code or the link label, right after
    // typed-looking text that would otherwise open a picker.
    await moveCaret('ArrowLeft');
    // A search starts only after a pause, so an empty list proves nothing until that pause is
    // over.
    await passTime(400);
    await expectTexts(options);
  }
});

test('an id picks its record by itself, and after an undo is only offered', async () => {
  await edit();
  // Inserts the text in one go without key presses, as opposed to typing it letter by letter.
  await page.keyboard.insertText(`<${ada.userId}`);
  await expectMarkdown(`${ADA} `);
  // Undo brings back the bare id. It must not be picked by itself again, or the user could never
  // get back past the mention.
  await press('Control+z');
  await expectTexts(options, '@Ada Lovelace');
  await expectMarkdown(`<${ada.userId}`);

  const unknownId = newid();
  await edit();
  await page.keyboard.insertText(`<${unknownId}`);
  // An id that matches no record still becomes a link, of kind "ref" and with the id as its label,
  // and its title says that it was not found.
  await expectMarkdown(`[${unknownId}](orvel://ref/${unknownId}) `);
  await expectTexts(page.getByTitle(/^Not found/), unknownId);
});

test('pasted chips and mention links become mentions, and a selection can be made one', async () => {
  await edit();
  // The four pieces are a chip with kind and id, a link to a record, a web link, and a chip
  // without an id. The last names no record and stays as plain text.
  await paste(`<span data-editor-mention data-kind="user" data-id="${ada.userId}">@Ada Lovelace</span>,
    <a href="orvel://user/x">@X</a>, <a href="https://a.org/">a</a>, <span data-editor-mention>b</span>`);
  await expectMarkdown(`${ADA}, [@X](orvel://user/x), [a](https://a.org/), b`);

  await edit({ text: `${ADA} ` });
  await press('Control+a', 'Control+c');
  // Drops the selection first; pasting over it would replace the mention and not add a second one.
  await moveCaret('End');
  await press('Control+v');
  await expectMarkdown(`${ADA} ${ADA} `);

  await edit({ text: 'see her' });
  const link = JSON.stringify({ kind: 'user', id: ada.userId, label: 'Ada Lovelace' });
  const replace = () => page.evaluate(`probe.effects.replaceSelectionWithMention(${link})`);
  // Without a selection the effect reports false and leaves the text alone.
  assert.equal(await replace(), false);
  await moveCaret('Control+Shift+ArrowLeft');
  assert.equal(await page.evaluate('probe.effects.getSelectedText()'), 'her');
  assert.equal(await replace(), true);
  await expectMarkdown(`see ${ADA}`);
});

test('an agent types whole lines, Tab indents, and Shift+Tab leaves where nothing is indented', async () => {
  const setText = (words: string, clear: boolean) =>
    page.evaluate(`probe.doSet('.editor-input', ${JSON.stringify(words)}, { clear: ${clear} })`);
  await edit({ text: 'old\nlines' });
  assert.deepEqual(await setText('one\ntwo', true), { success: true });
  await expectMarkdown('one\ntwo');
  // Without clear, the words are added after the existing text.
  await setText('!', false);
  await expectMarkdown('one\ntwo!');
  await setText('', true);
  await expectMarkdown('');

  await press('Tab', 'a');
  await expectMarkdown('\ta');
  // The line is indented, so Shift+Tab takes the tab away and the focus stays. Backspace then
  // removes the "a" and leaves the editor empty.
  await press('Shift+Tab', 'Backspace');
  await type('- [ ] a');
  await expectMarkdown('- [ ] a');
  await press('Enter', 'Tab');
  await type('b');
  await expectMarkdown('- [ ] a\n    - [ ] b');
  await press('Shift+Tab');
  await expectMarkdown('- [ ] a\n- [ ] b');
  // The item is back at the outer level, so there is nothing left to take away and the key moves
  // the focus to the control before the editor.
  await press('Shift+Tab');
  await expectFocus(find('textbox', 'Elsewhere'));
  await text.focus();
  // Tab alone would indent; after Escape it moves on to the next control, so a keyboard user can
  // get out forwards.
  await press('Escape', 'Tab');
  await expectFocus(find('textbox', 'Below'));
});

test('Alt with an arrow moves the selected blocks, and Meta with Shift selects to the edge', async () => {
  await edit({ text: 'top\n- one\n- two\n- three' });
  // The caret is in "three", already the last block, so the first key changes nothing and the
  // other two carry it above "two" and "one".
  await press('Alt+ArrowDown', 'Alt+ArrowUp', 'Alt+ArrowUp');
  await type('!');
  await expectMarkdown('top\n- three!\n- one\n- two');

  // The selection ends at the start of "two", which therefore stays.
  await edit({ text: '- one\n- more\n- two' });
  await moveCaret('Control+Home', 'Shift+ArrowDown', 'Shift+ArrowDown');
  await press('Alt+ArrowDown');
  await expectMarkdown('- two\n- one\n- more');
  assert.equal(await page.evaluate('probe.effects.getSelectedText()'), 'one\nmore');

  await edit({ text: 'above\nplain **bold** end' });
  await press('Meta+Shift+ArrowLeft');
  await expectEqual(() => page.evaluate('probe.effects.getSelectedText()'), 'plain bold end');
  await press('Alt+ArrowUp');
  await expectMarkdown('plain **bold** end\nabove');
});

test('the toolbar formats the selection, switches lists, and shows what is on', async () => {
  await edit({ text: 'word' });
  await moveCaret('Shift+Home');
  // Each step works on the result of the one before. Bold stays on throughout, so a list makes two
  // pressed buttons, and the second click on the same list button removes the list and leaves one.
  for (const [name, markdown, pressedCount] of [
    ['Format Bold', '**word**', 1],
    ['Insert Ordered List', '1. **word**', 2],
    ['Insert Check List', '- [ ] **word**', 2],
    ['Insert Unordered List', '- **word**', 2],
    ['Insert Unordered List', '**word**', 1],
  ] as const) {
    await find('button', name).click();
    await expectMarkdown(markdown);
    await expectEqual(() => page.getByRole('button', { pressed: true }).count(), pressedCount);
  }
  await find('button', 'Pin').click();
  await expectTold('pinned');

  await edit({
    text: `Ask ${ADA} about **bold**, *italic*, \`code\` and www.example.org\n\n> A quote\n- [x] ${MILK}\n- [ ] Open\n    - [ ] Inner\n1. One\n    - Inner\n\`\`\`\nconst a = 1;\n\`\`\``,
  });
  // The editor library makes a check list's items checkboxes.
  await inspect('editor', { allow: ['link-in-text-block', 'list', 'nested-interactive'] });
});

test('the view shows mentions as chips, and sends only web links to the host', async () => {
  const opened: string[] = [];
  // Stands in for the host and records what it is asked to open. An address with "broken" fails,
  // to show how the view reports an error.
  async function openUrl(url: string): Promise<void> {
    if (url.includes('broken')) throw new Error('no browser');
    opened.push(url);
  }
  // Paths go to the same function, so a link opened as a path would show up in the record as well.
  configureHostShell({ openUrl, openPath: openUrl } as HostShellHooks);
  // Mentions appear in several notations with outdated labels; the view must show the current
  // names. The third has italics and a direction mark in its label and no record behind it, and is
  // shown as plain "gone".
  const content = `# Notes
![old name](orvel://user/${ada.userId}), <$ref:Old_Name:${ada.userId}>, [*go\u202ene*](orvel://task/x) and [plan](orvel://task/${plan.taskId})

[web](HTTPS://a.org) [broken](http://broken.org) [path](http/../../bin/prog) [script](javascript:alert(1))

| Who | What |
|-|-|
| <@user:No_Id:> | ~~<@user:No_Id:>~~ |

- [x] Done

> Quoted \`code\``;
  await show('View', { content });
  await expectTexts(find('link'), '@Ada Lovelace', '@Ada Lovelace', 'Buy a plan', 'web', 'broken');
  await expectTexts(find('cell'), 'No Id', '<@user:No_Id:>');
  await expectTexts(page.getByTitle(/^Not found/), 'gone');
  await inspect('view', { allow: CHIP_FINDINGS });

  // All four are clicked, although "path" and "script" were not rendered as links. Only "web" may
  // end up in the record, with its scheme in capitals as written.
  for (const name of ['path', 'script', 'web', 'broken']) await page.getByText(name).click();
  await expectEqual(
    () => dialogs.map((each) => /^Could not open http:\/\/broken.org: .*no browser/.test(each)),
    [true],
  );
  assert.deepEqual(opened, ['HTTPS://a.org']);

  const refused = ['file:///bin/sh', 'http/../prog'];
  // Calls the opener directly, without the view in between, so its own check of the scheme is what
  // refuses the first two.
  for (const url of [...refused, 'MAILTO:a@b.org']) await page.evaluate(`probe.openLink('${url}')`);
  assert.deepEqual(opened.slice(1), ['MAILTO:a@b.org']);
  await expectEqual(
    () => dialogs.slice(1),
    refused.map((url) => `Could not open ${url}: only http, https, and mailto links can be opened`),
  );
});

test('the view breaks lines where the editor does, unless a text was wrapped for a file', async () => {
  const content =
    'one\ntwo\\\n- item\n  more\n\tin it\nafter\n> quote\n\tend\n````\n```\n- x\ny\\\n````\n\n\t**שלום**\\\n!';
  const blocks = () => page.locator('.markdown > *').allInnerTexts();
  await show('View', { content });
  await expectEqual(blocks, [
    'one\ntwo\\',
    'item\nmore\nin it',
    'after',
    'quote',
    'end',
    '```\n- x\ny\\\n',
    'שלום\\\n!',
  ]);
  const last = page.locator('.markdown > p').last();
  assert.equal(await last.evaluate((block) => getComputedStyle(block).direction), 'rtl');
  // For a wrapped text a single line break is only a space, and "after" becomes part of the list
  // item before it.
  await show('View', { content, isWrapped: true });
  await expectEqual(
    async () => (await blocks()).slice(0, 2),
    ['one two\\', 'item more in it after'],
  );
});

test("another person's text cannot stop the page, load a file, or lead away by a footnote", async () => {
  const marks = '*'.repeat(300);
  // Nesting this deep is not rendered as formatting; the text is shown sign for sign.
  for (const content of [`${marks}a${marks}`, `${'>'.repeat(3000)}a`]) {
    await show('View', { content });
    await expectTexts(page.locator('.markdown'), content);
  }

  const content =
    '![a](//host/share/a.png) ![b](../b.png) ![c](http://127.0.0.1:9/c) d[^1]\n\n[^1]: e';
  await show('View', { content });
  // Only the image with a full http address keeps its source. The other two would be resolved
  // against a network share or the page's own folder.
  await expectEqual(
    () => page.evaluate(`[...document.querySelectorAll('.markdown img')].map(({ src }) => src)`),
    ['', '', 'http://127.0.0.1:9/c'],
  );
  const address = page.url();
  // The footnote links must work inside the page and leave its address as it was.
  await find('link', '1').click();
  await find('link', 'Back to reference 1').click();
  assert.equal(await page.evaluate('location.href'), address);
});

test('a text that would freeze the window is shown and edited as it is written', async () => {
  // Three ways to be costly: 18,000 characters of nested emphasis marks, 5,000 headings, and a
  // single line of 120,003 characters.
  const texts = ['a*_'.repeat(6000), 'x\n=\n'.repeat(5000), `${'a '.repeat(60_000)}end`];
  for (const content of texts) {
    await show('View', { content });
    const shown = page.locator('.markdown');
    // The view may show only the beginning of the text. Every string starts with an empty one, so
    // "-" stands in for an empty view and makes the check fail.
    await expectEqual(async () => content.startsWith((await shown.textContent()) || '-'), true);
    assert.equal(await shown.locator('em, h1, p').count(), 0);

    await edit({ text: content });
    await expectMarkdown(content);
    await press('Control+End');
    await type('!');
    await expectMarkdown(`${content}!`);
  }
  await inspect('plain-editor');

  // This text has 309,000 characters, more than any of the three above, and is still formatted.
  // Length alone therefore does not decide.
  await edit({ text: `**A chapter** ${'of a book '.repeat(50)}\n`.repeat(600) });
  assert.equal(await text.locator('strong').count(), 600);
  // The mounted editor has to change over to the plain input, whose value can be read directly.
  await setMarkdown(texts[0]!);
  await expectEqual(() => text.inputValue(), texts[0]);
  await expectMarkdown(texts[0]!);
});

test('a chip opens its record, and asks first when it is in several places', async () => {
  const route = () => page.evaluate('mainContentPath()');
  await edit({ text: `${ADA} [plan](orvel://task/${plan.taskId})` });
  await find('link', '@Ada Lovelace').press('Enter');
  await expectEqual(route, `identity/people/${ada.userId}`);

  const places = find('dialog', 'Which one?').getByRole('button', { name: /Buy a plan/ });
  await find('link', 'Buy a plan').click();
  await expectTexts(places, 'Buy a planPersonal · Notes · done', 'Buy a planWork · Notes · done');
  await expectFocus(places.first());
  await inspect('chooser', { allow: CHIP_FINDINGS });
  // Closing the question must leave the route where the previous chip led.
  await press('Escape');
  await expectTexts(places);
  assert.equal(await route(), `identity/people/${ada.userId}`);

  await find('link', 'Buy a plan').click();
  await expectFocus(places.first());
  await press('Enter');
  await expectEqual(async () => String(await route()).endsWith(`task=${plan.taskId}`), true);
  // Opening records from chips must not alter the text.
  await expectMarkdown(`${ADA} [plan](orvel://task/${plan.taskId})`);
});

test('chips follow their records, also over a new link to the host', async () => {
  await show('View', { content: MILK });
  // Of the classes that a package names, only the glyph: any other could cover the window.
  await expectEqual(
    async () => (await find('link').locator('i').getAttribute('class'))?.split(' '),
    ['bi', 'bi-check2-square', 'orvel-mention-icon'],
  );
  // The chip shows the title of the record as it is now, not the label stored in the markdown.
  await tasks.save({ ...milk, title: 'Buy cream' });
  await expectTexts(find('link'), 'Buy cream');
  // The second save comes after the restart and must still reach a chip that was mounted before
  // it.
  await host.restartServer();
  await tasks.save({ ...milk, title: 'Buy butter' });
  await expectTexts(find('link'), 'Buy butter');
  await tasks.delete(milk.taskId);
  // With the record gone, only the label from the markdown is left, so the chip falls back to "Buy
  // [oat] milk" and not to the last title.
  await expectTexts(page.getByTitle(/^Not found/), 'Buy [oat] milk');
});

test('the search configs find people and value types by their words, and by id', async () => {
  const peerTypeId = newid();
  await PeerTypes().save({ peerTypeId, name: 'Love of Ada', schema: { type: 'none', fields: [] } });
  await show('View');
  const askAll = (call: string) =>
    page.evaluate(`Promise.all(probe.mentionConfigs.map((config) => config.${call}))`);
  const person = { kind: 'user', id: ada.userId, name: 'Ada Lovelace' };
  const valueType = { kind: 'type', id: peerTypeId, name: 'Love of Ada' };
  // The words may be the beginnings of words and come in any order: "love ada" finds both "Ada
  // Lovelace" and "Love of Ada". There is one result per config, in the order of the configs.
  assert.deepEqual(await askAll(`query('love ada')`), [[], [person], [valueType]]);
  assert.deepEqual(await askAll(`getById('${ada.userId}')`), [undefined, person, undefined]);
});

test('the schema editor writes only what the user changes, and follows a schema that is loaded again', async () => {
  await show('Schema', { schema: {} });
  assert.equal(await find('combobox').inputValue(), 'none');
  const [first, second] = [
    { name: 'a', type: 'id' },
    { name: 'b', type: 'any' },
  ] as const;
  await show('Schema', { schema: { type: 'complex', fields: [first, second] } });
  // Changing the kind keeps both fields as they are; only the choice of a value type replaces the
  // first one. The second field is carried along in each write.
  await find('combobox', 'Kind of schema').selectOption('Simple Value');
  await find('combobox', 'Value Type:').selectOption('number');
  await find('textbox', 'Value Description').click();
  await type('x');
  const simple = (field: object) => ({ type: 'simple', fields: [field, second] });
  const value = { name: 'value', type: 'number' };
  const reloaded = simple({ ...first, description: 'stored' });
  await expectTexts(find('textbox'), 'x');
  await page.evaluate(`probe.act(${JSON.stringify(reloaded)})`);
  await expectTexts(find('textbox'), 'stored');
  // The list starts with the user's first choice, so showing the schema wrote nothing. Its last
  // entry is the reloaded schema itself, unchanged, with nothing written after it.
  await expectTold(
    simple(first),
    simple({ ...value, description: '' }),
    simple({ ...value, description: 'x' }),
    reloaded,
  );
  await inspect('schema');
});
