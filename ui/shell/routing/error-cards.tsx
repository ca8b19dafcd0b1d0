// The cards that a package's author sees in place of a view that cannot be shown.
import type { ReactNode } from 'react';
import { toJSON } from '../../../sdk/util/serial-json';
import { ErrorBoundary, type ErrorBoundaryProps } from '../../components/error-boundary';
import { Icon } from '../../components/icon';
import type { NamedPackage } from '../../navigation/packages/runnable-version';

/**
 * What a card tells about the view. The optional names may be missing, as for a built-in view
 * without a package, and `Line` then leaves out their row.
 */
interface ViewNames {
  orvelUIId: string;
  packageName?: string;
  componentName?: string;
}

/**
 * Catches what its children throw while rendering and puts a card in their place. The names pass
 * through unchanged to that card, and its button calls the boundary's own `retry`.
 */
export function UIErrorBoundary({
  resetKey,
  children,
  ...names
}: ViewNames & Pick<ErrorBoundaryProps, 'resetKey' | 'children'>) {
  return (
    <ErrorBoundary
      logText="UIErrorBoundary caught an error:"
      resetKey={resetKey}
      renderFailure={({ error, componentStack, retry }) => (
        <Card heading="UI Component Error" {...names}>
          <ErrorDetails error={error} />
          {componentStack && (
            <details>
              <summary>Component Stack</summary>
              <pre>{componentStack.trim()}</pre>
            </details>
          )}
          <RetryButton label="Try Again" onClick={retry} />
        </Card>
      )}
    >
      {children}
    </ErrorBoundary>
  );
}

/**
 * Stands in for a view whose code did not arrive, so there is no component name to give and that
 * row drops out. The owner is required here, as only a package has a bundle to load.
 */
export function BundleErrorCard({
  orvelUIId,
  owner,
  error,
  retry,
}: {
  orvelUIId: string;
  owner: NamedPackage;
  error: Error;
  retry(): void;
}) {
  return (
    <Card heading="Bundle Loading Error" orvelUIId={orvelUIId} packageName={owner.name}>
      <Line label="Package ID:" value={owner.packageId} />
      <ErrorDetails error={error} />
      <RetryButton label="Retry Loading" onClick={retry} />
    </Card>
  );
}

export function PropsErrorCard({
  props,
  schemaError,
  ...names
}: ViewNames & { props: object; schemaError?: Error }) {
  // Without a `schemaError`, `JSON.stringify` returns undefined and `Block` omits its heading as
  // well. The props pass through `toJSON` first, so that the text is made from its result and not
  // from the raw values.
  return (
    <Card heading="Props Validation Error" {...names}>
      <Line label="Error:" value="Props did not match schema" />
      <Block label="Validation Error:" text={JSON.stringify(schemaError, null, 2)} />
      <Block label="Props:" text={JSON.stringify(toJSON(props), null, 2)} />
    </Card>
  );
}

export function RetryButton({ label, onClick }: { label: string; onClick(): void }) {
  return (
    <button type="button" className="btn btn-sm btn-primary mt-3" onClick={onClick}>
      <Icon name="bi-arrow-clockwise" className="me-2" />
      {label}
    </button>
  );
}

/**
 * The bare frame, without ids or monospaced text, for messages that are meant for users as well.
 * Its `alert` role makes screen readers announce it when it appears.
 */
export function FailureCard({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <div className="orvel-failure-card orvel-surface" role="alert">
      <h2 className="h6 d-flex gap-2 mb-3 text-danger-emphasis">
        <Icon name="bi-exclamation-octagon-fill" />
        {heading}
      </h2>
      {children}
    </div>
  );
}

/**
 * Puts the names that identify the view above whatever the particular card adds, so that the error
 * cards built on it begin alike.
 */
function Card({
  heading,
  orvelUIId,
  packageName,
  componentName,
  children,
}: ViewNames & { heading: string; children: ReactNode }) {
  return (
    <FailureCard heading={heading}>
      <div className="font-monospace small">
        <Line label="Orvel UI ID:" value={orvelUIId} />
        <Line label="Package:" value={packageName} />
        <Line label="Component:" value={componentName} />
        {children}
      </div>
    </FailureCard>
  );
}

/**
 * Folded away until it is opened. An error with an empty message reads "Unknown error", and one
 * without a stack shows no stack heading.
 */
function ErrorDetails({ error }: { error: Error }) {
  return (
    <details>
      <summary>Error Details</summary>
      <Line label="Error:" value={error.message || 'Unknown error'} />
      <Block label="Stack Trace:" text={error.stack} />
    </details>
  );
}

function Line({ label, value }: { label: string; value?: string }) {
  // An empty string counts as missing too, so no label is left standing without a value.
  if (!value) return null;
  return (
    <div>
      <strong>{label}</strong> {value}
    </div>
  );
}

/**
 * The `pre` keeps the line breaks of a stack trace and the indentation of the JSON.
 */
function Block({ label, text }: { label: string; text?: string }) {
  if (!text) return null;
  return (
    <>
      <strong className="d-block">{label}</strong>
      <pre>{text}</pre>
    </>
  );
}
