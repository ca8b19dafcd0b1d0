// The whole application with its window, whose user can also be admitted to a group.
import '../../server/main';
import { appCommands } from '../support/app-commands';
import { serveCommands } from '../support/commands';
import { memberCommands } from '../support/member-commands';

const commands = { ...memberCommands, ...appCommands };
export type JourneyCommands = typeof commands;

serveCommands(commands);
