// What tests of the system's services ask of a peer process, beside `peerCommands`.

import type { NotificationMailbox } from '../../orvel-device/notifications/courier';
import { getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { changesToBytes } from '../../orvel-device/sync/exchange/protocol';
import { getUserContext } from '../../sdk/context/current';
import { chooseDataContext, resolveEndpointIn } from '../../sdk/contracts/router/data-context';
import type { ContractCall, ContractNotification } from '../../sdk/contracts/types';
import { Groups } from '../../sdk/data/groups/groups';
import type { NotificationEnvelope } from '../../sdk/data/notifications/envelope';
import {
  type NotificationSettings,
  notificationSettingsVar,
} from '../../sdk/data/notifications/settings';
import { Users } from '../../sdk/data/users/users';
import { ConsoleLogs, type LogLevel } from '../../sdk/logging/console-logs-table';
import type { Row } from '../../sdk/orm/types';
import { newid } from '../../sdk/util/ids';
import { nextTurn } from '../../sdk/util/timers';
import { NOTES, type Note, notesMetaData } from './notes-table';
import { forgeChange } from './synced-stores';

export interface Caller {
  /** The personal store unless given. */
  storeId?: string;
  packageId?: string;
  /** Another device that is to run the tool. */
  deviceId?: string;
}

const notifications: ContractNotification[] = [];
const mail: NotificationEnvelope[] = [];

export const serviceCommands = {
  async callContract(call: ContractCall, { storeId, packageId, deviceId }: Caller) {
    const dataContext = chooseDataContext(await getUserContext(), storeId);
    const { dataContextId, userContext } = dataContext;
    const { userId } = userContext;
    const user = { callerUserId: userId, localUserId: userId };
    const context = { ...user, dataContext, callerPackageId: packageId };
    const notify = async (notification: ContractNotification) => notifications.push(notification);
    const addressed = { ...call, dataContextId, targetDeviceId: deviceId };
    const endpoint = await resolveEndpointIn(dataContext, { ...addressed, context, notify });
    return endpoint.handleCall(addressed, context);
  },
  published: (id: string) =>
    notifications.filter(({ subscriptionId }) => subscriptionId === id).map(({ value }) => value),

  async sql(statement: string, storeId?: string): Promise<Row[]> {
    const { db } = (await storeOf(storeId)).store;
    if (statement.startsWith('SELECT')) return db.all(statement);
    return db.exec(statement).then(() => []);
  },
  async rename(name: string) {
    const userContext = await getUserContext();
    await Users(userContext.userDataContext).signAndSave({ ...(await userContext.getMe())!, name });
  },
  async renameGroup(groupId: string, name: string) {
    const groups = Groups((await getUserContext()).getDataContext(groupId));
    await groups.signAndSave({ ...(await groups.get(groupId))!, name });
  },
  /** A millisecond apart from the time answered, two hours ago: rows a day old are cleaned away. */
  async writeLogs(level: LogLevel, messages: string[]): Promise<number> {
    const from = Date.now() - 7_200_000;
    const row = { level, process: 'host', processInstanceId: 'one' };
    for (const [index, message] of messages.entries()) {
      await (await ConsoleLogs()).save({
        ...row,
        logId: newid(),
        timestamp: from + index,
        message,
      });
    }
    return from;
  },
  /** Writes a change that no device can make a row of, since the note has no title. */
  writeBrokenNote: (storeId?: string, noteId = newid()) =>
    receiveNote({ noteId, stars: 1 }, Date.now(), storeId),
  /** Writes a note as of two hours ago: the latest changes are left out of comparisons. */
  writeOldNote: (title: string) => receiveNote({ title }, Date.now() - 7_200_000),
  /** Saves into a table whose titles are unique, so that two devices can collide. */
  async saveLabel(title: string): Promise<string> {
    const noteId = newid();
    await (await labels()).save({ noteId, title });
    return noteId;
  },
  labelIds: async () =>
    (await (await labels()).list({}, { sortBy: ['title'] })).map(({ noteId }) => noteId),

  async setNotificationSettings(settings: NotificationSettings) {
    await notificationSettingsVar.loadingPromise;
    notificationSettingsVar(settings);
    await notificationSettingsVar.loadingPromise;
  },
  /** Gives this device a mailbox that takes everything. Answers what it has taken so far. */
  async openMailbox() {
    const post: NotificationMailbox['post'] = async (envelope) => mail.push(envelope) > 0;
    (await runtime()).notifications.setMailbox({ post });
    return mail;
  },
  receiveEnvelope: async (envelope: NotificationEnvelope) =>
    (await runtime()).notifications.receiveEnvelope(envelope),
};

/** As if another device had sent it, so nothing checks it first. Answers its id. */
async function receiveNote(
  { noteId = newid(), ...fields }: Partial<Note>,
  madeAt: number,
  storeId?: string,
): Promise<string> {
  const sync = await storeOf(storeId);
  (await getUserContext()).getDataContext(storeId).tableContainer.getTable(notesMetaData());
  const change = forgeChange(
    { tableName: NOTES, recordId: noteId, value: { noteId, ...fields } },
    madeAt,
  );
  const { userId, keys } = (await runtime()).connectionManager.localDevice;
  const page = { changes: changesToBytes([change]), through: 1 };
  const call = async (_name: string, request: unknown) =>
    Object(request).after ? { changes: changesToBytes([]), through: 1 } : page;
  await sync.pull({
    deviceId: newid(),
    userId,
    publicKey: keys.publicKey,
    call,
    turn: nextTurn,
    pause: nextTurn,
  });
  return noteId;
}

async function labels() {
  const metaData = notesMetaData({
    name: 'Labels',
    tableId: '000tbl0labels000000000001',
    indexes: [{ fields: ['title'], unique: true }],
  });
  return (await getUserContext()).userDataContext.tableContainer.getTable<Note>(metaData);
}

async function runtime() {
  return getDeviceRuntime(await getUserContext());
}

async function storeOf(storeId?: string) {
  const { syncEngine, userContext } = await runtime();
  return syncEngine.store(storeId || userContext.userId);
}
