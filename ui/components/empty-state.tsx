import type { ReactNode } from 'react';
import { Icon } from './icon';

export interface EmptyStateProps {
  icon: string;
  heading: string;
  advice: string;
  /** A button that fills the list. */
  children?: ReactNode;
}

/** Stands in the place of a list that has no rows. */
export function EmptyState({ icon, heading, advice, children }: EmptyStateProps) {
  return (
    <div className="border rounded text-center px-3 py-5">
      <Icon name={icon} className="fs-2 text-body-secondary" />
      <h3 className="h6 mt-2 mb-1">{heading}</h3>
      <div className="text-body-secondary">{advice}</div>
      {children && <div className="mt-3">{children}</div>}
    </div>
  );
}
