import { nextTurn } from '../sdk/util/timers';
import type { ServiceDatabase } from './database';

/** Runs writes that arrive together in one transaction: the whole service waits for the disk each time. */
export function shareCommits(database: ServiceDatabase) {
  const runAll = database.transaction((writes: (() => void)[]) => {
    for (const write of writes) write();
  });
  let arriving: { writes: (() => void)[]; committed: Promise<void> } | undefined;

  function begin() {
    const writes: (() => void)[] = [];
    const committed = nextTurn().then(() => {
      arriving = undefined;
      runAll(writes);
    });
    return { writes, committed };
  }

  return async <Result>(write: () => Result): Promise<Result> => {
    arriving ??= begin();
    const results: Result[] = [];
    arriving.writes.push(() => results.push(write()));
    await arriving.committed;
    return results[0]!;
  };
}
