export interface SubmitButtonProps {
  label: string;
  busyLabel: string;
  isBusy: boolean;
}

export function SubmitButton({ label, busyLabel, isBusy }: SubmitButtonProps) {
  return (
    <button type="submit" className="btn btn-primary" disabled={isBusy}>
      {isBusy && <span className="spinner-border spinner-border-sm me-2" aria-hidden />}
      {isBusy ? busyLabel : label}
    </button>
  );
}
