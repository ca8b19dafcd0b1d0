import { nextTurn } from '../sdk/util/timers';
import type { ServiceDatabase } from './database';

/**
 * Runs the writes that arrive together in one transaction, and answers each once it is on the disk.
 * The whole service stands still for that wait, and a flood of writes would make it thousands.
 */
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
