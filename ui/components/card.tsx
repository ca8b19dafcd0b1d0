/*
 * Draws a titled section: a header row with icon, title, note and controls, and a body below it.
 * The title is also the section's accessible name, and `me-auto` on its group is what pushes the
 * controls to the right.
 */
import type { ReactNode } from 'react';

export interface CardProps {
  title: string;
  /** Stands before the title. */
  icon?: ReactNode;
  /** Stands after the title. */
  note?: ReactNode;
  /** The card's own controls, on the right. */
  actions?: ReactNode;
  bodyClassName?: string;
  children: ReactNode;
}

export function Card({ title, icon, note, actions, bodyClassName = '', children }: CardProps) {
  return (
    <section className="card mb-3" aria-label={title}>
      <div className="card-header d-flex flex-wrap align-items-center gap-2">
        {icon}
        <div className="d-flex align-items-center me-auto">
          <h3 className="h6 mb-0 text-break">{title}</h3>
          {note}
        </div>
        {actions}
      </div>
      <div className={`card-body ${bodyClassName}`}>{children}</div>
    </section>
  );
}
