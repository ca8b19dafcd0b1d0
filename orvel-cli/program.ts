/*
 * Builds the command line: the global options, the commands that have modules of their own, and
 * `new-id`, which is small enough to sit here. Each `add…` call hangs its commands on the one
 * `program`, and nothing is parsed or run until the caller calls `parseAsync` on the result, as
 * main.ts does.
 */
import { Command } from 'commander';
import { newid } from '../sdk/util/ids';
import { addCommand } from './command';
import { addAppCommands } from './commands/app';
import { addDbCommands } from './commands/db';
import { addDevicesCommand } from './commands/devices';
import { addGroupsCommands } from './commands/groups';
import { addLogsCommand } from './commands/logs';
import { addNewIdentityCommand } from './commands/new-identity';
import { addPackagesCommands } from './commands/packages';
import { addToolsCommands } from './commands/tools';
import { addUiCommands } from './commands/ui';
import { addGitRemoteHelperCommand } from './git/remote-helper';
import { printRecord } from './output';

const ABOUT_OUTPUT = `Errors and warnings go to standard error. The exit code is 1 when a command fails.
Whatever has no command of its own is a tool: see "orvel tools list".`;

export function createProgram(): Command {
  const program = new Command('orvel')
    .description('Work with the Orvel application that runs on this computer.')
    .option('-c, --context <groupId>', 'work in a group instead of the personal store')
    .option('--device <deviceId>', 'work on a connected device that trusts you as Self')
    .option('--json', 'print JSON: one object, or one on each line for a list')
    .configureHelp({ showGlobalOptions: true })
    .addHelpText('after', `\n${ABOUT_OUTPUT}\n\nExample:\n  orvel tools run app-version`);

  addPackagesCommands(program);
  addToolsCommands(program);
  addLogsCommand(program);
  addUiCommands(program);
  addDbCommands(program);
  addAppCommands(program);
  addDevicesCommand(program);
  addGroupsCommands(program);
  addGitRemoteHelperCommand(program);
  addCommand(program, 'new-id', 'print a new id', 'orvel new-id').action(() => {
    const id = newid();
    // `program.opts()` is read inside the action, since `--json` is known only after parsing.
    printRecord(program.opts(), { id }, id);
  });
  addNewIdentityCommand(program);
  return program;
}
