// The real host, and beside it a bare socket that acknowledges with the same row.
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Server } from 'socket.io';
import { getClientToken } from '../server/loopback/client-token';
import { setupFrontendServer } from '../server/loopback/frontend-server';
import { serveCommands } from '../test/support/commands';
import { type Note, notesMetaData } from '../test/support/notes-table';
import { testUserContext } from '../test/support/user-context';

/**
 * Starts both servers in this process and returns what a client needs to reach them. The bare one
 * listens on the port it is given.
 */
export const commands = {
  async start(barePort: number) {
    const { userId, userDataContext } = await testUserContext({ isSingleton: true });
    const notes = userDataContext.tableContainer.getTable<Note>(notesMetaData());
    const note = await notes.save({ noteId: '', title: 'A note', stars: 3, createdAt: new Date() });
    await setupFrontendServer();
    const httpServer = createServer();
    // With emitWithAck the last argument is the acknowledgement. Whatever was asked, the reply is
    // the note saved above, without any lookup, so the payload matches the real answer.
    new Server(httpServer, { transports: ['websocket'] }).on('connection', (socket) =>
      socket.on('tableMethodCall', (...message) => message.at(-1)(note)),
    );
    // Waits until the port is open, so the caller can connect as soon as start returns.
    await once(httpServer.listen(barePort, '127.0.0.1'), 'listening');
    return { token: getClientToken(), userId, noteId: note.noteId };
  },
};

serveCommands(commands);
