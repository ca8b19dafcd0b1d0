/*
 * Two graphs poll a function for a number through useSamples and hand the kept samples to
 * UsagePlot with a time window, a colour and an overlay text. UsageGraph drops samples by age,
 * CpuUsageGraph by count. Both take the left edge from the clock at render time, so the line
 * shifts left as they render again. Until a first sample arrives the default overlay reads 0%.
 */
import { type ColorZone, DEFAULT_GRAPH_COLOR } from './samples';
import { UsagePlot } from './usage-plot';
import { useSamples } from './use-samples';

interface GraphOptions {
  durationMinutes?: number;
  updateInterval?: number;
  minHeight?: number;
}

export interface UsageGraphProps extends GraphOptions {
  /** Pass a stable function: another one starts the sampling again. */
  fetchUsage(): Promise<number>;
  label: string;
  color?: string;
  overlayTextColor?: string;
  minValue?: number;
  maxValue?: number;
  formatOverlayText?(value: number, label: string): string;
  /** In ascending order. */
  colorZones?: readonly ColorZone[];
}

const MINUTE_MS = 60_000;
const OVERLAY_COLOR = 'rgba(255, 255, 255, 0.7)';

/** A line of one number over the last minutes. It fills its container. */
export function UsageGraph({
  fetchUsage,
  label,
  durationMinutes = 5,
  updateInterval = 5000,
  color = DEFAULT_GRAPH_COLOR,
  overlayTextColor = `var(--orvel-graph-overlay-color, ${OVERLAY_COLOR})`,
  formatOverlayText = (value) => `${label}  ${Math.round(value)}%`,
  ...plotProps
}: UsageGraphProps) {
  const windowMs = durationMinutes * MINUTE_MS;
  const samples = useSamples({
    fetchUsage,
    label,
    updateInterval,
    // Runs when a sample arrives, not as time passes. With a window of 300 s, a sample kept at 299
    // s is 302 s old in a render three seconds later; startTime below then takes that sample's
    // time, so the line still begins at the left edge.
    trim: (all) => all.filter(({ time }) => time >= Date.now() - windowMs),
  });
  return (
    <UsagePlot
      {...plotProps}
      samples={samples}
      startTime={Math.min(samples[0]?.time ?? Infinity, Date.now() - windowMs)}
      windowMs={windowMs}
      color={color}
      gradientId={`${label}Gradient`}
      overlayText={formatOverlayText(samples.at(-1)?.value ?? 0, label)}
      overlayTextColor={overlayTextColor}
    />
  );
}

export interface CpuUsageGraphProps extends GraphOptions {
  fetchCpuUsage(): Promise<number>;
}

/** A graph of percentages in one colour, which keeps a fixed number of samples. */
export function CpuUsageGraph({
  fetchCpuUsage,
  durationMinutes = 5,
  updateInterval = 5000,
  minHeight,
}: CpuUsageGraphProps) {
  const windowMs = durationMinutes * MINUTE_MS;
  const samples = useSamples({
    fetchUsage: fetchCpuUsage,
    label: 'CPU',
    updateInterval,
    // By default 300,000 ms / 5,000 ms keeps the last 60 samples. A fraction rounds up: 60,000 /
    // 7,000 keeps 9.
    trim: (all) => all.slice(-Math.ceil(windowMs / updateInterval)),
  });
  return (
    <UsagePlot
      samples={samples}
      startTime={Date.now() - windowMs}
      windowMs={windowMs}
      minHeight={minHeight}
      color="#0d6efd"
      gradientId="cpuGradient"
      overlayText={`CPU \u00a0${Math.round(samples.at(-1)?.value ?? 0)}%`}
      overlayTextColor={OVERLAY_COLOR}
    />
  );
}
