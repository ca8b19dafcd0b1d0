/*
 * Fetches console logs from another device over the connection that is already open to it. The
 * query is checked and given defaults, turned into a table filter and sent through a contract
 * consumer that lives for this one call. The answer is checked against the log schema as well,
 * since it comes from another device, and is then cut to the page size.
 */
import { z } from 'zod';
import { createContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { getLogsContractDefinition, type LogsContract } from '../../sdk/contracts/system/logs';
import type { RemoteLogQuery, RemoteLogs } from '../../sdk/contracts/system/network-shape';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import { consoleLogSchema, LOG_LEVELS } from '../../sdk/logging/console-logs-table';
import { escapeFilterText } from '../../sdk/orm/query/filter-operands';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import type { DataFilter } from '../../sdk/orm/types';
import { withTimeout } from '../../sdk/util/timers';
import type { ConnectionManager } from '../net/connection-manager';

/**
 * Larger requests are lowered to these limits, not refused: a `pageSize` of 5000 reads as 1000.
 */
const MAX_PAGE_SIZE = 1000;
const MAX_TIMEOUT_MS = 60_000;

/**
 * The filters may be null or absent, which both mean no condition. The two numbers with defaults
 * accept absence but not null.
 */
const querySchema = z.object({
  sinceTimestamp: z.number().nullish(),
  level: z.enum(LOG_LEVELS).nullish(),
  process: z.string().nullish(),
  search: z.string().nullish(),
  pageSize: z.number().int().positive().default(100),
  timeoutMs: z.number().positive().default(10_000),
});

/** Reads the newest matching console logs of a connected device, which decides whether we may. */
export async function queryRemoteLogs(
  connectionManager: ConnectionManager,
  deviceId: string,
  unparsed: RemoteLogQuery = {},
): Promise<RemoteLogs> {
  const query = parseInput(querySchema, unparsed, 'Invalid log query');
  const connection = connectionManager.getDeviceConnection(deviceId);
  if (!connection) throw new Error(`Device ${deviceId} is not connected`);
  const pageSize = Math.min(query.pageSize, MAX_PAGE_SIZE);
  const consumer = createContractConsumer<LogsContract>(
    getLogsContractDefinition(),
    connectionContractTransport(connection),
  );
  // The consumer is disposed of on every way out, including a timeout and an answer that fails the
  // schema.
  try {
    const answer = await withTimeout(
      // One more than is shown tells whether any were left out.
      consumer.tables.ConsoleLogs.list(queryToFilter(query), {
        pageSize: pageSize + 1,
        sortBy: ['-timestamp'],
      }),
      Math.min(query.timeoutMs, MAX_TIMEOUT_MS),
      `Device ${deviceId} did not answer: the log query timed out`,
    );
    const rows = parseInput(z.array(consoleLogSchema), answer, `Invalid logs from ${deviceId}`);
    // For a page size of 100 the request asks for 101 rows. If 101 arrive, 100 are returned and
    // `truncated` is true; with exactly 100 it is false.
    const logs = rows.slice(0, pageSize);
    return { deviceId, truncated: rows.length > pageSize, logs, queriedAt: Date.now() };
  } finally {
    consumer.dispose();
  }
}

function queryToFilter(query: z.infer<typeof querySchema>): DataFilter {
  const { sinceTimestamp, level, process } = query;
  // A search of nothing but spaces becomes empty here and adds no condition.
  const words = query.search?.trim();
  // Conditions are added only for values that are set, so an empty query gives an empty filter. A
  // `sinceTimestamp` of 0 also adds none. The time bound is inclusive.
  return {
    ...(sinceTimestamp ? { timestamp: { $gte: sinceTimestamp } } : {}),
    ...(level && { level }),
    ...(process && { process: escapeFilterText(process) }),
    ...(words && { message: { $matchWords: words } }),
  };
}
