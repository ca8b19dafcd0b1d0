import { BusyLabel, type BusyLabelProps } from './busy-label';

export function SubmitButton(props: BusyLabelProps) {
  return (
    <button type="submit" className="btn btn-primary" disabled={props.isBusy}>
      <BusyLabel {...props} />
    </button>
  );
}
