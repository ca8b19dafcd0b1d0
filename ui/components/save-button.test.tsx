/*
 * Checks where the main content path points once a delete confirmed through SaveButton has
 * finished. Each round renders the button on a path, presses Delete and OK, sets the path while
 * the deletion is still pending, then lets it resolve and reads the path again.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { observable } from '../../sdk/events/observable';
import type { DocMembers } from '../../sdk/orm/table/editable-doc';
import type { Row } from '../../sdk/orm/types';
import { deferred } from '../../sdk/util/deferred';
import { nextTurn } from '../../sdk/util/timers';
import { page, render, settle } from '../../test/support/dom';
import { eventually } from '../../test/support/eventually';
import { openPerson } from '../../test/support/people';
import { mainContentPath } from '../navigation/main-content-path';
import { activeTabs } from '../navigation/tabs/tab-state';
import { SaveButton } from './save-button';

test('a delete leads back to the list, but takes nobody away from where they have gone meanwhile', async () => {
  // It tells of the closing at once, unlike a browser, and so before the answer.
  mock.method(page.HTMLDialogElement.prototype, 'close', () => {});
  await openPerson('Ada', { isSingleton: true });
  await activeTabs.loadingPromise;
  const doc = { q: observable(0) } as DocMembers<Row>;
  const press = (label: string) =>
    eventually(() => {
      const buttons = [...document.querySelectorAll('button')];
      const button = buttons.find((each) => each.textContent === label);
      assert.ok(button);
      return settle(() => button.click());
    });

  // In the first round the path stays variables/a and loses its last segment. In the second it has
  // become identity/groups/b and must remain whole.
  for (const [next, expected] of [
    ['variables/a', 'variables'],
    ['identity/groups/b', 'identity/groups/b'],
  ] as const) {
    mainContentPath('variables/a');
    // The test itself decides when the deletion ends, so the path can change between the
    // confirmation and the answer.
    const deletion = deferred<void>();
    const { unmount } = await render(<SaveButton doc={doc} onDelete={() => deletion.promise} />);
    await press('Delete');
    await press('OK');
    mainContentPath(next);
    await settle(deletion.resolve);
    // The step back follows further awaits in the component, so they get a turn before the path is
    // read.
    await nextTurn();
    assert.equal(mainContentPath(), expected);
    await unmount();
  }
});
