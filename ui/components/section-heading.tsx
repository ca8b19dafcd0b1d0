/*
 * Puts a section's title, with an optional smaller line under it, at the left and its children at
 * the right, where they wrap onto a new line if space runs out.
 */
import type { ReactNode } from 'react';

export interface SectionHeadingProps {
  title: string;
  subtitle?: string;
  /** The section's own controls, on the right. */
  children?: ReactNode;
}

export function SectionHeading({ title, subtitle, children }: SectionHeadingProps) {
  return (
    <div className="d-flex flex-wrap align-items-center gap-2 mb-3">
      <div className="me-auto">
        <h2 className="h4 mb-0">{title}</h2>
        {subtitle && <div className="small text-body-secondary">{subtitle}</div>}
      </div>
      {children}
    </div>
  );
}
