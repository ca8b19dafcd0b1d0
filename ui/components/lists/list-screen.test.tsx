/*
 * Types a name into a rendered list screen, presses Enter and checks what the field holds
 * afterwards, once for a successful creation and once for a refused one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Groups } from '../../../sdk/data/groups/groups';
import { page, render, settle } from '../../../test/support/dom';
import { openPerson } from '../../../test/support/people';
import { ListScreen } from './list-screen';

test('a typed name stays in the field when nothing could be created under it', async () => {
  const { personal } = await openPerson('Ada', { isSingleton: true });
  const table = Groups(personal);
  // Success leaves the field empty; an answer of `false` brings the typed text back.
  for (const [isCreated, left] of [
    [true, ''],
    [false, 'Plans'],
  ] as const) {
    const list = (
      <ListScreen table={table} renderItem={() => null} newRecord={async () => isCreated} />
    );
    const { container, unmount } = await render(list);
    const field = container.querySelector('input')!;
    await settle(() => {
      // React overrides `value` on the element itself to track it. Only the prototype's setter
      // bypasses that, so that the event counts as a change.
      Object.getOwnPropertyDescriptor(page.HTMLInputElement.prototype, 'value')!.set!.call(
        field,
        'Plans',
      );
      field.dispatchEvent(new page.Event('input', { bubbles: true }) as unknown as Event);
    });
    assert.equal(field.value, 'Plans');
    const press = new page.KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
    await settle(() => field.dispatchEvent(press as unknown as Event));
    assert.equal(field.value, left);
    await unmount();
  }
});
