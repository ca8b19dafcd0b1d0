/** Milliseconds that one run of `work` takes. */
export async function timeMs(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

export interface Timing {
  oursMs: number;
  bareMs: number;
}

/** The median times of our way and the bare way of doing the same work. */
export function race(ours: () => unknown, bare: () => unknown, rounds = 5): Promise<Timing> {
  return takeTurns(
    () => timeMs(ours),
    () => timeMs(bare),
    rounds,
  );
}

/**
 * For work that answers its own time, apart from its preparation. The two take turns, after one
 * round to warm up, so that a busy moment of the machine falls on both.
 */
export async function takeTurns(
  ours: () => Promise<number>,
  bare: () => Promise<number>,
  rounds = 5,
): Promise<Timing> {
  const timings: Timing[] = [];
  for (let round = 0; round <= rounds; round++) {
    timings.push({ oursMs: await ours(), bareMs: await bare() });
  }
  return medianTiming(timings.slice(1));
}

export function medianTiming(timings: readonly Timing[]): Timing {
  return {
    oursMs: median(timings.map(({ oursMs }) => oursMs)),
    bareMs: median(timings.map(({ bareMs }) => bareMs)),
  };
}

export interface Measurement extends Timing {
  name: string;
  /** The highest ratio of our time to the bare time that we are content with. */
  aim?: number;
  /** How many things one run handles and what they are, to print a rate. */
  per?: [count: number, unit: string];
}

/** Prints one line. Only the ratio means anything from one machine to the next. */
export function report({ name, oursMs, bareMs, aim, per }: Measurement): void {
  const figure = (ms: number) =>
    per
      ? `${Math.round((per[0] * 1000) / ms).toLocaleString('en')} ${per[1]}/s`
      : `${ms.toFixed(2)} ms`;
  printLine(name, oursMs / bareMs, aim, `${figure(oursMs)} against ${figure(bareMs)}`);
}

export interface SizeMeasurement {
  name: string;
  oursBytes: number;
  bareBytes: number;
  aim?: number;
}

export function reportSize({ name, oursBytes, bareBytes, aim }: SizeMeasurement): void {
  const figure = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`;
  printLine(name, oursBytes / bareBytes, aim, `${figure(oursBytes)} against ${figure(bareBytes)}`);
}

function printLine(name: string, ratio: number, aim: number | undefined, figures: string): void {
  const verdict =
    aim === undefined ? '' : `aim ${aim.toFixed(2)} ${ratio <= aim ? 'met' : 'MISSED'}`;
  const columns = [name.padEnd(56), `${ratio.toFixed(2).padStart(7)} × bare`, verdict.padEnd(16)];
  process.stdout.write(`${columns.join('  ')}  ${figures}\n`);
}
