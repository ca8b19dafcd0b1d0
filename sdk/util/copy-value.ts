import { fromJSONString, toJSONString } from './serial-json';

/** A deep copy of a value that can be stored or sent. Unlike `structuredClone`, it keeps buffers. */
export function copyValue<Value>(value: Value): Value {
  return typeof value === 'object' && value !== null ? fromJSONString(toJSONString(value)) : value;
}
