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

  /** The store's next use begins afresh, knowing nothing of the tables that its file had. */
  close(groupId: string): void {
    this.#databasesByGroupId.get(groupId)?.close();
    this.#databasesByGroupId.delete(groupId);
  }

  dispose(): void {
    for (const database of this.#databasesByGroupId.values()) database.close();
  }
}
