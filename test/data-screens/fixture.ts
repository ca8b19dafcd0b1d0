import assert from 'node:assert/strict';
import { after } from 'node:test';
import { type AppOptions, startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { acceptMessageBoxes, type BoxButton } from '../support/message-boxes';
import type { DataScreenCommands } from './host';

/** A signed-in application for the tests of one file, with hands for its window. */
export async function startScreens(options?: AppOptions) {
  const app = await startApp<DataScreenCommands>({
    entry: 'test/data-screens/host.ts',
    ...options,
  });
  after(() => app.stop());
  let nextButton: BoxButton = 'OK';
  const { texts: boxTexts } = acceptMessageBoxes(app.page, () => {
    const button = nextButton;
    nextButton = 'OK';
    return button;
  });

  return {
    app,
    openTab: (name: string) => app.page.getByRole('tab', { name, exact: true }).click(),

    /** Every other question is answered with yes. */
    declineNextQuestion(): void {
      nextButton = 'Cancel';
    },

    /** Waits until these alerts and questions, and no others, have been shown since the last call. */
    async untilBoxes(...expected: (string | RegExp)[]): Promise<void> {
      await eventually(() => assert.equal(boxTexts.length, expected.length, boxTexts.join('\n')));
      for (const [index, text] of boxTexts.splice(0).entries()) {
        const wanted = expected[index]!;
        if (typeof wanted === 'string') assert.equal(text, wanted);
        else assert.match(text, wanted);
      }
    },

    async enterNewGroup(name: string): Promise<void> {
      await app.host.call('createGroup', name);
      await app.button(/^Current group/).click();
      await app.reloadBy(() => app.button(name).click());
    },
  };
}
