import { hostname } from 'node:os';
import { cutDisplayName } from '../../sdk/data/users/users';

/** What this computer calls itself. Only the user's own devices are told, since it often names its owner. */
export function computerName(): string {
  return cutDisplayName(hostname());
}
