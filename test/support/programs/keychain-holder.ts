/*
 * Hands the system keychain, under a test name, to `serveCommands`.
 */
import { systemKeychain } from '../../../server/credentials/keychain';
import { serveCommands } from '../commands';

const commands = { ...systemKeychain('Orvel Test') };
export type KeychainCommands = typeof commands;

serveCommands(commands);
