import type { LockedPage } from './locked-page';

const BEAT_MS = 5000;
// The missed beats that make a hang. Counted in time, a sleep or a busy host would pass for one.
const MISSED_BEATS_OF_A_HANG = 3;

/** Asks the page for a sign of life again and again. Answers the function that stops this. */
export function watchForHangs(
  page: Pick<LockedPage, 'session' | 'state'>,
  report: (change: 'unresponsive' | 'responsive') => void,
): () => void {
  const { session } = page;
  let missedBeats: number | undefined;
  let isAskingTheUser = false; // `alert` and `confirm` stop the page's scripts, and rightly
  session.on('Page.javascriptDialogOpening', () => {
    isAskingTheUser = true;
  });
  session.on('Page.javascriptDialogClosed', () => {
    isAskingTheUser = false;
  });

  async function ask(): Promise<void> {
    missedBeats = 0;
    const hasAnswered = await session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (hasAnswered && missedBeats >= MISSED_BEATS_OF_A_HANG) report('responsive');
    missedBeats = undefined;
  }

  const timer = setInterval(() => {
    if (isAskingTheUser || page.state !== 'loaded') return;
    if (missedBeats === undefined) void ask();
    else if (++missedBeats === MISSED_BEATS_OF_A_HANG) report('unresponsive');
  }, BEAT_MS).unref();
  return () => clearInterval(timer);
}
