import {
  NOTIFICATION_BODY_MAX,
  NOTIFICATION_TITLE_MAX,
} from '../../data/notifications/notifications';
import type { Field } from '../../orm/types';
import { notificationsContractId, orvelSystemPackageId } from '../../system/ids';
import { AccessLevel } from '../../system/levels';
import type { ContractTool } from '../types';
import {
  declareSystemContract,
  field,
  list,
  optional,
  optionalList,
  readOnly,
  tool,
} from './declare';

export const NOTIFICATIONS_CONTRACT_VERSION = 1;
export const NOTIFY_MAX_RECIPIENTS = 50;
export const notificationsProviderPackageId = orvelSystemPackageId;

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

function notifyTool(): ContractTool {
  const { level, title, body, kind, key, link, expiresAt } = contentFields();
  return tool(
    'notify',
    'Notify the signed-in user, or members of this group. Delivery goes on in the background.',
    {
      inputs: [
        optionalList(
          'recipientUserIds',
          'id',
          `The members to notify, at most ${NOTIFY_MAX_RECIPIENTS}; absent for the signed-in user only.`,
        ),
        level,
        title,
        body,
        kind,
        key,
        optional(
          'once',
          'boolean',
          'With a key: one notification per recipient for this sender, group and key, however many devices or calls send it.',
        ),
        link,
        expiresAt,
      ],
      outputs: [field('queued', 'number', 'How many recipients it is on its way to.')],
    },
  );
}

function deliveryTools(): ContractTool[] {
  const { level, title, body, kind, key, link, expiresAt } = contentFields();
  const address = [
    field('recipientUserId', 'id', "This device's user."),
    field('groupId', 'id', 'The group it is about.'),
  ];
  const sender = [
    optional('sourcePackageId', 'id', 'The sending package.'),
    field('fromUserId', 'id', 'The sender, who must be the caller.'),
  ];
  const createdAt = field('createdAt', 'number', 'When it was sent, in epoch milliseconds.');
  return [
    tool(
      'deliverNotification',
      "Receive a notification that another member sent to this device's user. Called by the sender's device.",
      {
        inputs: [
          field('notificationId', 'id', 'Chosen by the sender.'),
          ...address,
          level,
          title,
          body,
          kind,
          key,
          link,
          ...sender,
          optional('fromName', 'string', "The sender's name."),
          createdAt,
          expiresAt,
        ],
        outputs: [field('accepted', 'boolean', 'Whether it is stored for the recipient.')],
      },
    ),
    tool(
      'deliverRetraction',
      "Withdraw this device's user's notifications about a key, because what they were about is over. Called by a member's device.",
      {
        inputs: [
          field('retract', 'boolean', 'Always true.'),
          ...address,
          field('key', 'string', 'The key that the notifications were sent with.'),
          ...sender,
          createdAt,
        ],
        outputs: [field('accepted', 'boolean', 'Whether it was applied for the recipient.')],
      },
    ),
  ];
}

function upkeepTools(): ContractTool[] {
  return [
    tool(
      'retractNotifications',
      "Withdraw this package's notifications with this key in this group: the signed-in user's, and those of the members named, whoever sent them.",
      {
        inputs: [
          field('key', 'string', 'The key given to notify.'),
          optionalList(
            'recipientUserIds',
            'id',
            'Members whose notifications are withdrawn too; absent for the signed-in user only.',
          ),
        ],
        outputs: [field('retracted', 'number', "How many of the signed-in user's were retracted.")],
      },
    ),
    tool('listNotifications', "List the signed-in user's notifications, newest first.", {
      inputs: [
        optional('activeOnly', 'boolean', 'Only those not dealt with.'),
        optionalList('notificationIds', 'id', 'Only these.'),
        optional('limit', 'number', 'At most this many; 50 by default.'),
        optional('before', 'number', 'Only those created before this time.'),
        optional('beforeId', 'id', 'With before: resume after this notification.'),
      ],
      outputs: [list('notifications', 'object', 'The notifications.')],
    }),
    tool(
      'actOnNotifications',
      'Record notifications as seen, acknowledged, dismissed, opened or snoozed, on every device of the user.',
      {
        inputs: [
          field('action', 'string', '"seen", "acknowledge", "dismiss", "open" or "snooze".'),
          optionalList('notificationIds', 'id', 'The notifications to act on.'),
          optional('all', 'boolean', 'Act on every active notification.'),
          optional('snoozeMinutes', 'number', 'How long to snooze; 10 by default.'),
        ],
        outputs: [field('updated', 'number', 'How many notifications were changed.')],
      },
    ),
  ];
}

function contentFields() {
  return {
    level: field('level', 'string', '"priority", "loud", "quiet" or "background".'),
    title: field('title', 'string', `A short title, at most ${NOTIFICATION_TITLE_MAX} characters.`),
    body: optional('body', 'string', `At most ${NOTIFICATION_BODY_MAX} characters.`),
    kind: optional('kind', 'string', 'A kind chosen by the sender, such as "reply".'),
    key: optional('key', 'string', 'A key chosen by the sender, for retractNotifications.'),
    link: optional(
      'link',
      'string',
      'The route that opens what it is about: "package-nav/<packageId>/...".',
    ),
    expiresAt: optional(
      'expiresAt',
      'number',
      'When it stops being active, in epoch milliseconds.',
    ),
  } satisfies Record<string, Field>;
}
