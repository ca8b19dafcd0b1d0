/** Shows nothing for an empty text. */
export function ErrorAlert({ text }: { text: string }) {
  if (!text) return null;
  return (
    <div className="alert alert-danger d-flex gap-2 py-2 small" role="alert">
      <i className="bi bi-exclamation-octagon-fill" aria-hidden />
      <span className="text-break">{text}</span>
    </div>
  );
}
