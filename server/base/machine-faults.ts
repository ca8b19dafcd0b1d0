import { errorMessage, isFullDiskError } from '../../sdk/util/errors';

/** A failure that the user can mend, and whose message says all there is to say. */
export class MachineFault extends Error {}

/** One sentence on a failure that lies in the machine and not in this program, or nothing. */
export function explainMachineFault(error: unknown): string | undefined {
  if (error instanceof MachineFault) return errorMessage(error);
  const { code, port } = Object(error);
  if (isFullDiskError(error)) return 'The disk is full, so Orvel cannot save anything.';
  if (code === 'EADDRINUSE' && port) {
    return `Port ${port} is in use by another program, so Orvel cannot listen on it.`;
  }
  return undefined;
}
