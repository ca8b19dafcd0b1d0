/*
 * Gives the current value of a live source without its wrapper.
 */
import { type Live, useLiveValue } from '../../base/hooks/use-live-value';

export function useGridValue<Value>(source: Live<Value>): Value {
  return useLiveValue(source).value;
}
