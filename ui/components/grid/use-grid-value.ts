import { type Live, useLiveValue } from '../../base/hooks/use-live-value';

/** The current value of a property of the grid or the combobox. */
export function useGridValue<Value>(source: Live<Value>): Value {
  return useLiveValue(source).value;
}
