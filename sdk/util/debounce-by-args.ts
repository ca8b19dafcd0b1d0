interface Debouncer<Result> {
  timer?: ReturnType<typeof setTimeout>;
  lastResult?: Result;
}

/** Calls `fn` once each argument list has been quiet for `waitMs`; answers its last result so far. */
export function debounceByArgs<Args extends unknown[], Result>(
  fn: (...args: Args) => Result,
  waitMs = 300,
): (...args: Args) => Result | undefined {
  const debouncersByKey = new Map<string, Debouncer<Result>>();
  return (...args) => {
    const key = JSON.stringify(args);
    const debouncer = debouncersByKey.get(key) ?? {};
    debouncersByKey.set(key, debouncer);
    clearTimeout(debouncer.timer);
    debouncer.timer = setTimeout(() => {
      debouncer.lastResult = fn(...args);
    }, waitMs);
    return debouncer.lastResult;
  };
}
