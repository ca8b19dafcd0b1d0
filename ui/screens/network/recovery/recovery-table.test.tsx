/*
 * Renders a queue of 2000 entries and checks that only its beginning reaches the markup.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderToStaticMarkup } from 'react-dom/server';
import '../../../../test/support/dom';
import type { SyncRecoveryListEntry } from '../../../../sdk/contracts/system/network-shape';
import { RecoveryTable } from './recovery-table';

test('a flooded queue is not drawn all at once', () => {
  // Only the fields this test needs are filled in, hence the cast. latestError has to be a string,
  // because the error column splits it.
  const entries = Array.from({ length: 2000 }, (_, index) => ({
    syncRecoveryId: `entry-${index}`,
    recordId: `record-${index}`,
    latestError: '',
  })) as SyncRecoveryListEntry[];
  const html = renderToStaticMarkup(
    <RecoveryTable title="Team" entries={entries} isBusy={() => false} onAction={() => {}} />,
  );
  assert.ok(html.includes('record-0'));
  // The text would also match record-1000 to record-1009.
  assert.ok(!html.includes('record-100'));
});
