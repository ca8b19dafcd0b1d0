import type { ReactNode } from 'react';

/** A quieter text, in small print. Among small print it does not shrink again. */
export function Muted({ children }: { children: ReactNode }) {
  return (
    <div className="text-body-secondary" style={{ fontSize: 'min(1em, 0.875rem)' }}>
      {children}
    </div>
  );
}
