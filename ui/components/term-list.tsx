/*
 * Lays out a record of terms and values as a description list in two columns.
 */
import { Fragment, type ReactNode } from 'react';

/** Terms beside their values. A term without a value is left out. */
export function TermList({ valuesByTerm }: { valuesByTerm: Record<string, ReactNode> }) {
  // Only undefined and false drop a term. Zero, null and an empty string keep theirs, the last two
  // beside an empty value.
  const entries = Object.entries(valuesByTerm).filter(
    ([, value]) => value !== undefined && value !== false,
  );
  return (
    <dl className="d-grid column-gap-4 row-gap-1" style={{ gridTemplateColumns: 'auto 1fr' }}>
      {entries.map(([term, value]) => (
        <Fragment key={term}>
          <dt className="fw-normal text-body-secondary">{term}</dt>
          <dd className="mb-0 text-break">{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
