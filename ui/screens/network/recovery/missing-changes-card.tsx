/*
 * Lists the changes that other devices have and this one lacks, with a button to check again and
 * one to repair each finding. The card calls useSyncGaps once and passes its result down, so the
 * check and the repairs share one busyKey: while one runs, the others are disabled. The key also
 * tells which button shows progress. A finding names one group and one device, and its changes
 * stay folded until asked for.
 */
import { useState } from 'react';
import type {
  MissingChange,
  SyncGapFinding,
} from '../../../../sdk/contracts/system/sync-check-shape';
import { ActionButton } from '../../../components/action-button';
import { Card } from '../../../components/card';
import { type Column, ColumnTable } from '../../../components/column-table';
import { InfoPopover } from '../../../components/info-popover';
import { Muted } from '../../../components/muted';
import { StatusAlert } from '../../../components/status-alert';
import { formatTime } from '../formats';
import { DisclosureButton, Id } from '../parts';
import { type SyncGaps, useSyncGaps } from './use-sync-gaps';

const CHANGE_COLUMNS: Column<MissingChange>[] = [
  { title: 'Table', cell: ({ tableName }) => tableName },
  { title: 'Record', cell: ({ recordId }) => <Id id={recordId} /> },
  {
    title: 'Change',
    // The operation and path are what is read; the change's own id is kept for the tooltip.
    cell: ({ changeId, op, path }) => (
      <span title={changeId}>
        <Id id={`${op} ${path}`} />
      </span>
    ),
  },
  { title: 'Written', cell: ({ createdAt }) => formatTime(createdAt) },
];

export function MissingChangesCard() {
  const syncGaps = useSyncGaps();
  // busyKey is 'check' during a check and a finding's key during a repair. The check button also
  // waits for gaps to be an array, so it is disabled while loading and where the check is
  // unavailable.
  const { gaps, result, busyKey, run } = syncGaps;
  return (
    <Card
      title="Missing changes"
      note={
        <InfoPopover label="About missing changes">
          Once a day this device compares its changes with each connected device in every group.
          Listed here are changes another device has that this device should have received but
          doesn't. <strong>Repair</strong> fetches them from that device and applies them the same
          way sync does. If changes keep going missing, that points to a sync problem worth
          reporting.
        </InfoPopover>
      }
      actions={
        <ActionButton
          label={busyKey === 'check' ? 'Checking…' : 'Check now'}
          isBusy={busyKey === 'check'}
          disabled={!Array.isArray(gaps) || !!busyKey}
          onClick={() => run('check', (tools) => tools.checkSyncGaps())}
        />
      }
      bodyClassName="vstack gap-3"
    >
      {result && (
        <StatusAlert tone={result.isSuccess ? 'info' : 'danger'} className="mb-0">
          {result.text}
        </StatusAlert>
      )}
      <Findings {...syncGaps} />
    </Card>
  );
}

/**
 * gaps is one of two words or an array. The words must be ruled out first: a string has a length
 * too, so 'loading' would pass the test for emptiness and then fail at map.
 */
function Findings({ gaps, busyKey, run }: SyncGaps) {
  if (gaps === 'loading') return <Muted>Loading missing change check…</Muted>;
  if (gaps === 'unavailable')
    return <Muted>Missing change check is unavailable on this host.</Muted>;
  if (gaps.length === 0) return <Muted>No missing changes found. Checks run once a day.</Muted>;
  return gaps.map((gap) => {
    const { dataContextId, deviceId } = gap;
    // Both ids are needed, as one device can have findings in several groups and one group on
    // several devices. The colon keeps the key from ever equalling 'check'. It serves as the React
    // key as well, so a finding keeps its open or folded state when the list changes.
    const key = `${dataContextId}:${deviceId}`;
    return (
      <div key={key}>
        <div className="d-flex align-items-start gap-3">
          <FindingText {...gap} />
          <ActionButton
            label={busyKey === key ? 'Repairing…' : 'Repair'}
            look="btn-outline-primary"
            isBusy={busyKey === key}
            disabled={!!busyKey}
            onClick={() => run(key, (tools) => tools.repairSyncGaps({ dataContextId, deviceId }))}
          />
        </div>
        <MissingChanges {...gap} />
      </div>
    );
  });
}

/**
 * A device without a name, or with an empty one, is shown by its id, which is in the tooltip
 * either way.
 */
function FindingText(gap: SyncGapFinding) {
  const { dataContextName, missingCount, truncated, deviceId, deviceName, checkedAt } = gap;
  // The plus marks a count that stopped short: 500 with truncated set reads '500+ changes'. The
  // noun follows the number alone, so 1 gives 'change'.
  const amount = `${missingCount}${truncated ? '+' : ''} ${missingCount === 1 ? 'change' : 'changes'}`;
  return (
    <div className="me-auto text-break">
      <div>
        <strong>{dataContextName}</strong>: {amount} on{' '}
        <span title={deviceId}>{deviceName || deviceId}</span> missing here
      </div>
      <div className="small text-body-secondary">Found {formatTime(checkedAt)}</div>
    </div>
  );
}

/**
 * The finding may carry fewer changes than it counts. With 50 rows and a missingCount of 120, the
 * opened table ends with 'Showing 50 of 120.'; when the numbers agree the line is left out.
 */
function MissingChanges({ missing, missingCount }: SyncGapFinding) {
  // Each finding has its own state, so several can be open together.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <DisclosureButton
        subject="missing changes"
        labels={['Show changes', 'Hide changes']}
        isOpen={isOpen}
        onToggle={() => setIsOpen(!isOpen)}
      />
      {isOpen && (
        <ColumnTable
          label="Missing changes"
          columns={CHANGE_COLUMNS}
          rows={missing}
          keyOf={({ changeId }) => changeId}
        />
      )}
      {isOpen && missingCount > missing.length && (
        <div className="small text-body-secondary">
          Showing {missing.length} of {missingCount}.
        </div>
      )}
    </>
  );
}
