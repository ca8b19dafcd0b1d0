import type { ReactNode } from 'react';
import { classNames } from '../base/class-names';

/** The colours of the CSS framework that say something. */
export type Tone = 'primary' | 'secondary' | 'success' | 'info' | 'warning' | 'danger';

export interface BadgeProps {
  tone?: Tone;
  title?: string;
  className?: string;
  children: ReactNode;
}

export function Badge({ tone = 'secondary', className, ...span }: BadgeProps) {
  return <span {...span} className={classNames(`badge text-bg-${tone}`, className)} />;
}

/** A pale badge, for details beside the name of a row. */
export function QuietBadge({ tone = 'secondary', className, ...span }: BadgeProps) {
  const colors = `bg-${tone}-subtle text-${tone}-emphasis`;
  return <span {...span} className={classNames('badge', colors, className)} />;
}
