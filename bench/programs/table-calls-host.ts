// The real host, and beside it a bare socket that acknowledges with the same row.
import { serveCommands } from '../../test/support/commands';
import { type Note, notesMetaData } from '../../test/support/notes-table';
import { testUserContext } from '../../test/support/user-context';
import { serveLinks } from './link-servers';

export const commands = {
  async start(barePort: number) {
    const { userId, userDataContext } = await testUserContext({ isSingleton: true });
    const notes = userDataContext.tableContainer.getTable<Note>(notesMetaData());
    const note = await notes.save({ noteId: '', title: 'A note', stars: 3, createdAt: new Date() });
    const token = await serveLinks(barePort, (...message) => message.at(-1)(note));
    return { token, userId, noteId: note.noteId };
  },
};

serveCommands(commands);
