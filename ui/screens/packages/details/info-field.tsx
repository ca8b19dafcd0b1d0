import { type ReactNode, useId } from 'react';
import { Tooltip } from '../../../mentions/tooltip';

export interface InfoFieldProps {
  label: string;
  /** Markdown. */
  help?: string;
  /** Stands at the end of the label's line. */
  action?: ReactNode;
  /** A function is given the id by which the label names its control. */
  children: ReactNode | ((id: string) => ReactNode);
}

export function InfoField({ label, help, action, children }: InfoFieldProps) {
  const id = useId();
  const hasControl = typeof children === 'function';
  return (
    <div className="mb-3">
      <div className="d-flex align-items-center small mb-1">
        <label className="fw-semibold" htmlFor={hasControl ? id : undefined}>
          {label}
        </label>
        {help && <Tooltip markdownContent={help} />}
        <span className="ms-auto">{action}</span>
      </div>
      {hasControl ? children(id) : children}
    </div>
  );
}
