// A peer process that can also move the same rows with nothing but a socket and the driver.

import { once } from 'node:events';
import { createServer } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { Server } from 'socket.io';
import { io, type Socket } from 'socket.io-client';
import { getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { getUserContext } from '../../sdk/context/current';
import { batchesOf } from '../../sdk/util/batches';
import { sleep } from '../../sdk/util/timers';
import { openForWriting } from '../../server/database/encrypted-file';
import { serveCommands } from '../../test/support/commands';
import { TEST_DB_SECRET } from '../../test/support/database';
import type { Note } from '../../test/support/notes-table';
import { newNote, notesOf, peerCommands, remoteNotes } from '../../test/support/peer-commands';
import { timeMs } from '../measure';

const PAGE_SIZE = 1000;

/**
 * The table below is created without a check for an existing one, so the process needs a home
 * directory that holds no such file yet.
 */
const db = openForWriting(join(homedir(), 'bare.sqlite'), TEST_DB_SECRET);
// Without a rowid the rows themselves lie in the order of noteId, so a page is read in one walk
// along the key.
db.exec('CREATE TABLE Notes (noteId TEXT PRIMARY KEY, title TEXT, stars REAL) WITHOUT ROWID');
const insert = db.prepare('INSERT INTO Notes VALUES (@noteId, @title, @stars)');
/**
 * One commit for the whole array. If an insert fails, as on a noteId that exists, none of the rows
 * stay.
 */
const insertAll = db.transaction((notes: Note[]) => {
  for (const note of notes) insert.run(note);
});
/**
 * Starts strictly after the given id, so successive pages neither repeat a row nor skip one.
 */
const pageAfter = db.prepare(
  `SELECT * FROM Notes WHERE noteId > ? ORDER BY noteId LIMIT ${PAGE_SIZE}`,
);
const lastId = db.prepare("SELECT coalesce(max(noteId), '') FROM Notes").pluck();

/**
 * The server is set by listenBare in the sending process, the socket by connectBare in the
 * receiving one, and the arrival by either expect command. Commands that use them must come later.
 */
let server: Server;
let socket: Socket;
let arrival: Promise<number>;

/** One clock for all processes of the machine. */
const nowMs = () => Number(process.hrtime.bigint()) / 1e6;

/**
 * The monitor records in nanoseconds how late the event loop gets round to its timer, and the
 * worst delay is answered in milliseconds: 12,000,000 becomes 12.
 */
async function longestStallMs(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  await sleep(5); // a stall counts only between two of its ticks
  await work();
  await sleep(5);
  delays.disable();
  return delays.max / 1e6;
}

export const commands = {
  ...peerCommands,

  async listenBare(port: number): Promise<void> {
    const httpServer = createServer();
    server = new Server(httpServer, { transports: ['websocket'] });
    server.on('connection', (client) => {
      client.on('page', (after, answer) => answer(pageAfter.all(after)));
    });
    await once(httpServer.listen(port, '127.0.0.1'), 'listening');
  },
  async connectBare(port: number): Promise<void> {
    socket = io(`ws://127.0.0.1:${port}`, { transports: ['websocket'] });
    await new Promise<void>((resolve) => socket.once('connect', resolve));
  },

  saveManyBare: (count: number) => insertAll(Array.from({ length: count }, newNote)),
  /** Dialling and the handshake count. A row's event comes after its commit. */
  timeCatchUp: (address: string, count: number, storeId?: string) =>
    timeMs(() => Promise.all([remoteNotes(count, storeId), peerCommands.connect(address)])),
  // Each page must be stored before the next is asked for, because the position is read back from
  // the table. For 10,000 missed rows that makes ten full pages and an eleventh, empty one that
  // ends the loop.
  timeCatchUpBare: () =>
    timeMs(async () => {
      for (;;) {
        const page: Note[] = await socket.emitWithAck('page', lastId.get());
        if (page.length === 0) return;
        insertAll(page);
      }
    }),

  longestStallOfCatchUp: (address: string, count: number) =>
    longestStallMs(() => Promise.all([remoteNotes(count), peerCommands.connect(address)])),
  /** Every row is written again first, so that each leaves a superseded change to delete. */
  async longestStallOfCompaction(): Promise<number> {
    // In one bulk they would leave a log of 200 MB, whose cutting short is no part of this.
    for (const page of batchesOf(await peerCommands.rows(), PAGE_SIZE))
      await notesOf().bulkSave(page, { saveAsSnapshot: true });
    // The store is looked up before the watch begins, so that only the compaction can cause the
    // stall.
    const userContext = await getUserContext();
    const store = await getDeviceRuntime(userContext).syncEngine.store(userContext.userId);
    return longestStallMs(() => store.compactDatabase(Number.POSITIVE_INFINITY));
  },
  timePageBare(): Promise<number> {
    // Rows are made before the clock starts, which leaves just the transaction in the time.
    const page = Array.from({ length: PAGE_SIZE }, newNote);
    return timeMs(() => insertAll(page));
  },

  // Returns at once and keeps the promise for arrivedAt. Waiting here would never end, since the
  // caller saves only after this command has answered.
  expectOne(): void {
    arrival = remoteNotes(1).then(nowMs);
  },
  expectOneBare(): void {
    arrival = new Promise((resolve) => {
      socket.once('note', (note: Note) => {
        // Stored before the time is read, so the bare figure includes a write on the receiving
        // side too.
        insert.run(note);
        resolve(nowMs());
      });
    });
  },
  arrivedAt: () => arrival,
  /** Both answer when they began. */
  async saveOne(): Promise<number> {
    // The elements are evaluated from left to right, so the note is already made when the clock is
    // read.
    const [note, startedAt] = [newNote(), nowMs()];
    await notesOf().save(note);
    return startedAt;
  },
  saveOneBare(): number {
    const [note, startedAt] = [newNote(), nowMs()];
    // The row is committed before it is sent, so the sender's write is part of the measured time.
    insert.run(note);
    server.emit('note', note);
    return startedAt;
  },
};

serveCommands(commands);
