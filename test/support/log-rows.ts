import type { ConsoleLog } from '../../sdk/logging/console-logs-table';
import { newid } from '../../sdk/util/ids';
import { getTimestamp } from '../../sdk/util/timestamp';

export function logRow(members: Partial<ConsoleLog> = {}): ConsoleLog {
  return {
    logId: newid(),
    timestamp: getTimestamp(),
    level: 'log',
    process: 'host',
    processInstanceId: 'test',
    message: 'A line',
    ...members,
  };
}
