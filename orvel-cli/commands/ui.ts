/*
 * Adds a group of commands for the application's window: it can be reloaded, described as text, or
 * saved as an image. Each action is given a session by `withSession`, asks the host's shell tools
 * through `shellOf`, and passes the answer to `printRecord` along with a text for people to read.
 * The actions share no state and need no order among themselves.
 */
import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Command } from 'commander';
import type {
  HostShellTools,
  UIElementSnapshot,
} from '../../sdk/contracts/system/host-shell-shape';
import { hostShellContractId } from '../../sdk/system/ids';
import { newid } from '../../sdk/util/ids';
import { addCommand, withSession } from '../command';
import { printRecord, printTable } from '../output';
import type { Session } from '../session';

export function addUiCommands(program: Command): void {
  const ui = addCommand(program, 'ui', 'look at the window, or reload it', 'orvel ui screenshot');
  addCommand(ui, 'reload', 'reload the window', 'orvel ui reload').action(withSession(reload));
  addCommand(
    ui,
    'inspect',
    "print the window's address, route, text, and elements with their selectors",
    `orvel ui inspect && orvel tools run clickUI '{"selector":"#save"}'`,
  ).action(withSession(inspect));
  addCommand(
    ui,
    'screenshot',
    'save an image of the window and print its path',
    'orvel ui screenshot --device <deviceId>',
  ).action(withSession(screenshot));
}

async function reload(session: Session): Promise<void> {
  const answer = await shellOf(session).reloadUI();
  if (!answer.reloaded) throw new Error('The window was not reloaded.');
  printRecord(session, answer, 'Reloaded the window.');
}

async function inspect(session: Session): Promise<void> {
  const snapshot = await shellOf(session).inspectUI();
  const { url, title, route = '', text, elements } = snapshot;
  printRecord(session, snapshot, `URL:    ${url}\nTitle:  ${title}\nRoute:  ${route}\n\n${text}\n`);
  // The snapshot passed on above already holds the elements, so in JSON mode a table after it
  // would only spoil the output for a program that parses it.
  if (!session.json) printTable([['ELEMENT', 'TEXT', 'SELECTOR'], ...elements.map(elementToRow)]);
}

function elementToRow(element: UIElementSnapshot): string[] {
  const { tag, type, disabled, text, value, placeholder, href, selector } = element;
  // What is absent or false is dropped, so a disabled text field reads "input text (disabled)" and
  // a plain link just "a".
  const kind = [tag, type, disabled && '(disabled)'].filter(Boolean).join(' ');
  // With `||`, an empty text also falls through to the value, then the placeholder, then the link.
  return [kind, text || value || placeholder || href || '', selector];
}

async function screenshot(session: Session): Promise<void> {
  const { data, mimeType, width, height } = await shellOf(session).screenshot();
  const extension = mimeType === 'image/jpeg' ? 'jpg' : 'png';
  // A new id gives each image its own name. The `wx` flag below makes the write fail if that path
  // exists, rather than write into a file that someone else owns.
  const path = join(tmpdir(), `orvel-screenshot-${newid()}.${extension}`);
  // The folder is shared with the machine's other users, and the picture shows private work.
  writeFileSync(path, Buffer.from(data, 'base64'), { flag: 'wx', mode: 0o600 });
  printRecord(session, { path, mimeType, width, height }, path);
}

function shellOf(session: Session): HostShellTools {
  return session.inPersonalStore.tools<HostShellTools>(hostShellContractId);
}
