import { useRef } from 'react';

/** Lets a function that outlives its render see the newest render's value. */
export function useLatest<Value>(value: Value): { readonly current: Value } {
  const latest = useRef(value);
  latest.current = value;
  return latest;
}
