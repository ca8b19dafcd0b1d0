import { tell } from './message-boxes';
import { plainFailure } from './plain-failure';

/** Runs the work, and answers whether it succeeded. A failure is shown in an alert, and logged if there is `logText`. */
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
