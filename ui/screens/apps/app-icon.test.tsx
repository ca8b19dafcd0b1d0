/*
 * Renders AppIcon with different class lists and checks the classes of the drawn glyph: layout
 * classes are dropped, and a list without a glyph gives the default icon.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { render } from '../../../test/support/dom';
import { AppIcon } from './app-icon';

test('of the classes that a package names for its icon, only the glyph is drawn', async () => {
  for (const [iconClassName, drawn] of [
    ['bi bi-star', ['bi', 'bi-star']],
    ['bi-star position-fixed top-0 start-0 vw-100 vh-100 bg-body', ['bi', 'bi-star']],
    ['modal-backdrop', ['bi', 'bi-box-seam']],
  ] as const) {
    const { container } = await render(<AppIcon look={{ iconClassName, color: 'blue' }} />);
    // Compares the whole list, so one extra class fails too.
    assert.deepEqual(container.querySelector('i')?.className.trim().split(' '), drawn);
  }
});
