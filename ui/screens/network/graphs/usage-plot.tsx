/*
 * Draws samples as an SVG line with a filled area, a grid and a dot on the newest value, under an
 * overlay text. useSize measures the container; from its size come the edges, and xOf and yOf turn
 * times and values into pixels for everything drawn. The SVG is hidden from assistive technology,
 * which gets the overlay text as the label of the whole image. With no samples a waiting text
 * takes the place of the dot.
 */
import { useEffect, useRef, useState } from 'react';
import { type ColorZone, linePieces, type Sample, withOpacity, zoneColor } from './samples';

export interface UsagePlotProps {
  samples: readonly Sample[];
  /** The time at the left edge. */
  startTime: number;
  /**
   * The time across the full width, in the unit of the samples' times. The right edge is startTime
   * + windowMs.
   */
  windowMs: number;
  minValue?: number;
  maxValue?: number;
  minHeight?: number;
  color: string;
  colorZones?: readonly ColorZone[];
  /**
   * The area's fill finds the gradient by this id, which is looked up in the whole document, so
   * plots on one page need different ids. The reference is quoted, which lets an id made from a
   * label contain spaces.
   */
  gradientId: string;
  overlayText: string;
  overlayTextColor: string;
}

const LEFT = 25; // room for the grid's labels
const INSET = 10;
const GRID_FRACTIONS = [0, 0.25, 0.5, 0.75, 1];

export function UsagePlot(props: UsagePlotProps) {
  const { samples, startTime, windowMs, color, colorZones = [], gradientId, overlayText } = props;
  const { minValue = 0, maxValue = 100, minHeight = 80 } = props;
  const { box, width, height } = useSize(minHeight);
  const [right, bottom] = [width - INSET, height - INSET];

  // Linear and not clamped: a sample from before startTime would land left of the grid. Half of
  // the window at a width of 400 gives 25 + 0.5 * 365 = 207.5.
  const xOf = (time: number) => LEFT + ((time - startTime) / windowMs) * (right - LEFT);
  // SVG's y grows downwards, so the value is subtracted from the bottom. At a height of 80 and a
  // range of 0 to 100, the value 25 gives 70 - 0.25 * 60 = 55. A value outside the range is drawn
  // outside the grid.
  const yOf = (value: number) =>
    bottom - ((value - minValue) / (maxValue - minValue)) * (bottom - INSET);
  const pointsOf = (some: readonly Sample[]) =>
    some.map(({ time, value }) => `${xOf(time)},${yOf(value)}`).join(' ');
  const colorOf = (value: number) => zoneColor(value, colorZones, color);
  // With one sample both names hold the same object, and the comparison below then leaves out the
  // line and the area; only the dot is drawn.
  const [oldest, newest] = [samples[0], samples.at(-1)];

  return (
    <div
      ref={box}
      className="orvel-usage-graph"
      style={{ minHeight }}
      role="img"
      aria-label={overlayText}
    >
      <svg width={width} height={height} aria-hidden="true">
        <linearGradient id={gradientId} x2="0" y2="1">
          <stop offset="0" stopColor={withOpacity(color, 0.3)} />
          <stop offset="1" stopColor={withOpacity(color, 0.05)} />
        </linearGradient>
        {GRID_FRACTIONS.map((fraction) => {
          const value = minValue + fraction * (maxValue - minValue);
          const y = yOf(value);
          return (
            <g key={fraction}>
              <line x1={LEFT} x2={right} y1={y} y2={y} stroke="rgba(128, 128, 128, 0.2)" />
              <text x={LEFT - 5} y={y + 4} textAnchor="end" fontSize={10}>
                {Math.round(value)}
              </text>
            </g>
          );
        })}
        {oldest && newest && oldest !== newest && (
          <g fill="none" strokeWidth={2} strokeLinecap="round" strokeLinejoin="round">
            <polygon // not from the left edge: that would draw a slope over the time before
              points={`${pointsOf(samples)} ${xOf(newest.time)},${bottom} ${xOf(oldest.time)},${bottom}`}
              fill={`url("#${gradientId}")`}
            />
            {linePieces(samples, colorOf).map((piece) => (
              <polyline
                key={piece.samples.at(-1)?.time}
                points={pointsOf(piece.samples)}
                stroke={piece.color}
              />
            ))}
          </g>
        )}
        {newest ? (
          <circle
            cx={xOf(newest.time)}
            cy={yOf(newest.value)}
            r={3}
            fill={colorOf(newest.value)}
            stroke="white"
            strokeWidth={1.5}
          />
        ) : (
          <text x={width / 2} y={height / 2} textAnchor="middle" fontSize={12}>
            Collecting data...
          </text>
        )}
      </svg>
      <div className="orvel-usage-overlay" style={{ color: props.overlayTextColor }} aria-hidden>
        {overlayText}
      </div>
    </div>
  );
}

/** The box and its size. In a hidden tab it measures nothing, and keeps the size that it had. */
function useSize(minHeight: number) {
  const box = useRef<HTMLDivElement>(null);
  // The width is a guess for the first render, before the observer reports. The height of 0 gives
  // way to minHeight below.
  const [size, setSize] = useState({ width: 400, height: 0 });
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      // A measure of 0 falls back to the size before it, each side on its own. After 600 by 120, a
      // report of 0 by 0 leaves 600 by 120, so the plot has its shape when the tab is shown again.
      setSize((before) => ({ width: width || before.width, height: height || before.height }));
    });
    if (box.current) observer.observe(box.current);
    return () => observer.disconnect();
  }, []);
  // minHeight is applied here and not stored, so a changed value counts at the next render without
  // a new measurement.
  return { box, width: size.width, height: Math.max(size.height, minHeight) };
}
