import { isContractNotification } from '../call';
import { CONTRACT_NOTIFY_CHANNEL } from '../channels';
import type { IContractTransport } from '../types';

type NotificationHandler = (value: unknown) => unknown;

/** Brings the notifications of one transport to whoever subscribed. */
export interface Notifications {
  readonly handlersById: Map<string, NotificationHandler>;
  readonly stopListening: () => void;
  userCount: number;
}

const notificationsByTransport = new WeakMap<IContractTransport, Notifications>();

/** Shared by all consumers of the transport: with a listener for each, every message would be decoded anew. */
export function shareNotifications(transport: IContractTransport): Notifications {
  const notifications = notificationsByTransport.get(transport) ?? listen(transport);
  notificationsByTransport.set(transport, notifications);
  notifications.userCount++;
  return notifications;
}

/** Call it once for each `shareNotifications`. */
export function releaseNotifications(transport: IContractTransport): void {
  const notifications = notificationsByTransport.get(transport);
  if (!notifications || --notifications.userCount > 0) return;
  notificationsByTransport.delete(transport);
  notifications.stopListening();
}

function listen(transport: IContractTransport): Notifications {
  const handlersById = new Map<string, NotificationHandler>();
  const stopListening = transport.on(CONTRACT_NOTIFY_CHANNEL, async (message) => {
    if (isContractNotification(message)) {
      await handlersById.get(message.subscriptionId)?.(message.value);
    }
  });
  return { handlersById, stopListening, userCount: 0 };
}
