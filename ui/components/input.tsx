/*
 * A text or number input bound to a plain value or an observable, which it redraws on change and
 * writes back to.
 */
import type { ComponentProps } from 'react';
import type { Subscribable } from '../../sdk/events/observable';
import { useObservable } from '../base/hooks/use-observable';

type InputValue = string | number | null | undefined;

export interface InputProps extends Omit<ComponentProps<'input'>, 'value'> {
  /** An observable also receives the user's changes, unless `onChange` is given. */
  value: InputValue | Subscribable<InputValue>;
}

export function Input({ value, type, ...inputProps }: InputProps) {
  const [current, setCurrent] = useObservable(value);
  // Without an explicit type, the current value decides, and with it whether typed text is stored
  // as a number.
  const inputType = type ?? (typeof current === 'number' ? 'number' : 'text');
  // Null and undefined become '', which keeps the input controlled by React.
  return (
    <input
      type={inputType}
      value={current ?? ''}
      onChange={({ target }) =>
        setCurrent(inputType === 'number' ? Number(target.value) : target.value)
      }
      {...inputProps}
    />
  );
}
