/*
 * Declares the contract that sends, receives and manages notifications. notify starts on the
 * sender's device, which then calls deliverNotification on the recipient's device, where that
 * user's settings decide how loud it is. A withdrawal runs the same way, from retractNotifications
 * to deliverRetraction, and finds its notifications by key. The remaining tools list the signed-in
 * user's notifications and record what was done with them.
 */
import {
  NOTIFICATION_BODY_MAX,
  NOTIFICATION_TITLE_MAX,
} from '../../data/notifications/notifications';
import { notificationsContractId, orvelSystemPackageId } from '../../system/ids';
import { AccessLevel } from '../../system/levels';
import type { ContractTool } from '../types';
import { declareSystemContract, readOnly, tool } from './declare';

export const NOTIFICATIONS_CONTRACT_VERSION = 1;
/**
 * Telling 120 members takes three calls, of 50, 50 and 20.
 */
export const NOTIFY_MAX_RECIPIENTS = 50;
export const notificationsProviderPackageId = orvelSystemPackageId;

/**
 * Spread into both notify and deliverNotification, so that what a sender may write and what a
 * recipient's device takes stay the same.
 */
const content = {
  'level: string': '"priority", "loud", "quiet" or "background".',
  'title: string': `A short title, at most ${NOTIFICATION_TITLE_MAX} characters.`,
  'body?: string': `At most ${NOTIFICATION_BODY_MAX} characters.`,
  'kind?: string': 'A kind chosen by the sender, such as "reply".',
  'key?: string': 'A key chosen by the sender, for retractNotifications.',
};
const link = {
  'link?: string': 'The route that opens what it is about: "package-nav/<packageId>/...".',
};
/**
 * A point in time, not a duration: to expire in ten minutes, pass Date.now() + 600000.
 */
const expiresAt = { 'expiresAt?: number': 'When it stops being active, in epoch milliseconds.' };

/**
 * The map copies each delivery tool and adds the access level for remote callers. No other tool
 * gets one here, so moving a tool into deliveryTools also opens it to readers on other devices.
 */
export const getNotificationsContractDefinition = declareSystemContract(
  notificationsContractId,
  NOTIFICATIONS_CONTRACT_VERSION,
  () => ({
    name: 'System Notifications',
    description:
      "Notifications for people in this group or for the signed-in user. Each recipient's settings decide how loud a notification is on their devices.",
    tools: [
      notifyTool(),
      ...deliveryTools().map((one) => ({ ...one, remoteAccessLevel: AccessLevel.Reader })),
      ...upkeepTools(),
    ],
    observables: [readOnly('summary', 'object', 'Live badge and alert state on this device.')],
  }),
);

/**
 * queued counts recipients, not arrivals, since delivery goes on after the answer. If two devices
 * of one sender call with once and the same key, each recipient still gets one notification.
 */
function notifyTool(): ContractTool {
  return tool(
    'notify',
    'Notify the signed-in user, or members of this group. Delivery goes on in the background.',
    {
      inputs: {
        'recipientUserIds?: id[]': `The members to notify, at most ${NOTIFY_MAX_RECIPIENTS}; absent for the signed-in user only.`,
        ...content,
        'once?: boolean':
          'With a key: one notification per recipient for this sender, group and key, however many devices or calls send it.',
        ...link,
        ...expiresAt,
      },
      outputs: { 'queued: number': 'How many recipients it is on its way to.' },
    },
  );
}

function deliveryTools(): ContractTool[] {
  // Names a single recipient, whereas notify takes a list, so each member is reached by a delivery
  // of their own.
  const address = {
    'recipientUserId: id': "This device's user.",
    'groupId: id': 'The group it is about.',
  };
  // The sender is named in the input, so the contract requires it to match the caller; otherwise a
  // member could send in someone else's name.
  const sender = {
    'sourcePackageId?: id': 'The sending package.',
    'fromUserId: id': 'The sender, who must be the caller.',
  };
  // Set by the sender, so it tells when the notification left and not when it arrived. In a
  // retraction it is the time of the withdrawal.
  const createdAt = { 'createdAt: number': 'When it was sent, in epoch milliseconds.' };
  return [
    tool(
      'deliverNotification',
      "Receive a notification that another member sent to this device's user. Called by the sender's device.",
      {
        inputs: {
          'notificationId: id': 'Chosen by the sender.',
          ...address,
          ...content,
          ...link,
          ...sender,
          'fromName?: string': "The sender's name.",
          ...createdAt,
          ...expiresAt,
        },
        outputs: { 'accepted: boolean': 'Whether it is stored for the recipient.' },
      },
    ),
    tool(
      'deliverRetraction',
      "Withdraw this device's user's notifications about a key, because what they were about is over. Called by a member's device.",
      {
        inputs: {
          'retract: boolean': 'Always true.',
          ...address,
          'key: string': 'The key that the notifications were sent with.',
          ...sender,
          ...createdAt,
        },
        outputs: { 'accepted: boolean': 'Whether it was applied for the recipient.' },
      },
    ),
  ];
}

function upkeepTools(): ContractTool[] {
  // retracted leaves out the other members: if the signed-in user has none with this key, it is 0
  // even when members were named. To page through listNotifications, pass the last row's creation
  // time and id as before and beforeId; with the time alone, a row created in the same millisecond
  // could be skipped. snoozeMinutes matters only for "snooze".
  return [
    tool(
      'retractNotifications',
      "Withdraw this package's notifications with this key in this group: the signed-in user's, and those of the members named, whoever sent them.",
      {
        inputs: {
          'key: string': 'The key given to notify.',
          'recipientUserIds?: id[]':
            'Members whose notifications are withdrawn too; absent for the signed-in user only.',
        },
        outputs: { 'retracted: number': "How many of the signed-in user's were retracted." },
      },
    ),
    tool('listNotifications', "List the signed-in user's notifications, newest first.", {
      inputs: {
        'activeOnly?: boolean': 'Only those not dealt with.',
        'notificationIds?: id[]': 'Only these.',
        'limit?: number': 'At most this many; 50 by default.',
        'before?: number': 'Only those created before this time.',
        'beforeId?: id': 'With before: resume after this notification.',
      },
      outputs: { 'notifications: object[]': 'The notifications.' },
    }),
    tool(
      'actOnNotifications',
      'Record notifications as seen, acknowledged, dismissed, opened or snoozed, on every device of the user.',
      {
        inputs: {
          'action: string': '"seen", "acknowledge", "dismiss", "open" or "snooze".',
          'notificationIds?: id[]': 'The notifications to act on.',
          'all?: boolean': 'Act on every active notification.',
          'snoozeMinutes?: number': 'How long to snooze; 10 by default.',
        },
        outputs: { 'updated: number': 'How many notifications were changed.' },
      },
    ),
  ];
}
