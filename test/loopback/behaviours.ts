/** Everything this process has been asked to do, in order. */
export const behaviours: unknown[] = [];

export function behave(behaviour: unknown, value?: unknown): unknown {
  behaviours.push(behaviour);
  if (behaviour === 'fail') throw new Error('it went wrong');
  if (behaviour === 'hang') return new Promise(() => {});
  if (behaviour === 'unwritable') return new Date(Number.NaN);
  return value;
}
