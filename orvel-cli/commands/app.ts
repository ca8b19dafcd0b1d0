/*
 * Adds the app command with its status subcommand to the command line. The status action runs
 * within a session, asks the application's update tools once, and prints the answer as aligned
 * lines.
 */
import type { Command } from 'commander';
import type { AppUpdatesContract } from '../../sdk/contracts/system/app-updates';
import { appUpdatesContractId } from '../../sdk/system/ids';
import { addCommand, withSession } from '../command';
import { printRecord } from '../output';
import type { Session } from '../session';

export function addAppCommands(program: Command): void {
  const app = addCommand(program, 'app', 'the application itself', 'orvel app status');
  const description = 'print its version, platform and update state';
  addCommand(app, 'status', description, 'orvel app status --device <deviceId>').action(
    withSession(status),
  );
}

async function status(session: Session): Promise<void> {
  const tools = session.inPersonalStore.tools<AppUpdatesContract['tools']>(appUpdatesContractId);
  const answer = await tools.getUpdateStatus();
  const { currentVersion, platform, supported, state, latestVersion, downloadPercent, error } =
    answer;
  // Compared with undefined because 0 is a real value: a download that has just begun shows (0 %).
  const progress = downloadPercent === undefined ? '' : ` (${downloadPercent} %)`;
  const valuesByLabel = {
    Version: currentVersion,
    Platform: platform,
    Updates: supported ? state + progress : 'this build does not update itself',
    Latest: latestVersion,
    Error: error,
  };
  // Lines without a value are dropped, so Latest and Error appear only when there is something to
  // tell. Labels are padded to ten characters: Version gets three spaces, Platform two.
  const lines = Object.entries(valuesByLabel).flatMap(([label, value]) =>
    value ? label.padEnd(10) + value : [],
  );
  printRecord(session, answer, lines.join('\n'));
}
