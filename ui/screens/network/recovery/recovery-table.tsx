/*
 * Draws one store's recovery queue as a table, with details that unfold under a row and the
 * actions that settle an entry. RecoveryTable keeps only what is open and how much of the list is
 * shown; the entries, their busy state and the work behind an action belong to the parent. A click
 * in Actions gains its entry in the column's cell and goes out through onAction. The texts come
 * from entry-texts, picked by the entry's status and error.
 */
import type {
  SyncRecoveryListEntry as Entry,
  SyncRecoveryResolution,
} from '../../../../sdk/contracts/system/network-shape';
import { ActionButton } from '../../../components/action-button';
import { Card } from '../../../components/card';
import { type Column, ColumnTable } from '../../../components/column-table';
import { InfoPopover } from '../../../components/info-popover';
import { useGrowingItems } from '../../../components/lists/growing-list';
import { Muted } from '../../../components/muted';
import { formatTime } from '../formats';
import { DisclosureButton, Id, Preview } from '../parts';
import { useIdSet } from '../use-id-set';
import { detailedError, EXPLANATIONS_BY_ACTION, shortError, statusTextOf } from './entry-texts';

/**
 * Retrying is not a resolution, since it leaves open how the entry ends; the type joins it with
 * the resolutions so that one callback serves all the buttons.
 */
export type RecoveryAction = 'retry' | SyncRecoveryResolution;

export interface RecoveryTableProps {
  title: string;
  entries: readonly Entry[];
  /**
   * Asked for each row drawn, at each render. While it answers true, that entry's four buttons are
   * disabled and other rows stay usable.
   */
  isBusy(entry: Entry): boolean;
  /**
   * The result is ignored, so a promise may be returned, but the parent has to deal with its
   * failure.
   */
  onAction(entry: Entry, action: RecoveryAction): unknown;
}

/** The queue of one store. One faulty device can fill it with thousands of entries. */
export function RecoveryTable({ title, entries, isBusy, onAction }: RecoveryTableProps) {
  // Only the shown part becomes rows. The end element goes after the table and belongs to the
  // growing list, so it must be rendered along with it.
  const { shown, end } = useGrowingItems(entries);
  // Records and errors have a set each, as both can be open for one row. They hold syncRecoveryId
  // and not an index, so the right rows stay open when entries come and go.
  const openRecords = useIdSet();
  const openErrors = useIdSet();

  // Built at each render, because the cells read the open sets and the parent's callbacks.
  const columns: Column<Entry>[] = [
    { title: 'Table', cell: ({ tableName }) => <div className="text-break">{tableName}</div> },
    {
      title: 'Record',
      cell: ({ recordId, recordSummary, syncRecoveryId }) => (
        <>
          <div title={recordId}>
            <Id id={recordId} />
          </div>
          <div className="text-break">{recordSummary}</div>
          <DisclosureButton
            subject="record details"
            isOpen={openRecords.has(syncRecoveryId)}
            onToggle={() => openRecords.toggle(syncRecoveryId)}
          />
        </>
      ),
    },
    { title: 'First failed', cell: ({ firstFailedAt }) => formatTime(firstFailedAt) },
    { title: 'Attempts', cell: ({ attemptCount }) => attemptCount },
    { title: 'Status', cell: (entry) => <Status entry={entry} /> },
    {
      title: 'Latest error',
      // The cell shows the short form; the button opens the full text in the row's details, even
      // when the short form has cut nothing.
      cell: ({ latestError, syncRecoveryId }) => (
        <>
          <div className="text-break">{shortError(latestError)}</div>
          <DisclosureButton
            subject="error details"
            isOpen={openErrors.has(syncRecoveryId)}
            onToggle={() => openErrors.toggle(syncRecoveryId)}
          />
        </>
      ),
    },
    {
      title: 'Actions',
      note: <AboutActions />,
      cell: (entry) => (
        <Actions
          entry={entry}
          isBusy={isBusy(entry)}
          onAction={(action) => onAction(entry, action)}
        />
      ),
    },
  ];

  // Called by the table for a row's details. Undefined means that the row has none, while an empty
  // box would still take up space. The error is parsed and indented only once it is opened, and it
  // stands above the record when both are open.
  function detailsOf(entry: Entry) {
    const isErrorOpen = openErrors.has(entry.syncRecoveryId);
    const isRecordOpen = openRecords.has(entry.syncRecoveryId);
    if (!isErrorOpen && !isRecordOpen) return undefined;
    return (
      <div className="vstack gap-3 py-1">
        {isErrorOpen && <Preview text={detailedError(entry.latestError)} />}
        {isRecordOpen && <RecordDetails entry={entry} />}
      </div>
    );
  }

  return (
    <Card title={title} bodyClassName="py-2">
      <ColumnTable
        label={title}
        columns={columns}
        rows={shown}
        keyOf={({ syncRecoveryId }) => syncRecoveryId}
        detailsOf={detailsOf}
      />
      {end}
    </Card>
  );
}

function Status({ entry }: { entry: Entry }) {
  const { label, explanation } = statusTextOf(entry);
  return (
    <span className="text-nowrap">
      {label}
      <InfoPopover label={`About status ${label}`}>{explanation}</InfoPopover>
    </span>
  );
}

/**
 * One help text for the whole column, placed in its heading so that it isn't repeated in each row.
 */
function AboutActions() {
  return (
    <InfoPopover label="About these actions">
      <ul className="vstack gap-2 ps-3 mb-0">
        {Object.entries(EXPLANATIONS_BY_ACTION).map(([name, explanation]) => (
          <li key={name}>
            <strong>{name}</strong> {explanation}
          </li>
        ))}
      </ul>
    </InfoPopover>
  );
}

interface ActionsProps {
  entry: Entry;
  isBusy: boolean;
  onAction(action: RecoveryAction): unknown;
}

/**
 * Retry, delete and ignore depend on the busy state alone. Keeping this device's version also
 * needs a stored row, and without one the button's tooltip says why it is disabled.
 */
function Actions({ entry: { localRowExists }, isBusy, onAction }: ActionsProps) {
  // Gives each button the same disabled rule and its own action. The keep button sets disabled
  // again after spreading these props; placed before the spread, its stricter rule would be
  // overwritten.
  const propsOf = (action: RecoveryAction) => ({
    disabled: isBusy,
    onClick: () => onAction(action),
  });
  return (
    <div className="vstack gap-1 text-nowrap">
      <ActionButton label="Retry" look="btn-outline-primary" {...propsOf('retry')} />
      <ActionButton
        label="Keep this device's version"
        look="btn-outline-primary"
        title={
          localRowExists
            ? "Write this device's row as a snapshot every device will adopt"
            : 'This device has no row to keep'
        }
        {...propsOf('keepLocal')}
        disabled={isBusy || !localRowExists}
      />
      <ActionButton
        label="Delete everywhere"
        look="btn-outline-danger"
        {...propsOf('deleteEverywhere')}
      />
      <ActionButton
        label="Ignore on this device"
        title="Removes the entry on this device only. Other devices keep theirs."
        {...propsOf('ignoreLocal')}
      />
    </div>
  );
}

/**
 * The tombstone id tells what keeping would delete. For a queued record a in conflict with b, a
 * tombstone id of b means that b is deleted everywhere; a tombstone id of a means that b is kept
 * and a is given up. The first test also asks for a tombstone id, since two absent ids would be
 * equal.
 */
function RecordDetails({ entry }: { entry: Entry }) {
  // The time is compared with undefined, so a time of 0 is still shown; the optional ids are
  // tested for being filled, so an empty one counts as absent.
  const { recordId, changeCreatedAt, conflictingRecordId, tombstoneRecordId } = entry;
  return (
    <div className="vstack gap-1">
      {changeCreatedAt !== undefined && <div>Change written {formatTime(changeCreatedAt)}</div>}
      {conflictingRecordId && (
        <div>
          Another record holds the same unique value: <Id id={conflictingRecordId} />
        </div>
      )}
      {tombstoneRecordId && tombstoneRecordId === conflictingRecordId && (
        <div>
          Keep deletes <Id id={tombstoneRecordId} /> on every device.
        </div>
      )}
      {tombstoneRecordId === recordId && (
        <div>Keep snapshots the other record and tombstones this queued id.</div>
      )}
      <Previews entry={entry} />
    </div>
  );
}

/**
 * The two sides of a conflict come first, then the single stored record, then a note that nothing
 * is stored. recordPreview is therefore not shown when either side of a conflict is present.
 */
function Previews({ entry }: { entry: Entry }) {
  const { keptRecordPreview, queuedRecordPreview, recordPreview } = entry;
  // One side is enough. The missing one draws nothing, and the other takes the row by itself.
  if (keptRecordPreview || queuedRecordPreview) {
    return (
      <div className="row g-2">
        <CaptionedPreview caption="This device's version" text={keptRecordPreview} />
        <CaptionedPreview caption="Queued change" text={queuedRecordPreview} />
      </div>
    );
  }
  if (recordPreview) return <Preview text={recordPreview} />;
  return (
    <Muted>
      This device has no stored copy of the record. The latest error may still quote the rejected
      value.
    </Muted>
  );
}

function CaptionedPreview({ caption, text }: { caption: string; text?: string }) {
  // Leaves out the caption too, so that no heading stands over an empty box.
  if (!text) return null;
  return (
    <figure className="col-md mb-0">
      <figcaption className="fw-semibold">{caption}</figcaption>
      <Preview text={text} />
    </figure>
  );
}
