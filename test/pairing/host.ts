// The whole application, with rows to synchronise and a way to die at a chosen moment.
import '../../server/main';
import { fstatSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Ceremony } from '../../orvel-device/pairing/ceremony';
import { PairingChannel } from '../../orvel-device/pairing/channel';
import { getUserContext } from '../../sdk/context/current';
import { Devices } from '../../sdk/data/devices/devices';
import { Groups } from '../../sdk/data/groups/groups';
import { Notifications } from '../../sdk/data/notifications/notifications';
import { groupUserVar } from '../../sdk/data/settings/persistent-var';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { getMe } from '../../sdk/data/users/users';
import type { PairingPhase } from '../../sdk/pairing/state';
import { TrustLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { getAdvertisedPeerAddresses } from '../../server/connections/local-addresses';
import { credentialStore } from '../../server/credentials/credential-store';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { connectToAddress } from '../support/connect-to-address';
import { type Note, notesMetaData } from '../support/notes-table';

const die = () => process.kill(process.pid, 'SIGKILL');

const commands = {
  ...appCommands,
  address: () => getAdvertisedPeerAddresses()[0] ?? '',
  connectToAddress,
  storedRecord: () => credentialStore.getCredentialRecord(),
  setVariable: (name: string, value: unknown) => updateVariable(groupUserVar(name), () => value),

  async addNotes(count: number, storeId?: string): Promise<void> {
    const notes = Array.from({ length: count }, (_, at) => ({ noteId: newid(), title: `${at}` }));
    await (await notesOf(storeId)).bulkSave(notes);
  },

  /** A device that was last seen this long ago. Answers its id. */
  async addDevice(name: string, ageMs: number, isOwn = true): Promise<string> {
    const { userId, userDataContext } = await getUserContext();
    const lastSeen = new Date(Date.now() - ageMs);
    const row = { deviceId: newid(), userId: isOwn ? userId : newid(), name, lastSeen };
    await Devices(userDataContext).save({
      ...row,
      firstSeen: lastSeen,
      trustLevel: TrustLevel.Known,
    });
    return row.deviceId;
  },

  /** What every device of the user must agree on. */
  async account() {
    const { userId, groupIds, userDataContext } = await getUserContext();
    const noteCounts: Record<string, number> = { personal: await (await notesOf()).count() };
    for (const groupId of groupIds()) {
      const group = await Groups(userDataContext).get(groupId);
      noteCounts[group?.name ?? groupId] = await (await notesOf(groupId)).count();
    }
    const variables = await PersistentVars(userDataContext).list({
      scope: { $in: ['user', 'groupUser'] },
    });
    const settings = Object.fromEntries(variables.map(({ name, value }) => [name, value.value]));
    return { userId, name: (await getMe()).name, noteCounts, settings };
  },

  async notificationTitles(): Promise<string[]> {
    const { userDataContext } = await getUserContext();
    return (await Notifications(userDataContext).list()).map(({ title }) => title);
  },

  /** On entering the phase, or when that message has arrived and is not yet acted on. */
  dieAt(moment: PairingPhase | 'receipt' | 'accepted'): void {
    const { show } = Ceremony.prototype;
    Ceremony.prototype.show = function (phase, details) {
      show.call(this, phase, details);
      // The source is "connecting" from the start, and has a room only once it knows its expiry.
      if (phase === moment && (phase !== 'connecting' || this.state.expiresAt)) die();
    };
    const { receive } = PairingChannel.prototype;
    PairingChannel.prototype.receive = async function (this: PairingChannel, ...types) {
      const message = await receive.apply(this, types);
      if (message.type === moment) die();
      return message;
    } as typeof receive;
  },
};
export type PairingHost = typeof commands;

async function notesOf(storeId?: string) {
  const { tableContainer } = (await getUserContext()).getDataContext(storeId);
  return tableContainer.getTable<Note>(notesMetaData());
}

// A host that has restarted itself has no pipes. It leaves its id, by which the test ends it.
const hasRestarted = fstatSync(process.stdin.fd).isCharacterDevice();
if (hasRestarted) writeFileSync(join(homedir(), 'restarted'), String(process.pid));
else serveCommands(commands);
