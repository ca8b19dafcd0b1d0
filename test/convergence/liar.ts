import type { Change } from '../../orvel-device/store/change';
import { changesToBytes } from '../../orvel-device/sync/exchange/protocol';
import type { Row } from '../../sdk/orm/types';
import { idFromKey } from '../../sdk/util/ids';
import { changesOf, forgeChange } from '../support/synced-stores';
import { FOUNDER, VOTES } from './tables';
import type { World } from './world';

/** A Writer who has changed his program. What he serves is an honest device's log, tampered with. */
export const LIAR = { userId: idFromKey('liar'), deviceId: idFromKey('device of the liar') };

export function lie(world: World, answer: Row, now: number): Row {
  if (!answer.changes) return answer;
  const tampered = changesOf(answer).flatMap((change) => tamper(world, change, now));
  return { ...answer, changes: changesToBytes(tampered) };
}

function tamper(world: World, change: Change, now: number): Change[] {
  const isSigned = change.tableName === VOTES || change.tableName === 'GroupMembers';
  const signedAt = Math.ceil(now);
  const vote = { voteId: FOUNDER, voter: FOUNDER, poll: 'forged', signature: 'x', signedAt };
  const rubbish = forgeChange({ tableName: VOTES, recordId: FOUNDER, value: vote }, signedAt);
  const member = { tableName: 'GroupMembers', recordId: idFromKey('user 1') };
  const lies = [
    [], // hides it
    [{ ...rubbish, changeId: change.changeId }], // spends its id
    [forgeChange({ ...member, op: 'delete' }, now), change], // forestalls a membership
    isSigned ? [change, { ...change, recordId: LIAR.deviceId }] : [change], // copies it elsewhere
    isSigned ? [change, { ...change, createdAt: now }] : [change], // passes it off as new
    [change, rubbish],
  ];
  return world.chance(0.5) ? world.pick(lies) : [change];
}
