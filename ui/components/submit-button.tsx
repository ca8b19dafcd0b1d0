import { BusyLabel, type BusyLabelProps } from './busy-label';

export interface SubmitButtonProps extends BusyLabelProps {
  /** Takes the focus as the form appears. Set it where there are no fields. */
  autoFocus?: boolean;
}

export function SubmitButton({ autoFocus, ...label }: SubmitButtonProps) {
  return (
    <button
      type="submit"
      className="btn btn-primary"
      disabled={label.isBusy}
      // biome-ignore lint/a11y/noAutofocus: the button that had the focus has made room for this one
      autoFocus={autoFocus}
    >
      <BusyLabel {...label} />
    </button>
  );
}
