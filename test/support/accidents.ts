import { AsyncEntry } from '@napi-rs/keyring';
import { CloudConnection } from '../../orvel-device/net/cloud-connection';
import { sleep } from '../../sdk/util/timers';
import { Connection } from '../../server/database/connection';

export type Accident = 'killed' | 'on a full disk' | 'without answers';

/** What a start does in the background would else be among the steps. */
const IDLE_MS = 300;

let accident: Accident | undefined;
let stepsLeft = 0;
let lastStepAt = 0;

/**
 * From now on, this many steps of the host go well: what it writes to its disk or its keychain, and what it asks
 * of the cloud service. Then it is killed before the next, or its disk is full, or the service does what it is
 * asked and no answer arrives any more. Without an accident, all is well again.
 */
export async function meetAccident(next?: Accident, steps = 0): Promise<void> {
  while (next && Date.now() - lastStepAt < IDLE_MS) await sleep(IDLE_MS);
  accident = next;
  stepsLeft = steps;
}

function step(): void {
  lastStepAt = Date.now();
  if (accident && --stepsLeft < 0 && accident === 'killed') process.kill(process.pid, 'SIGKILL');
}

function write(): void {
  if (accident === 'without answers') return;
  step();
  if (accident === 'on a full disk' && stepsLeft < 0) throw new Error('database or disk is full');
}

const { run, runInTransaction } = Connection.prototype;
Connection.prototype.run = function (sql, params) {
  if (!this.isInTransaction && !/^\s*PRAGMA/i.test(sql)) write();
  return run.call(this, sql, params);
};
Connection.prototype.runInTransaction = function (work, options) {
  if (!this.isInTransaction) write();
  return runInTransaction.call(this, work, options) as ReturnType<typeof work>;
};

for (const name of ['setPassword', 'deletePassword'] as const) {
  const change = AsyncEntry.prototype[name] as (...args: unknown[]) => Promise<never>;
  AsyncEntry.prototype[name] = async function (...args: unknown[]) {
    write();
    return change.apply(this, args);
  };
}

const { call } = CloudConnection.prototype;
CloudConnection.prototype.call = async function (...args) {
  step();
  const answer = await call.apply(this, args);
  if (accident === 'without answers' && stepsLeft < 0) throw new Error('The line was cut');
  return answer as never;
};
