const LAST_USER_KEY = 'orvel.lastUserId';

/**
 * Empties what apps have kept in the browser, such as a half-written page, once somebody else signs in: all accounts of
 * a computer share it. The last user finds it again, also after a start at which the keychain knew nobody.
 */
export async function forgetLastUser(userId: string): Promise<void> {
  const lastUserId = localStorage.getItem(LAST_USER_KEY);
  if (lastUserId && lastUserId !== userId) {
    localStorage.clear();
    for (const { name } of await indexedDB.databases()) {
      if (name) indexedDB.deleteDatabase(name);
    }
  }
  localStorage.setItem(LAST_USER_KEY, userId);
}
