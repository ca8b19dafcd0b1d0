/*
 * Defines the texts that people write during a run, from rows shared in the group to variables of
 * one's own. A maker such as noteText takes a human and returns a thing that can read and write
 * its text on a given device. The helper writing turns a maker into a deed: it writes a text
 * numbered by the ledger's size, then notes what was written. shade stands apart, because its
 * scope changes from call to call. The list needs startList beforehand, as its deed only updates
 * an existing row.
 */
import { decryptData } from '../../../../sdk/crypto/boxes';
import { persistentVar } from '../../../../sdk/data/settings/persistent-var';
import { PersistentVars } from '../../../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../../../sdk/data/settings/update-variable';
import { idFromKey, newid } from '../../../../sdk/util/ids';
import { notesMetaData } from '../../../support/notes-table';
import { votesDefinition } from '../../../support/signed-table';
import type { Device, Human } from '../device';
import type { Thing } from '../ledger';
import type { Deed } from './deed';

export interface TextThing extends Thing {
  write(device: Device, text: string): Promise<unknown>;
}

/** A row that anybody in the group may change. */
const noteText = (): TextThing => ({
  name: 'the note',
  read: async (device) =>
    (await (await device.table(notesMetaData())).get(idFromKey('note')))?.title as string,
  // The id comes from a fixed key, so whichever device writes, it is the same row.
  write: async (device, title) =>
    (await device.table(notesMetaData())).save({ noteId: idFromKey('note'), title }),
});

/** A row that only its owner may change, and signs. */
const pageText = ({ name, identity: { userId: voter } }: Human): TextThing => ({
  name: `the page of ${name}`,
  // Looks for the page by its owner, not by the reading device's user, so any member's device can
  // be asked about it.
  read: async (device) => {
    const pages = await device.table(votesDefinition(['poll']));
    return (await pages.findOne({ voter }))?.note as string | undefined;
  },
  write: async (device, text) =>
    (await device.table(votesDefinition(['poll']))).save({ voter, poll: 'page', note: text }),
});

/** The group's. */
const settingText = (): TextThing => ({
  name: 'the setting',
  read: async ({ group }) =>
    (await PersistentVars(group!.dataContext).findOne({ name: 'colour' }))?.value.value as string,
  write: async ({ group }, value) => {
    const variables = PersistentVars(group!.dataContext);
    const form = { persistentVarId: '', name: 'colour', scope: 'group' } as const;
    // Keeps the id of a setting that the device already has; the form serves only where none is
    // found.
    const row = (await variables.findOne({ name: 'colour' })) ?? form;
    await variables.save({ ...row, value: { value } });
  },
});

/** Where everybody in the group can read what a member has written. */
export const SHARED_TEXTS = [noteText, pageText, settingText];
/**
 * These share their makers with SHARED_TEXTS, so a picture and a plain text can replace one
 * another in the same place.
 */
export const [note, page, setting] = [writing(noteText), writing(pageText), writing(settingText)];

const [LIST, SECRET] = ['list', 'secret'];

/** A setting of one's own, whose id is of an earlier generation until a newer program reads it. */
export const list = writing((human) => ({
  name: `the list of ${human.name}`,
  personalTo: human,
  read: async ({ person }) =>
    (await PersistentVars(person.personal).findOne({ name: LIST }))?.value.value as string,
  write: async ({ person }, value) => {
    const variables = PersistentVars(person.personal);
    // There is no fallback as in the group's setting: the row must have reached this device, and
    // saving it under its own id keeps that id in use.
    const row = (await variables.findOne({ name: LIST }))!;
    await variables.save({ ...row, value: { value } });
  },
}));

/** A secret of one's own, which each device must be able to open with the key that it has. */
export const secret = writing((human) => ({
  name: `the secret of ${human.name}`,
  personalTo: human,
  async read({ person, identity }) {
    const row = await PersistentVars(person.personal).findOne({ name: SECRET });
    // The stored value is opened with the reading device's own key. If decryptData throws, the
    // read still yields a text, which then differs from the one noted.
    try {
      return decryptData<string>(String(row?.value.value), identity.keys.secretKey);
    } catch {
      return 'unreadable';
    }
  },
  write: ({ person }, value) => {
    // The text is handed over in plain form with isSecret set, while reading has to decrypt it, so
    // the encryption belongs to the save.
    const form = { persistentVarId: '', name: SECRET, scope: 'user', isSecret: true } as const;
    return PersistentVars(person.personal).save({ ...form, value: { value } });
  },
}));

/** An app's variables of one name. One that stays on its device must not touch those that the others share. */
export const shade: Deed = async (team, device, choice) => {
  // Choice 3 gives user, 4 groupUser and 5 device.
  const scope = (['user', 'groupUser', 'device'] as const)[choice % 3]!;
  const value = `text ${team.ledger.size}`;
  const human = device.human;
  await device.run(() => updateVariable(shadeOn(device, scope), () => value));
  // Nothing is noted for the device scope, so the values expected of the shared scopes stay what
  // they were.
  if (scope === 'device') return void team.tell(device, 'sets a shade for this device');
  const thing: Thing = {
    name: `the ${scope} shade of ${human.name}`,
    personalTo: human,
    async read(reader) {
      const variable = shadeOn(reader, scope);
      // Loading must be finished first, because the call below returns the value without waiting.
      await variable.ensureLoaded();
      return variable();
    },
  };
  team.note(device, { thing, value, kind: 'change' });
};

function shadeOn({ person, group }: Device, scope: 'user' | 'groupUser' | 'device') {
  // The user and device scopes use the same name in the same personal data, so only the scope
  // tells them apart; groupUser lives in the group's data.
  const dataContext = scope === 'groupUser' ? group!.dataContext : person.personal;
  return persistentVar<string>('shade', scope, { dataContext });
}

export async function startList({ devices }: Human): Promise<void> {
  const desk = devices[0]!;
  // Created on the person's first device alone; the others have to receive it before they can
  // write the list.
  const row = { persistentVarId: newid(), name: LIST, scope: 'user' } as const;
  const variables = PersistentVars(desk.person.personal);
  await desk.run(() => variables.save({ ...row, value: { value: 'empty' } }));
}

function writing(thingOf: (human: Human) => TextThing): Deed {
  return async (team, device) => {
    const thing = thingOf(device.human);
    const value = `text ${team.ledger.size}`;
    // Noted only after the write succeeds, so a write that throws leaves no act behind.
    await device.run(() => thing.write(device, value));
    team.note(device, { thing, value, kind: 'change' });
  };
}
