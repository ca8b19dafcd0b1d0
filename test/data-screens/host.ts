// The whole application, with what the tests of the settings and data screens ask of it besides.
import '../../server/main';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getDefaultDataContext } from '../../sdk/context/current';
import { thisDeviceId } from '../../sdk/data/devices/devices';
import { type PeerType, PeerTypes } from '../../sdk/data/peer-types';
import {
  getPersistentVar,
  type PersistentVarRow,
  PersistentVars,
} from '../../sdk/data/settings/persistent-vars-table';
import { getMe, type User, Users } from '../../sdk/data/users/users';
import { newid } from '../../sdk/util/ids';
import { getAppUpdateController } from '../../server/app-updates/app-updates';
import { getDesktop } from '../../server/desktop/current';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { notesMetaData } from '../support/notes-table';

const commands = {
  ...appCommands,
  me: getMe,
  deviceId: () => thisDeviceId(),
  changeMe: async (changes: Partial<User>) =>
    Users().signAndSave({ ...(await getMe()), ...changes }),
  variable: (name: string) => getPersistentVar(name),
  saveVariable: (row: PersistentVarRow) => PersistentVars().save(row),
  valueTypes: () => PeerTypes().list(),
  saveValueType: (row: PeerType) => PeerTypes().save(row),
  clipboard: () => getDesktop().clipboard.read(),

  async addNotes(...titles: string[]): Promise<void> {
    const notes = (await getDefaultDataContext()).tableContainer.getTable(notesMetaData());
    for (const title of titles) await notes.save({ noteId: newid(), title });
  },

  /** Writes a file in the application's own folder, and answers its path. */
  writeUserData(name: string, text: string): string {
    const path = join(getDesktop().app.paths.userData, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
    return path;
  },

  /** Accepts requests to restart without obeying them: the new process would outlive the test. */
  ignoreRestarts(): void {
    const controller = getAppUpdateController();
    controller.installUpdateAndRestart = () => ({
      action: 'restarting',
      status: controller.status(),
    });
  },
};

export type DataScreenCommands = typeof commands;

serveCommands(commands);
