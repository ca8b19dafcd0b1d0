/*
 * A notification is a row in its recipient's personal store. The sender's device hands a delivery
 * record to a device of the recipient, which applies the recipient's settings and writes the row;
 * from there it reaches their other devices like any row. `Outbox` and `Courier` do the sending,
 * `Inbox` the rows, and `LiveSummary` says what counts and rings on this device.
 */
import type { UserContext } from '../../sdk/context/user-context';
import type {
  NotificationActionInput,
  NotificationQuery,
  NotificationSummary,
  NotifyInput,
  RetractInput,
} from '../../sdk/contracts/system/notifications-shape';
import type { DataBox } from '../../sdk/crypto/boxes';
import { getGroupAuthority, isGroupMember } from '../../sdk/data/authority/authority';
import { type GroupMember, groupMembersTableName } from '../../sdk/data/groups/members';
import type { NotificationAttention } from '../../sdk/data/notifications/attention';
import {
  isNotificationRetraction,
  openNotificationEnvelope,
} from '../../sdk/data/notifications/envelope';
import {
  NOTIFICATION_FROM_NAME_MAX,
  type NotificationRow,
} from '../../sdk/data/notifications/notifications';
import {
  NOTIFICATION_SETTINGS_VAR,
  type NotificationSettings,
  notificationAwayAfterMs,
} from '../../sdk/data/notifications/settings';
import { type PersistentVar, userVar } from '../../sdk/data/settings/persistent-var';
import { Users } from '../../sdk/data/users/users';
import { observable, type Subscribable } from '../../sdk/events/observable';
import { learnPresentKeyInTurn } from '../../sdk/key-resolution/present-key';
import { Allowance } from '../../sdk/util/allowance';
import { cutText } from '../../sdk/util/text';
import { keyThatOpens } from '../identity/retired-key';
import type { Network } from '../net/managers';
import { Courier, type NotificationMailbox } from './courier';
import { Inbox } from './inbox';
import { LiveSummary } from './live-summary';
import { findMember } from './members';
import { Outbox } from './outbox';
import {
  makeDelivery,
  type NotificationRecord,
  type NotificationSource,
  parseNotifyInput,
  parseRecord,
  parseRetractInput,
} from './records';

/**
 * How many notifications each member, and the packages of each group, may hand us in a minute. Every one is a popup and a
 * lasting row on all of the user's devices. Another member's device keeps what we refuse, and offers it again later.
 */
export const RECORDS_PER_MINUTE = 120;

export interface Presence {
  state: 'active' | 'away';
  /** The last keyboard or mouse input of a user who is away. */
  lastInputAt?: number;
}

/** The sender of a record, as a handshake or a signature proved it. */
export interface ProvenSender {
  userId?: string;
  publicKey?: string;
}

export class NotificationsService {
  /** Whether the user is at this computer; absent until the host has said. */
  readonly presence = observable<Presence>();
  readonly #userContext: UserContext;
  readonly #network: Network;
  readonly #settings: PersistentVar<NotificationSettings>;
  readonly #inbox: Inbox;
  readonly #live: LiveSummary;
  readonly #courier: Courier;
  readonly #outbox: Outbox;
  /** Counts by member, and packages by their group, since whoever chooses them can add any number. */
  readonly #allowance = new Allowance(RECORDS_PER_MINUTE, 60_000);
  readonly #stops: (() => void)[] = [];
  #started: Promise<void> | undefined;

  constructor(network: Network) {
    const { userContext } = network.connectionManager;
    this.#userContext = userContext;
    this.#network = network;
    this.#settings = userVar(NOTIFICATION_SETTINGS_VAR, { defaultValue: {}, userContext });
    this.#inbox = new Inbox(userContext);
    this.#live = new LiveSummary(() => this.#settings() ?? {});
    this.#courier = new Courier(network);
    this.#outbox = new Outbox(userContext, this.#courier);
  }

  get summary(): Subscribable<NotificationSummary> {
    return this.#live.summary;
  }

  /** Completes when the summary is current and deliveries go on. A failed start is tried again. */
  start(): Promise<void> {
    this.#started ??= this.#start().catch((error) => {
      for (const stop of this.#stops.splice(0)) stop();
      this.#started = undefined;
      throw error;
    });
    return this.#started;
  }

  /** Answers how many recipients it is on its way to. Those who are no members are left out. */
  async notify(unparsed: NotifyInput, source: NotificationSource): Promise<number> {
    const input = parseNotifyInput(unparsed, source);
    const { userId: fromUserId } = this.#userContext;
    const named = input.recipientUserIds ?? [fromUserId];
    const recipients = await this.#membersAmong(named, source.groupId);
    if (recipients.length === 0 && named.length > 0) {
      throw new Error('None of the recipients is a member of this group');
    }
    const isOfGroupPackage = source.sourcePackageId && source.groupId !== fromUserId;
    if (isOfGroupPackage && recipients.includes(fromUserId)) {
      this.#countRecordOf(source.groupId);
    }
    const name = (await this.#userContext.getMe())?.name;
    const sender = { ...source, fromUserId, fromName: toFromName(name) };
    await this.#dispatch(recipients.map((recipient) => makeDelivery(input, sender, recipient)));
    return recipients.length;
  }

  /** Answers how many of the user's own were retracted. */
  async retract(unparsed: RetractInput, source: NotificationSource): Promise<number> {
    const { key, recipientUserIds = [] } = parseRetractInput(unparsed);
    const { userId: fromUserId } = this.#userContext;
    const recipients = await this.#membersAmong([fromUserId, ...recipientUserIds], source.groupId);
    const retraction = {
      retract: true as const,
      ...source,
      key,
      fromUserId,
      createdAt: Date.now(),
    };
    return this.#dispatch(
      recipients.map((recipientUserId) => ({ ...retraction, recipientUserId })),
    );
  }

  /** Stores a delivery, or applies a retraction, from another device. Fails for one it refuses. */
  async receive(unparsed: unknown, sender: ProvenSender): Promise<void> {
    this.#countRecordOf(sender.userId ?? '');
    await this.#accept(unparsed, sender);
  }

  /** Receives an envelope from the mailbox, which has limits of its own. */
  async receiveEnvelope(envelope: { readonly box: DataBox }): Promise<void> {
    const { userId, keys } = this.#network.connectionManager.localDevice;
    const account = { userContext: this.#userContext, keys };
    const secretKey = await keyThatOpens(envelope.box, account);
    const opened = openNotificationEnvelope(envelope, { userId, secretKey });
    const record = opened.delivery ?? opened.retraction;
    await this.#accept(record, { userId: record.fromUserId, publicKey: opened.senderPublicKey });
  }

  /** Call it again whenever the mailbox has come within reach: what waits is offered at once. */
  setMailbox(mailbox: NotificationMailbox | undefined): void {
    this.#courier.mailbox = mailbox;
    this.#outbox.retry();
  }

  list(query: NotificationQuery): Promise<NotificationRow[]> {
    return this.#inbox.list(query);
  }

  /** Answers how many notifications were changed. */
  async act(input: NotificationActionInput): Promise<number> {
    const updated = await this.#inbox.act(input);
    // Even when nothing changed: the caller's list may show what another device has dealt with.
    this.#live.publish();
    return updated;
  }

  /** The notifications that are neither dealt with nor expired, oldest first. */
  async unhandled(): Promise<NotificationRow[]> {
    await this.start();
    return this.#live.rows();
  }

  async settings(): Promise<NotificationSettings> {
    await this.#settings.ensureLoaded();
    return this.#settings() ?? {};
  }

  attention(row: NotificationRow, now: number, isPaused: boolean): NotificationAttention {
    return this.#live.attention(row, now, isPaused);
  }

  async awayAfterMs(): Promise<number> {
    return notificationAwayAfterMs(await this.settings());
  }

  setPresence(state: Presence['state'], lastInputAt?: number): void {
    this.presence({ state, lastInputAt });
  }

  dispose(): void {
    for (const stop of this.#stops.splice(0)) stop();
    this.#outbox.dispose();
    this.#live.dispose();
  }

  async #start(): Promise<void> {
    const { connectionManager } = this.#network;
    const changedIds = new Set<string>();
    let isLoaded = false;
    const rows = this.#inbox.table.dataChanged.subscribe(({ dataObject: row, op }) => {
      if (!isLoaded) changedIds.add(row.notificationId);
      this.#live.note(row, op === 'delete');
    });
    // A member who has recovered can be reached once somebody has let them in again.
    const members = this.#userContext.subscribeToDataChangedAcrossAllGroups<GroupMember>(
      groupMembersTableName,
      ({ data }) => this.#outbox.retry(data.dataObject.userId),
    );
    // What was posted to them before waits until their new key is accepted here.
    const users = Users(this.#userContext.userDataContext).dataChanged.subscribe(({ dataObject }) =>
      this.#outbox.retry(dataObject.userId),
    );
    const settings = this.#settings.subscribe(() => this.#live.publish());
    this.#stops.push(
      () => rows.unsubscribe(),
      () => members.unsubscribe(),
      () => users.unsubscribe(),
      () => settings.dispose(),
      connectionManager.onLinkOpened(({ device }) => this.#outbox.retry(device.userId)),
      connectionManager.onSharingChanged(({ device }) => this.#outbox.retry(device.userId)),
      connectionManager.onResume(() => this.#live.publish()), // sleep stops the timers
    );
    await this.settings();
    for await (const row of this.#inbox.open()) {
      if (!changedIds.has(row.notificationId)) this.#live.note(row);
    }
    isLoaded = true;
    this.#live.publish();
    await this.#outbox.resume();
  }

  async #accept(unparsed: unknown, sender: ProvenSender): Promise<void> {
    const record = parseRecord(unparsed);
    const { recipientUserId, fromUserId, groupId } = record;
    if (recipientUserId !== this.#userContext.userId) {
      throw new Error('Notification is addressed to a different user');
    }
    if (fromUserId !== sender.userId) {
      throw new Error('Permission denied: fromUserId is not the calling user');
    }
    const from = await findMember(this.#userContext, groupId, fromUserId);
    if (!from || !(await findMember(this.#userContext, groupId, recipientUserId))) {
      throw new Error('Permission denied: sender and recipient must both be members of the group');
    }
    const authority = await getGroupAuthority(this.#userContext, groupId);
    const { publicKey = '' } = sender;
    if (!isGroupMember(authority, { userId: fromUserId, publicKey })) {
      // The letter comes again once the key is known. Others are behind it, so nobody waits.
      void learnPresentKeyInTurn(this.#userContext.userDataContext, fromUserId);
      throw new Error("Permission denied: the sender's key does not count in the group");
    }
    // The sender's name comes from their signed profile, if that has one, and not from the message.
    const fromName = toFromName(from.name);
    await this.#apply(
      fromName && !isNotificationRetraction(record) ? { ...record, fromName } : record,
    );
  }

  #countRecordOf(senderId: string): void {
    if (this.#allowance.take(senderId)) return;
    throw new Error('Too many notifications from this sender; try again later');
  }

  /** The user always counts, also in the personal store, which has no members. */
  async #membersAmong(userIds: readonly string[], groupId: string): Promise<string[]> {
    const members: string[] = [];
    for (const userId of new Set(userIds)) {
      const isOwn = userId === this.#userContext.userId;
      if (isOwn || (await findMember(this.#userContext, groupId, userId))) members.push(userId);
    }
    return members;
  }

  /** Answers how many of the user's own rows were retracted. */
  async #dispatch(records: readonly NotificationRecord[]): Promise<number> {
    const own = records.find(({ recipientUserId }) => recipientUserId === this.#userContext.userId);
    await this.#outbox.send(records.filter((record) => record !== own));
    return own ? this.#apply(own) : 0;
  }

  async #apply(record: NotificationRecord): Promise<number> {
    if (isNotificationRetraction(record)) return this.#inbox.retract(record);
    await this.#inbox.add(record, await this.settings());
    return 0;
  }
}

function toFromName(name: string | undefined): string | undefined {
  return name ? cutText(name, NOTIFICATION_FROM_NAME_MAX) : undefined;
}
