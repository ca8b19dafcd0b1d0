import { BusyLabel, type BusyLabelProps } from './busy-label';

export type SubmitButtonProps = BusyLabelProps;

export function SubmitButton(props: SubmitButtonProps) {
  return (
    <button type="submit" className="btn btn-primary" disabled={props.isBusy}>
      <BusyLabel {...props} />
    </button>
  );
}
