export interface Sample {
  time: number;
  value: number;
}

export interface ColorZone {
  /** Values below it have this colour. */
  maxValue: number;
  color: string;
}

export interface LinePiece {
  color: string;
  samples: Sample[];
}

export const DEFAULT_GRAPH_COLOR = 'rgba(13, 110, 253, 1)';

export function zoneColor(value: number, zones: readonly ColorZone[], baseColor: string): string {
  return (zones.find(({ maxValue }) => value < maxValue) ?? zones.at(-1))?.color ?? baseColor;
}

/** Cuts the line where its colour changes. A step into another zone has the colour of its end. */
export function linePieces(
  samples: readonly Sample[],
  colorOf: (value: number) => string,
): LinePiece[] {
  const pieces: LinePiece[] = [];
  for (const sample of samples) {
    const color = colorOf(sample.value);
    const last = pieces.at(-1);
    if (last?.color === color) last.samples.push(sample);
    else pieces.push({ color, samples: [...(last?.samples.slice(-1) ?? []), sample] });
  }
  return pieces;
}

/** The colour at another opacity. One that is not written as `rgb(…)` or `rgba(…)` gives the default blue. */
export function withOpacity(color: string, opacity: number): string {
  const channels = /^rgba?\(\s*(\d+)[,\s]+(\d+)[,\s]+(\d+)/.exec(color)?.slice(1);
  if (!channels) return withOpacity(DEFAULT_GRAPH_COLOR, opacity);
  return `rgba(${channels.join(', ')}, ${opacity})`;
}
