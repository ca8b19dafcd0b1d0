import type { DatabaseFactory, StoreDatabase } from './types';

/** One database object for each store, made when it is first asked for. */
export class OpenDatabases {
  readonly #createDatabase: DatabaseFactory;
  readonly #databasesByGroupId = new Map<string | undefined, StoreDatabase>();

  constructor(createDatabase: DatabaseFactory) {
    this.#createDatabase = createDatabase;
  }

  of(groupId?: string): StoreDatabase {
    const database = this.#databasesByGroupId.get(groupId) ?? this.#createDatabase(groupId);
    this.#databasesByGroupId.set(groupId, database);
    return database;
  }

  dispose(): void {
    for (const database of this.#databasesByGroupId.values()) database.close();
  }
}
