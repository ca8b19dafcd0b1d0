/*
 * Renders a labelled native select and reports the chosen value. It looks the choice up by its
 * index, because the DOM would give a number back as a string. It keeps no state, so the caller
 * has to store what onChoose reports.
 */
import { useId } from 'react';

export interface Choice<Value> {
  value: Value;
  label: string;
}

export interface SelectFieldProps<Value> {
  /** When absent, one is made up. */
  id?: string;
  label: string;
  choices: readonly Choice<Value>[];
  value: Value;
  /**
   * The type is settled without looking at this handler, which then has to accept it.
   */
  onChoose(value: NoInfer<Value>): void;
  isSmall?: boolean;
}

export function SelectField<Value extends string | number>(props: SelectFieldProps<Value>) {
  const { label, choices, value, onChoose, isSmall } = props;
  // Hooks must run on every render, so this one runs even when props bring an id.
  const ownId = useId();
  const id = props.id ?? ownId;
  return (
    <div className="flex-grow-1">
      <label className="form-label small fw-semibold mb-1" htmlFor={id}>
        {label}
      </label>
      <select
        id={id}
        className={isSmall ? 'form-select form-select-sm' : 'form-select'}
        value={value}
        onChange={({ target }) => onChoose(choices[target.selectedIndex]!.value)}
      >
        {choices.map((choice) => (
          <option key={choice.value} value={choice.value}>
            {choice.label}
          </option>
        ))}
      </select>
    </div>
  );
}
