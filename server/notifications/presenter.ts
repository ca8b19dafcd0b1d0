/*
 * Keeps the operating system's popups, badge and attention state in step with the notifications.
 * Each change of the service's summary leads to a pass, which reads the unhandled rows and the
 * settings anew and works out from them what should be showing. Two maps carry over between
 * passes: the popups still open, and the snooze for which each notification last popped up.
 * Stopping ends the subscription and clears what was shown.
 */
import type { NotificationsService } from '../../orvel-device/notifications/notifications-service';
import {
  type NotificationAttention,
  notificationBadge,
} from '../../sdk/data/notifications/attention';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import { notificationsPaused } from '../../sdk/data/notifications/settings';
import { coalesce } from '../../sdk/util/coalesce';
import { desktopPresenterHost, type PopupHandle, type PresenterHost } from './presenter-host';

export type PresentedService = Pick<
  NotificationsService,
  'unhandled' | 'settings' | 'attention' | 'summary'
>;

/** Shows the user's notifications through the operating system. Answers what stops that. */
export function startNotificationsPresenter(
  service: PresentedService,
  host: PresenterHost = desktopPresenterHost(),
): () => void {
  const presenter = new Presenter(service, host);
  const present = coalesce(() => presenter.pass());
  const update = () => {
    present().catch((error) => console.error('[notifications] presenting failed', error));
  };
  const subscription = service.summary.subscribe(update);
  // The first pass does not wait for a change in the summary.
  update();
  return () => {
    subscription.dispose();
    presenter.stop();
  };
}

class Presenter {
  readonly #service: PresentedService;
  readonly #host: PresenterHost;
  /**
   * Popups that are still open. An entry goes as soon as its popup is clicked or closed.
   */
  readonly #popupsById = new Map<string, PopupHandle>();
  /**
   * The end of each notification's snooze as it popped up: it does so once more after every snooze. The time of its
   * creation would not do, since each of the user's devices may date it anew.
   */
  readonly #presentedSnoozesById = new Map<string, number>();
  #isStopped = false;

  constructor(service: PresentedService, host: PresenterHost) {
    this.#service = service;
    this.#host = host;
  }

  /** Makes popups, badge and attention what the notifications ask for now. */
  async pass(): Promise<void> {
    if (this.#isStopped) return;
    const [rows, settings] = await Promise.all([
      this.#service.unhandled(),
      this.#service.settings(),
    ]);
    // The presenter may have been stopped during the reads. Without this second check, the pass
    // would bring back the popups and badge that `stop` had just cleared.
    if (this.#isStopped) return;
    const now = Date.now();
    const isPaused = notificationsPaused(settings, now);
    const active = rows
      .map((row) => ({ row, attention: this.#service.attention(row, now, isPaused) }))
      .filter(({ attention }) => attention.active);
    for (const { row, attention } of active) this.#popUpIfDue(row, attention);
    // Forgetting the snooze too means that a notification which becomes active again later will
    // pop up again.
    this.#forgetAllBut(new Set(active.map(({ row }) => row.notificationId)));
    // The badge is worked out from all unhandled rows, not from the active ones alone.
    this.#host.setBadge(notificationBadge(rows, now));
    this.#host.setAttention(active.some(({ attention }) => attention.interrupt === 'alarm'));
  }

  stop(): void {
    this.#isStopped = true;
    this.#forgetAllBut(new Set());
    this.#host.setAttention(false);
    this.#host.setBadge({ count: 0, dot: false });
  }

  #popUpIfDue(row: NotificationRow, attention: NotificationAttention): void {
    const id = row.notificationId;
    // No snooze counts as 0. At first the map has no entry, so the popup is due; on the next pass
    // 0 equals 0 and it is skipped; after a snooze until 5000 the values differ and it is due
    // again.
    const snoozedUntil = row.snoozedUntil?.getTime() ?? 0;
    if (attention.interrupt === 'none') return;
    if (this.#presentedSnoozesById.get(id) === snoozedUntil) return;
    try {
      this.#closePopup(id);
      this.#showPopup(row, attention);
      // Recorded after the popup was shown, so one that threw stays due. A host that answers no
      // popup counts as having shown it.
      this.#presentedSnoozesById.set(id, snoozedUntil);
    } catch (error) {
      console.error('[notifications] popup failed', error); // the next pass tries again
    }
  }

  #showPopup(row: NotificationRow, attention: NotificationAttention): void {
    const id = row.notificationId;
    let popup: PopupHandle | undefined;
    // Covers a host that calls back before `showNotification` has returned: `popup` is still unset
    // then, and the ended popup must not be stored afterwards.
    let hasEnded = false;
    const forget = () => {
      hasEnded = true;
      // A late close of a replaced popup must not remove its successor, which has the same id.
      if (this.#popupsById.get(id) === popup) this.#popupsById.delete(id);
    };
    const open = () => {
      forget();
      this.#host.raiseWindow();
      this.#host.openInUI(id);
    };
    popup = this.#host.showNotification(row, attention, open, forget);
    if (popup && !hasEnded) this.#popupsById.set(id, popup);
  }

  #forgetAllBut(activeIds: ReadonlySet<string>): void {
    // The ids are copied first because the loop deletes from both maps.
    for (const id of new Set([...this.#popupsById.keys(), ...this.#presentedSnoozesById.keys()])) {
      if (activeIds.has(id)) continue;
      this.#closePopup(id);
      this.#presentedSnoozesById.delete(id);
    }
  }

  #closePopup(id: string): void {
    const popup = this.#popupsById.get(id);
    // Removed before closing, so a close callback that runs at once finds nothing left to remove.
    this.#popupsById.delete(id);
    popup?.close();
  }
}
