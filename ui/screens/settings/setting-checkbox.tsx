/*
 * Ties a checkbox to a stored yes-or-no setting. The box is given the variable itself rather than
 * a copy of its value, and each change is written through `updateVariable`, so the component keeps
 * no state of its own.
 */
import { useId } from 'react';
import type { PersistentVar } from '../../../sdk/data/settings/persistent-var';
import { updateVariable } from '../../../sdk/data/settings/update-variable';
import { alertingFailure } from '../../base/alerting-failure';
import { Checkbox } from '../../components/checkbox';
import { Tooltip } from '../../mentions/tooltip';

export interface SettingCheckboxProps {
  label: string;
  /** Markdown, behind an information icon. */
  explanation: string;
  variable: PersistentVar<boolean>;
}

/** A setting that is stored as soon as it is changed. */
export function SettingCheckbox({ label, explanation, variable }: SettingCheckboxProps) {
  const id = useId();
  // Stores what the box now says and ignores the old value, instead of flipping it. A failure is
  // shown in an alert.
  const store = (isOn: boolean) =>
    alertingFailure('Failed to save', () => updateVariable(variable, () => isOn));
  return (
    <div className="form-check">
      <Checkbox
        id={id}
        className="form-check-input"
        checked={variable}
        onChange={({ target }) => void store(target.checked)}
      />
      <label className="form-check-label d-inline" htmlFor={id}>
        {label}
      </label>
      <Tooltip markdownContent={explanation} />
    </div>
  );
}
