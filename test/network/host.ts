// The whole application, with the commands that plant faults in its stores.
import '../../server/main';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { serviceCommands } from '../support/service-commands';

const commands = { ...appCommands, ...serviceCommands };
export type NetworkHostCommands = typeof commands;

serveCommands(commands);
