export interface BusyLabelProps {
  label: string;
  busyLabel: string;
  isBusy: boolean;
}

/** A button's text, which a spinner and other words replace while its work runs. */
export function BusyLabel({ label, busyLabel, isBusy }: BusyLabelProps) {
  if (!isBusy) return label;
  return (
    <>
      <span className="spinner-border spinner-border-sm me-2" aria-hidden />
      {busyLabel}
    </>
  );
}
