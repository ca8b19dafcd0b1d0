// A keystroke in a long document, against the editor library alone, which writes no markdown. The
// time is what the page's thread works, as the browser counts it: script, layout and painting.
import { startWindowHost } from '../test/support/window-page';
import { report, takeTurns } from './measure';

const LINE_COUNT = 2000;
const TYPED = 'the quick brown fox jumps over it ';
const AIM = 1.5;

const line = (index: number) =>
  `Line ${index} has **bold**, *italic* and \`code\` among its plain words.`;
const documents = {
  paragraphs: (index: number) => line(index),
  'list items': (index: number) => `- ${line(index)}`,
};

const host = await startWindowHost({}, 'bench/programs/editor-page.tsx');
for (const [name, lineAt] of Object.entries(documents)) {
  const markdown = Array.from({ length: LINE_COUNT }, (_, index) => lineAt(index)).join('\n');
  const timing = await takeTurns(
    await openEditor(true, markdown),
    await openEditor(false, markdown),
  );
  report({ name: `a keystroke among ${LINE_COUNT} ${name}`, ...timing, aim: AIM });
}
await host.close();

/** Answers a function that types, and tells the time of one keystroke. */
async function openEditor(isOurs: boolean, markdown: string): Promise<() => Promise<number>> {
  const page = await host.openPage();
  await page.evaluate(`show(${isOurs}, ${JSON.stringify(markdown)})`);
  await page.getByText(`Line ${LINE_COUNT / 2} has`).click();
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  async function workedMs(): Promise<number> {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  }
  return async () => {
    const before = await workedMs();
    for (const character of TYPED) {
      await page.keyboard.type(character);
      await page.evaluate('new Promise(requestAnimationFrame)');
    }
    return ((await workedMs()) - before) / TYPED.length;
  };
}
