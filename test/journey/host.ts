// The whole application, with a user's hands and eyes at its window.
import '../../server/main';
import { fstatSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LogLevel } from '../../sdk/logging/console-logs-table';
import { credentialStore } from '../../server/credentials/credential-store';
import { serveCommands } from '../support/commands';
import { browserWindow, windowCommands } from '../support/window-commands';

const commands = {
  ...windowCommands,
  log: (level: LogLevel, ...args: unknown[]) => console[level](...args),
  storedRecord: () => credentialStore.getCredentialRecord(),
  closeWindow: () => void browserWindow().close(),

  async isChecked(name: string): Promise<boolean | undefined> {
    const { nodes } = await browserWindow().page.session.send('Accessibility.getFullAXTree');
    const state = nodes
      .filter((node) => !node.ignored && String(node.name?.value).includes(name))
      .flatMap(({ properties = [] }) => properties)
      .find((property) => property.name === 'checked');
    return state && state.value.value === 'true';
  },
};
export type JourneyCommands = typeof commands;

// A host that has restarted itself has no pipes. It leaves its id, by which the test ends it.
const hasRestarted = fstatSync(process.stdin.fd).isCharacterDevice();
if (hasRestarted) writeFileSync(join(homedir(), 'restarted'), String(process.pid));
else serveCommands(commands);
