import { createInterface } from 'node:readline';
import { errorMessage } from '../../sdk/util/errors';

/** Arguments and results travel as plain JSON. */
export type Commands = Record<string, (...args: never[]) => unknown>;

export interface Answer {
  id: number;
  value?: unknown;
  error?: string;
}

/** Stands on both ends of an answer's line, to tell it from what the program logs. */
export const ANSWER_MARK = '\u001e';

/** The program's half of `startProgram`: takes one call a line, and ends when its starter does. */
export function serveCommands(commands: Commands): void {
  createInterface(process.stdin)
    .on('line', (line) => void answer(commands, JSON.parse(line)))
    .on('close', () => process.exit());
}

async function answer(commands: Commands, call: { id: number; name: string; args: never[] }) {
  const result: Answer = { id: call.id };
  try {
    result.value = await commands[call.name]!(...call.args);
  } catch (error) {
    result.error = errorMessage(error);
  }
  process.stdout.write(`${ANSWER_MARK}${JSON.stringify(result)}${ANSWER_MARK}\n`);
}
