/*
 * Checks the election of neighbours and the choice of a connection to drop on tiny meshes spelled
 * in letters. `info` builds one device's report, and `elect` turns a table of latencies into this
 * device's links and runs the election. Expected results are compared in the order chosen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { electDevices, getLeastPreferredConnection, type NetworkInfo } from './election';

/** Each letter is a device. */
function info(deviceId: string, links: string, more: Partial<NetworkInfo> = {}): NetworkInfo {
  return {
    deviceId,
    connections: [...links].map((id) => ({ deviceId: id })),
    preferredDeviceIds: [],
    ...more,
  };
}

function elect(deviceId: string, latencies: Record<string, number>, allNetworkInfo: NetworkInfo[]) {
  const myConnections = Object.entries(latencies).map(([id, latencyMs]) => ({
    deviceId: id,
    latencyMs,
  }));
  return electDevices({ deviceId, myConnections, allNetworkInfo });
}

test('neighbours are ranked by listing us, room, reach, popularity and cost, in that order', () => {
  const slots = (connectionSlotsAvailable: number) => ({ connectionSlotsAvailable });
  // Each row lets one criterion outweigh the later ones. In the second, 3 free slots count as no
  // room and 4 as room, so C goes first and B follows for Y. In the last, no linked device reaches
  // Z, so both candidates are used up.
  const cases: [string, NetworkInfo[]][] = [
    ['C', [info('B', 'CX'), info('C', 'ABX', slots(1))]],
    ['CB', [info('B', 'ACXY', slots(3)), info('C', 'AX', slots(4))]],
    ['C', [info('B', 'AX'), info('C', 'ABX')]],
    ['C', [info('B', 'ACX', { preferredDeviceIds: ['C'] }), info('C', 'ABX')]],
    ['B', [info('C', 'ABX'), info('B', 'ACX')]],
    ['BC', [info('C', 'AB'), info('B', 'AC'), info('Z', '')]],
  ];
  for (const [expected, infos] of cases) {
    assert.equal(elect('A', { B: 1, C: 50 }, infos).preferredDeviceIds.join(''), expected);
  }
});

test('a full mesh is closed into a ring', () => {
  const [a, b, c] = [
    info('A', 'BC'),
    info('B', 'AC', { preferredDeviceIds: ['C'] }),
    info('C', 'AB'),
  ];
  assert.deepEqual(elect('A', { B: 9, C: 1 }, [b, c]).preferredDeviceIds, ['C']);
  // C alone covers the mesh; A is added as the device before B in the ring A, B, C.
  assert.deepEqual(elect('B', { A: 9, C: 1 }, [a, c]).preferredDeviceIds, ['C', 'A']);
  assert.deepEqual(elect('C', { A: 1, B: 9 }, [a, b]), {
    preferredDeviceIds: ['A', 'B'],
    preferredByDeviceIds: ['B'],
  });
  // C does not list B, so the ring is just A and B. A comes first in it and takes the incomplete C
  // instead.
  assert.deepEqual(elect('A', { B: 1, C: 1 }, [b, info('C', 'A')]).preferredDeviceIds, ['B', 'C']);
});

test('the connection to drop is unpreferred, replaceable, little shared and costly', () => {
  const link = (
    deviceId: string,
    groupCount: number,
    latencyMs: number,
    alternativeRoutes?: number,
  ) => ({
    deviceId,
    groups: Array(groupCount),
    latencyMs,
    alternativeRoutes,
  });
  // Columns are the expected drop, the links, the preferred ids and the ids that prefer us. In the
  // sixth row A has no alternative route and is spared, then C goes for having fewer groups than
  // B.
  const cases = [
    ['B', [link('A', 1, 1), link('B', 1, 9)], '', ''],
    ['A', [link('A', 1, 1), link('B', 2, 9)], '', ''],
    ['C', [link('A', 0, 9), link('B', 0, 9), link('C', 5, 1)], 'A', 'B'],
    ['B', [link('A', 0, 9), link('B', 5, 1)], 'A', 'B'],
    ['B', [link('A', 0, 9), link('B', 5, 1)], 'AB', 'A'],
    ['C', [link('A', 0, 9, 0), link('B', 5, 1, 2), link('C', 1, 1)], '', ''],
    [undefined, [], '', ''],
  ] as const;
  for (const [expected, connections, preferred, preferredBy] of cases) {
    const election = { preferredDeviceIds: [...preferred], preferredByDeviceIds: [...preferredBy] };
    assert.equal(getLeastPreferredConnection({ connections, ...election })?.deviceId, expected);
  }
});
