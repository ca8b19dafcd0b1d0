import { createDataSourceFactory } from '../../orvel-device/store/data-source-factory';
import type { StoreOptions } from '../../orvel-device/store/tracked-store';
import { setUserContext } from '../../sdk/context/current';
import { UserContext } from '../../sdk/context/user-context';
import { newid } from '../../sdk/util/ids';
import type { DBServer } from '../../server/database/db-server';
import { testDatabase } from './database';

export interface TestUserOptions {
  /** A new user unless given. */
  userId?: string;
  /**
   * An id that names the files: by default the user's. Give the same one again to restart on the
   * same data, and another for a second device of the same user.
   */
  storeId?: string;
  dbSecret?: string;
  /** Makes it the process's user context, with the application's own event names. Once a process. */
  isSingleton?: boolean;
  /** The device's clock, and whether it may write a group. */
  storeOptions?: StoreOptions;
  /** Neither loads nor saves the device id and the active group, so the settings start empty. */
  ephemeral?: boolean;
}

export interface TestUser {
  readonly userId: string;
  readonly userContext: UserContext;
  /** A group's store; without an id, the personal one. */
  databaseOf(groupId?: string): DBServer;
  close(): void;
}

let contextCount = 0;

/** A real user context over encrypted stores. Any number can live in a process, deaf to each other. */
export async function openTestUser(options: TestUserOptions = {}): Promise<TestUser> {
  const { userId = newid(), storeId = userId, dbSecret, isSingleton } = options;
  const databasesByGroupId = new Map<string | undefined, DBServer>();
  function databaseOf(groupId?: string): DBServer {
    const db =
      databasesByGroupId.get(groupId) ?? testDatabase({ userId: storeId, groupId, dbSecret });
    databasesByGroupId.set(groupId, db);
    return db;
  }
  const eventNamePrefix = isSingleton ? '' : `${++contextCount}:`;
  const factory = createDataSourceFactory(databaseOf, options.storeOptions);
  const userContext = new UserContext(userId, factory, options.ephemeral, eventNamePrefix);
  if (isSingleton) setUserContext(userContext);
  await userContext.loadingPromise;
  return {
    userId,
    userContext,
    databaseOf,
    close() {
      userContext.dispose();
      for (const db of databasesByGroupId.values()) db.close();
    },
  };
}

export async function testUserContext(options?: TestUserOptions): Promise<UserContext> {
  return (await openTestUser(options)).userContext;
}
