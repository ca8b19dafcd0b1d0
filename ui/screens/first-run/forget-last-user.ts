/**
 * Empties what apps have kept in the browser, such as a half-written page: all accounts of a computer share it. What
 * lasts only as long as the window stays, since an invite may wait there for the sign-in.
 */
export async function forgetLastUser(): Promise<void> {
  localStorage.clear();
  for (const { name } of await indexedDB.databases()) {
    if (name) indexedDB.deleteDatabase(name);
  }
}
