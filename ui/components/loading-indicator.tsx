/**
 * A small pulsing dot whose hidden text tells screen readers that something loads.
 */
export function LoadingIndicator() {
  return (
    <div className="spinner-grow spinner-grow-sm text-secondary m-2" role="status">
      <span className="visually-hidden">Loading...</span>
    </div>
  );
}
