import { tell } from './message-boxes';
import { plainFailure } from './plain-failure';

/**
 * Runs the work, and answers whether it succeeded. A failure is shown in an alert as
 * "<heading>: <message>", and is logged too if `logText` is given. A heading that the message
 * brings along is not said twice.
 */
export async function alertingFailure(
  heading: string,
  work: () => unknown,
  logText?: string,
): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    if (logText) console.error(logText, error);
    const message = plainFailure(error);
    await tell(message.startsWith(`${heading}: `) ? message : `${heading}: ${message}`);
    return false;
  }
}
