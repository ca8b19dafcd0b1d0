import type { Command } from 'commander';
import { HostConnection } from './host-connection';
import { type GlobalOptions, Session } from './session';

/** Adds a command, whose help ends with the example. */
export function addCommand(
  parent: Command,
  usage: string,
  description: string,
  example: string,
): Command {
  return parent
    .command(usage)
    .description(description)
    .addHelpText('after', `\nExample:\n  ${example}`);
}

/** The action of a command that needs the application. It gets the arguments, then the options. */
export function withHost<Args extends unknown[]>(
  work: (host: HostConnection, options: GlobalOptions, ...args: Args) => Promise<void>,
): (this: Command, ...args: Args) => Promise<void> {
  return async function (...args) {
    const host = await HostConnection.open();
    try {
      await work(host, this.optsWithGlobals<GlobalOptions>(), ...args);
    } finally {
      host.dispose();
    }
  };
}

/** Runs a command that also needs an account, as nearly every one does. */
export function withSession<Args extends unknown[]>(
  work: (session: Session, ...args: Args) => Promise<void>,
) {
  return withHost<Args>(async (host, options, ...args) =>
    work(await Session.begin(host, options), ...args),
  );
}
