/*
 * Draws three usage graphs, for connections, CPU and memory, each with its own sampler and colour
 * zones. The samplers all call `getOverview` and pick one field from the answer.
 */
import { networkDiagnosticsContract } from '../../../clients/network';
import { DEFAULT_GRAPH_COLOR as BLUE, type ColorZone } from './samples';
import { UsageGraph } from './usage-graph';

const PURPLE = 'rgba(111, 66, 193, 1)';
const GREEN = 'rgba(25, 135, 84, 1)';
const AMBER = 'rgba(255, 193, 7, 1)';
const RED = 'rgba(220, 53, 69, 1)';
const DEFAULT_MAX_CONNECTIONS = 30;

/**
 * Created once at module level, so each graph gets the same function on every render.
 */
const fetchConnections = samplerOf('totalConnections');
const fetchCpu = samplerOf('cpuPercent');
const fetchMemory = samplerOf('memPercent');

/**
 * A maximum of 0 or none falls back to 30. By the rule of `zoneColor`, 0 connections are red, 1 is
 * amber and 2 or more are purple.
 */
export function OverviewGraphs({ maxConnections }: { maxConnections?: number }) {
  const maxValue = maxConnections || DEFAULT_MAX_CONNECTIONS;
  return (
    <div className="orvel-usage-graphs mb-3">
      <div className="card">
        <UsageGraph
          label="Connections"
          fetchUsage={fetchConnections}
          color={PURPLE}
          colorZones={[
            { maxValue: 1, color: RED },
            { maxValue: 2, color: AMBER },
            { maxValue, color: PURPLE },
          ]}
          maxValue={maxValue}
          formatOverlayText={(value, label) => `${label}: ${Math.round(value)}`}
        />
      </div>
      <div className="card">
        <UsageGraph label="CPU" fetchUsage={fetchCpu} color={BLUE} colorZones={loadZones(BLUE)} />
      </div>
      <div className="card">
        <UsageGraph
          label="Memory"
          fetchUsage={fetchMemory}
          color={GREEN}
          colorZones={loadZones(GREEN)}
        />
      </div>
    </div>
  );
}

function samplerOf(field: 'totalConnections' | 'cpuPercent' | 'memPercent') {
  return async () => (await networkDiagnosticsContract.tools.getOverview()).overview[field];
}

/**
 * Limits are exclusive: 59 keeps the calm colour, 60 is amber and 80 red. Zones must ascend, since
 * the first match wins.
 */
function loadZones(calmColor: string): ColorZone[] {
  return [
    { maxValue: 60, color: calmColor },
    { maxValue: 80, color: AMBER },
    { maxValue: Infinity, color: RED },
  ];
}
