// The whole application, as `startApp` runs it.
import '../../../server/main';
import { appCommands } from '../app-commands';
import { serveCommands } from '../commands';

serveCommands(appCommands);
