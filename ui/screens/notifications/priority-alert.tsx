/*
 * Shows a banner with a chime while notifications ring, and lets the user open, snooze or
 * acknowledge them. The summary gives only the ids, so the banner loads the rows to have a title
 * and text. The buttons send an action and hide nothing themselves: the banner goes once the
 * summary's list of ringing ids is empty.
 */
import { useEffect } from 'react';
import {
  actOnNotifications,
  useNotificationSummary,
  useNotifications,
} from '../../clients/notifications';
import { Icon } from '../../components/icon';
import { startChime } from './chime';
import { openNotification } from './open-notification';

const LABEL = 'Priority notification';
const SNOOZE_MINUTES = 5;
const BUTTON_CLASS = 'btn btn-sm btn-outline-light';

/** A banner and a chime for as long as the host says that something rings. */
export function PriorityAlert() {
  const { ringing } = useNotificationSummary();
  return ringing.length > 0 ? <RingingBanner notificationIds={ringing} /> : null;
}

/**
 * The chime's effect depends on the sorted, joined ids, so a new array with the same ids does not
 * start it again: "b", "a" and "a", "b" both give "a,b". A function returned by startChime is run
 * by React as cleanup when the set changes or the banner goes.
 */
function RingingBanner({ notificationIds }: { notificationIds: string[] }) {
  const { notifications } = useNotifications({ notificationIds, limit: notificationIds.length });
  // Checked against the current ids, so that a row from an earlier set is not shown. Without a
  // match the banner falls back on its general label.
  const shown = notifications?.find((row) => notificationIds.includes(row.notificationId));
  // Not negative, because the banner is rendered only with at least one id. Three ids give "and 2
  // more".
  const otherCount = notificationIds.length - 1;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another set of notifications rings at once
  useEffect(startChime, [notificationIds.toSorted().join()]);

  // Acknowledging and snoozing cover every ringing id, while "Open" deals only with the one shown.
  const acknowledge = () => actOnNotifications({ action: 'acknowledge', notificationIds });
  const snooze = () =>
    actOnNotifications({ action: 'snooze', notificationIds, snoozeMinutes: SNOOZE_MINUTES });
  return (
    <div
      className="orvel-priority-alert text-bg-danger rounded shadow-lg p-3 pb-0"
      role="alertdialog"
      aria-live="assertive"
      aria-label={LABEL}
    >
      <div className="d-flex gap-3">
        <Icon name="bi-alarm-fill" className="fs-4 lh-1" />
        <div className="text-break">
          <div className="fw-semibold">{shown?.title ?? LABEL}</div>
          {shown?.body && <div className="small">{shown.body}</div>}
          {otherCount > 0 && <div className="small">and {otherCount} more</div>}
        </div>
      </div>
      <div className="sticky-bottom text-bg-danger d-flex flex-wrap justify-content-end gap-2 py-3">
        {shown?.link && (
          <button
            type="button"
            className={BUTTON_CLASS}
            onClick={() => void openNotification(shown)}
          >
            Open
          </button>
        )}
        <button type="button" className={BUTTON_CLASS} onClick={() => void snooze()}>
          Snooze {SNOOZE_MINUTES} min
        </button>
        <button type="button" className="btn btn-sm btn-light" onClick={() => void acknowledge()}>
          Acknowledge
        </button>
      </div>
    </div>
  );
}
