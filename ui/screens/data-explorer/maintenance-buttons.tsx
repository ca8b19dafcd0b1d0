/*
 * Offers the data explorer's compaction, reset and refresh buttons and runs what they start. Each
 * operation is a plain record of question, work and messages. A click passes its record through an
 * optional confirmation, then through the shared busy state, and on to the function that runs the
 * work and tells the outcome. The reload callback follows work that succeeded, or comes straight
 * from the refresh button.
 */
import type { DataExplorerApi } from '../../../shared/data-explorer';
import { alertingFailure } from '../../base/alerting-failure';
import { useAction } from '../../base/hooks/use-action';
import { ask, tell } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { BusyLabel } from '../../components/busy-label';
import { RESET_CHANGE_TRACKING_QUESTION } from '../settings/maintenance';
import { API_MISSING, getDataExplorerApi } from './explorer-api';

interface Maintenance {
  /**
   * Without a question the work starts right on the click, as it does for the plain compaction.
   */
  question?: string;
  /**
   * Gets the api as an argument, so the records can be constants that exist before any api has
   * been looked up.
   */
  work(api: DataExplorerApi): Promise<void>;
  done: string;
  failed: string;
}

const COMPACTION: Maintenance = {
  work: (api) => api.compactDatabase(),
  done: 'Database compacted successfully!',
  failed: 'Error compacting database',
};

const EXTREME_COMPACTION: Maintenance = {
  question: 'Extreme Compaction will remove ALL change history. This cannot be undone. Continue?',
  // The clock is read when the work runs, so after the user has answered the question, not when
  // the record is built.
  work: (api) => api.compactDatabase(Date.now()),
  done: `${COMPACTION.done} (Extreme mode)`,
  failed: COMPACTION.failed,
};

const RESET: Maintenance = {
  question: RESET_CHANGE_TRACKING_QUESTION,
  work: (api) => api.resetChangeTracking(),
  done: 'Change tracking reset successfully!',
  failed: 'Error resetting change tracking',
};

export function MaintenanceButtons({ reload }: { reload(): void }) {
  const { isBusy, run } = useAction();
  // Rendering calls this with a record and gets back the click handler for it.
  const start = (maintenance: Maintenance) => async () => {
    const { question } = maintenance;
    // Asked before `run`, so a refusal ends here with no work started and nothing reloaded.
    if (question && !(await ask(question))) return;
    // The boolean from `maintain` decides on the reload: with a missing api or failed work the
    // tables stay as they are drawn.
    run(async () => (await maintain(maintenance)) && reload());
  };

  return (
    <>
      <div className="btn-group btn-group-sm">
        <button
          type="button"
          className="btn orvel-apps-ghost"
          title="Compact database (cleanup changes older than 2 weeks)"
          disabled={isBusy}
          onClick={start(COMPACTION)}
        >
          <BusyLabel label="Compact Database" busyLabel="Compacting..." isBusy={isBusy} />
        </button>
        <button
          type="button"
          className="btn orvel-apps-ghost dropdown-toggle dropdown-toggle-split"
          title="More compaction options"
          data-bs-toggle="dropdown"
          aria-expanded="false"
          // `inert` in place of `disabled`: the menu's script would leave a disabled button's menu open.
          inert={isBusy}
        >
          <span className="visually-hidden">Toggle Dropdown</span>
        </button>
        <div className="dropdown-menu dropdown-menu-end shadow">
          <MenuItem
            label="Extreme Compaction"
            subtitle="Remove ALL change history"
            onClick={start(EXTREME_COMPACTION)}
          />
          <hr className="dropdown-divider" />
          <MenuItem
            label="Reset Change Tracking"
            subtitle="Clear and rebuild all change history"
            onClick={start(RESET)}
          />
        </div>
      </div>
      <ActionButton
        label="Refresh"
        icon="bi-arrow-clockwise"
        disabled={isBusy}
        onClick={() => reload()}
      />
    </>
  );
}

/** Runs the work and tells its outcome. Answers whether it was done. */
async function maintain({ work, done, failed }: Maintenance): Promise<boolean> {
  const api = getDataExplorerApi();
  if (!api) {
    await tell(API_MISSING);
    return false;
  }
  const isDone = await alertingFailure(failed, () => work(api), `${failed}:`);
  // Awaited before the answer is returned, so the caller's reload comes after this message and not
  // beneath it.
  if (isDone) await tell(done);
  return isDone;
}

function MenuItem(props: { label: string; subtitle: string; onClick(): void }) {
  return (
    <button type="button" className="dropdown-item" onClick={props.onClick}>
      {props.label}
      <small className="d-block text-body-secondary">{props.subtitle}</small>
    </button>
  );
}
