/*
 * Starts a presenter and an away monitor on the user's notifications service, then ties both to
 * the connection manager's disposal. The service has to be awaited first, so the lifetime is
 * checked again before anything starts.
 */
import type { ConnectionManager } from '../../orvel-device/net/connection-manager';
import { getNotificationsService } from '../../orvel-device/runtime/device-runtime';
import { getDesktop } from '../desktop/current';
import { startAwayMonitor } from '../notifications/away-monitor';
import { startNotificationsPresenter } from '../notifications/presenter';

/** Runs the presenter and the away monitor for as long as the connection manager lives. */
export async function presentNotifications({
  userContext,
  onDisposed,
}: ConnectionManager): Promise<void> {
  const service = await getNotificationsService(userContext);
  // Disposal may have come during the await, and then nothing must be started.
  if (onDisposed()) return;
  const stopPresenting = startNotificationsPresenter(service);
  const stopMonitoring = startAwayMonitor(service, getDesktop().power);
  const disposal = onDisposed.subscribe(() => {
    disposal.dispose();
    stopPresenting();
    stopMonitoring();
  });
}
