/*
 * Boots a device runtime for a newly made identity on test databases and wraps it as a `Person`.
 * The scratch home comes first, then the runtime is initialised, and only then does the identity
 * sign. `joinAs` later takes the finished device into a group that a second, short-lived person
 * founds.
 */
import '../../sdk/index';
import { initializePeerDevice } from '../../orvel-device/boot';
import { type DeviceRuntime, getDeviceRuntime } from '../../orvel-device/runtime/device-runtime';
import { setUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { buildChunkStorage } from '../../server/database/chunk-storage';
import { userDatabaseFiles } from '../../server/database/user-files';
import { ensureScratchHome, TEST_DB_SECRET, testDatabase } from './database';
import { foundGroup, joinGroup, newIdentity, openPerson, type Person, signAs } from './people';

export interface RunningDevice extends Person {
  readonly runtime: DeviceRuntime;
  /** This user's context of a new group that somebody else has founded. */
  joinAs(role: GroupMemberRole): Promise<DataContext>;
}

/** The real runtime in this process, with its providers and without a listener. Once a process. */
export async function bootDevice(): Promise<RunningDevice> {
  ensureScratchHome();
  const identity = newIdentity();
  const { userId, keys } = identity;
  const databaseOf = (groupId?: string) => testDatabase({ userId, groupId });
  // The secret key goes in as a function. Chunk storage and database files use the same secret, so
  // change it for both together.
  const userContext = await initializePeerDevice(
    userId,
    databaseOf,
    setUserContext,
    buildChunkStorage(userId, () => TEST_DB_SECRET),
    () => keys.secretKey,
    { databaseFiles: userDatabaseFiles(userId, () => TEST_DB_SECRET) },
  );
  signAs(identity);
  const runtime = getDeviceRuntime(userContext);
  const device: RunningDevice = {
    ...identity,
    user: (await userContext.getMe())!,
    userContext,
    personal: userContext.userDataContext,
    databaseOf,
    runtime,
    close: () => runtime.dispose(),
    async joinAs(role) {
      const founder = await openPerson('Founder');
      // The founder is needed only until the join settles, so `finally` closes it whether joining
      // succeeds or fails.
      return joinGroup(await foundGroup(founder), device, role).finally(founder.close);
    },
  };
  return device;
}
