/*
 * Carries the presenter's decisions out on the desktop: popups, the taskbar's badge and attention
 * state, raising the window, and an event that names the notification to open. The presenter
 * reaches the system through the interface alone, so another implementation can take this one's
 * place. Clicks and closings come back through the two callbacks given with each popup.
 */
import type { NotificationAttention } from '../../sdk/data/notifications/attention';
import type { NotificationRow } from '../../sdk/data/notifications/notifications';
import { emit } from '../../sdk/events/events';
import { getDesktop } from '../desktop/current';
import type { PopupContent } from '../desktop/types';
import { getUIWindow } from '../window/registry';

export interface PopupHandle {
  close(): void;
}

/** The operating system, as the presenter drives it. */
export interface PresenterHost {
  /** Shows a popup. Answers nothing where the system has no notifications. */
  showNotification(
    row: NotificationRow,
    attention: NotificationAttention,
    onClick: () => void,
    onClose: () => void,
  ): PopupHandle | undefined;
  setBadge(badge: { count: number; dot: boolean }): void;
  setAttention(isOn: boolean): void;
  raiseWindow(): void;
  openInUI(notificationId: string): void;
}

export function desktopPresenterHost(): PresenterHost {
  const { popups, taskbar } = getDesktop();
  return {
    // The chain's result is the popup's handle, and `once` lets each callback run at most one
    // time.
    showNotification: ({ title, body = '' }, attention, onClick, onClose) =>
      popups
        .show({ title, body, ...loudnessOf(attention) })
        .once('click', onClick)
        .once('close', onClose),
    setBadge: ({ count }) => taskbar.setBadgeCount(count), // a launcher's icon has no dot
    setAttention: (isOn) => taskbar.setAttention(isOn),
    raiseWindow() {
      // Without a registered window nothing happens. A failed raise is logged rather than thrown,
      // so the caller still goes on to open the notification.
      getUIWindow()
        ?.bringForward()
        .catch((error) => console.warn("[notifications] couldn't raise the window", error));
    },
    openInUI(notificationId) {
      void emit({ name: 'ui:openNotification', data: { notificationId } });
    },
  };
}

/**
 * The interrupt alone decides: 'alarm' is critical and audible, 'sound' normal and audible, and
 * whatever else is low and silent.
 */
function loudnessOf({ interrupt }: NotificationAttention): Omit<PopupContent, 'title' | 'body'> {
  if (interrupt === 'alarm') return { urgency: 'critical', isSilent: false };
  if (interrupt === 'sound') return { urgency: 'normal', isSilent: false };
  return { urgency: 'low', isSilent: true };
}
