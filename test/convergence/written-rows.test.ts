// What members write into a group, under the checks that judge it in real groups.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localGroupAccess } from '../../orvel-device/sync/group-access';
import type { DataContext } from '../../sdk/context/data-context';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { packageScopedTableId } from '../../sdk/orm/schema/definition-rules';
import { FieldType, type ITableMetaData } from '../../sdk/orm/types';
import { GroupMemberRole } from '../../sdk/system/levels';
import { getFullTableName } from '../../sdk/util/full-table-name';
import {
  deterministicGroupMemberId,
  deterministicPvarId,
  idFromKey,
  newid,
} from '../../sdk/util/ids';
import { silenceConsole } from '../support/console';
import { openGroupStore } from '../support/group-store';
import { notesMetaData } from '../support/notes-table';
import {
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
} from '../support/people';
import { playSeeds, type SeededRandom, seededRandom } from '../support/seeded-random';
import { votesDefinition } from '../support/signed-table';
import { converge, forgeChange, type SyncedStore } from '../support/synced-stores';

const { Reader, Writer } = GroupMemberRole;
/** What the program refuses to its user, too. */
const REFUSAL = /isn't a Writer|was deleted/;

silenceConsole();

/** The same on every device, and it hardly moves, so that many write at one moment. */
let time = Date.now();
const [ann, bob, cat] = [newIdentity('Ann'), newIdentity('Bob'), newIdentity('Cat')];

async function open(identity: Identity): Promise<Person> {
  const localUser = localGroupAccess(identity.userId, () => person.userContext);
  const storeOptions = { now: () => time, localUser };
  const person: Person = await openPerson(identity, { storeId: newid(), storeOptions });
  return person;
}

async function join(group: DataContext, identity: Identity): Promise<SyncedStore> {
  const person = await open(identity);
  await joinGroup(group, person, Writer);
  return openGroupStore(person, group.dataContextId);
}

/** Ann's device, Bob's two and Cat's. */
async function openTeam(): Promise<[SyncedStore, SyncedStore, SyncedStore, SyncedStore]> {
  const founder = await open(ann);
  const group = await foundGroup(founder);
  const atAnn = await openGroupStore(founder, group.dataContextId);
  const [atBob, atCat] = [await join(group, bob), await join(group, cat)];
  const phone = await open(bob);
  await Groups(phone.personal).save(
    (await Groups(atBob.user.userContext.userDataContext).list())[0]!,
  );
  const atBobsPhone = await openGroupStore(phone, group.dataContextId);
  for (const store of [atBob, atCat]) await store.pullFrom(atAnn);
  await atBobsPhone.pullFrom(atBob); // an empty store knows nobody but its own user's devices
  return [atAnn, atBob, atBobsPhone, atCat];
}

async function setRoleOfCat(group: DataContext, role: GroupMemberRole): Promise<void> {
  const members = GroupMembers(group);
  const id = deterministicGroupMemberId(group.dataContextId, cat.userId);
  const { publicKey: _, ...membership } = (await members.get(id))!;
  await members.signAndSave({ ...membership, role });
}

async function playHistory({ below, pick }: SeededRandom): Promise<void> {
  const stores = await openTeam();
  const [atAnn, atBob, atBobsPhone] = stores;
  const group = atAnn.dataContext;
  const packageId = newid();
  const [notes, votes] = [notesMetaData(), votesDefinition(['poll'])].map((metaData) => ({
    ...metaData,
    packageId,
    tableId: packageScopedTableId(packageId, metaData.name),
    versionNumber: 1,
  })) as [ReturnType<typeof notesMetaData>, ReturnType<typeof votesDefinition>];
  const setting = newid();
  const voterIds = new Set<unknown>();

  async function vote(store: SyncedStore): Promise<void> {
    const ballot = { voter: store.userId, poll: 'lunch', weight: below(99) };
    await (await store.table(votes)).save(ballot);
    voterIds.add(store.userId);
  }
  async function write(store: SyncedStore): Promise<void> {
    const { dataContext } = store;
    const noteId = idFromKey(pick(['x', 'y']));
    const title = `${below(1000)}`;
    await pick([
      () => vote(store),
      async () => {
        const table = await store.table(notes);
        const note = (await table.get(noteId)) ?? { noteId, title };
        await table.save({ ...note, ...pick([{ title }, { stars: below(9) }]) });
      },
      async () => void (await (await store.table(notes)).delete(noteId)),
      async () => {
        const row = {
          persistentVarId: deterministicPvarId(setting),
          name: setting,
          scope: 'group' as const,
        };
        await PersistentVars(dataContext).save({ ...row, value: { value: title } });
      },
      // Somebody's own program writes what the field cannot hold.
      async () => {
        const note = { tableName: getFullTableName(notes), recordId: noteId };
        const variable = { tableName: 'PersistentVars', recordId: deterministicPvarId(setting) };
        const forged = pick([
          plantedDefinition(notes),
          { ...note, path: '/stars', value: 'many' },
          { ...note, path: '/title' },
          { ...variable, path: '/value', value: 'text' },
        ]);
        const sender = { userId: bob.userId, publicKey: bob.keys.publicKey };
        await store.receive([forgeChange(forged, time)], sender);
      },
    ])();
  }
  const viewOf = async ({ dataContext }: SyncedStore) => ({
    notes: await rowsOf(dataContext, getFullTableName(notes)),
    votes: await rowsOf(dataContext, getFullTableName(votes)),
    settings: await PersistentVars(dataContext).list({ name: setting }),
  });

  for (let steps = 30 + below(30); steps > 0; steps--) {
    time += below(3);
    const store = pick(stores);
    const isMeeting = below(2) === 0;
    await (isMeeting ? store.pullFrom(pick(stores)) : write(store)).catch((error) =>
      assert.match(error.message, REFUSAL),
    );
    if (below(12) === 0) await setRoleOfCat(group, pick([Reader, Writer]));
  }
  time += 60_000;
  for (const store of [atBob, atBobsPhone]) await vote(store);
  for (const store of stores) for (const table of [notes, votes]) await store.table(table);
  await converge(...stores);
  await setRoleOfCat(group, pick([Reader, Writer]));
  const expected = await viewOf(atAnn);
  const late = await join(group, newIdentity('Late'));
  for (const table of [notes, votes]) await late.table(table);
  await late.pullFrom(atAnn);
  assert.deepEqual(await viewOf(late), expected, 'who comes late has other rows');
  await setRoleOfCat(group, Writer);
  await converge(...stores);
  const [first, ...others] = await Promise.all(stores.map(viewOf));
  for (const view of others) assert.deepEqual(view, first);
  assert.deepEqual(new Set(first!.votes.map(({ voter }) => voter)), voterIds);
  for (const store of [...stores, late]) await store.close();
}

/** Stored before the package comes, it has the table built with fields that are not the package's. */
function plantedDefinition({ tableId = '', versionNumber = 0, ...metaData }: ITableMetaData) {
  const fields = metaData.fields.map((field) =>
    field.name === 'title' ? { ...field, type: FieldType.Date } : field,
  );
  const name = getFullTableName(metaData);
  const planted = { ...metaData, tableId, versionNumber, fields };
  const value = { tableId, name, versionNumber, metaData: planted };
  return { tableName: 'TableDefinitions', recordId: tableId, value, createdAt: versionNumber };
}

async function rowsOf({ tableContainer }: DataContext, tableName: string) {
  return tableContainer.getTable(tableName).list();
}

test('everybody ends with the same rows, and nobody loses a vote', () =>
  playSeeds(20, 'written-rows', (seed) => playHistory(seededRandom(Math.imul(seed, 0x9e3779b1)))));
