import { getUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { Users } from '../../sdk/data/users/users';
import { unionEvents } from '../../sdk/events/events';
import { withTimeout } from '../../sdk/util/timers';

const TIMEOUT_MS = 60_000;
const TIMEOUT_MESSAGE = 'The account could not be set up on this device in time';

/** Completes once the personal store holds the user's own row and this device's id. */
export async function accountStored(userId: string): Promise<void> {
  const userContext = await withTimeout(getUserContext(), TIMEOUT_MS, TIMEOUT_MESSAGE);
  // A runtime that was already running keeps its identity: the new one begins with the next start.
  if (userContext.userId !== userId) return;

  const personal = userContext.userDataContext;
  const changes = unionEvents<unknown>(
    Users(personal).dataChanged,
    PersistentVars(personal).dataChanged,
  );
  let look = () => {};
  const subscription = changes.subscribe(() => look());
  const stored = new Promise<void>((resolve, reject) => {
    look = () => void hasAccount(personal).then((has) => has && resolve(), reject);
  });
  look();
  try {
    await withTimeout(stored, TIMEOUT_MS, TIMEOUT_MESSAGE);
  } finally {
    subscription.unsubscribe();
  }
}

async function hasAccount(personal: DataContext): Promise<boolean> {
  const [ownRow, deviceId] = await Promise.all([
    Users(personal).get(personal.userContext.userId),
    PersistentVars(personal).getPersistentVarValue('thisDeviceId'),
  ]);
  return Boolean(ownRow && deviceId);
}
