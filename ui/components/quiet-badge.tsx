import { classNames } from '../base/class-names';

export interface QuietBadgeProps {
  className?: string;
  children: string;
}

/** For what is good to know of a row, beside its name. */
export function QuietBadge({ className, children }: QuietBadgeProps) {
  const classes = classNames('badge bg-secondary-subtle text-secondary-emphasis', className);
  return <span className={classes}>{children}</span>;
}
