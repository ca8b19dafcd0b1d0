import { hasIdForm, idDate, isid } from '../util/ids';

/**
 * What to tell the user of an account whose id is from the future: it was made under a clock that
 * ran ahead, or this device's runs behind. Devices refuse such an id from each other.
 */
export function accountFromFuture(userId: string): string | undefined {
  if (!hasIdForm(userId) || isid(userId)) return undefined;
  return `This account dates from ${idDate(userId).toLocaleString()}, which this device's clock has yet to reach. Until then no device accepts it: check the date and time.`;
}
