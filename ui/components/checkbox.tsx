/*
 * Draws an input whose checked state comes from a plain value or an observable, through one hook.
 */
import type { ComponentProps } from 'react';
import type { Subscribable } from '../../sdk/events/observable';
import { useObservable } from '../base/hooks/use-observable';

export interface CheckboxProps extends Omit<ComponentProps<'input'>, 'checked'> {
  /** An observable also receives the user's changes, unless `onChange` is given. */
  checked: boolean | undefined | Subscribable<boolean | undefined>;
}

/**
 * `inputProps` is spread last, so an `onChange` in it replaces the one calling `setIsChecked`. An
 * `undefined` state shows as unchecked.
 */
export function Checkbox({ checked, type = 'checkbox', ...inputProps }: CheckboxProps) {
  const [isChecked, setIsChecked] = useObservable(checked);
  return (
    <input
      type={type}
      checked={Boolean(isChecked)}
      onChange={(event) => setIsChecked(event.target.checked)}
      {...inputProps}
    />
  );
}
