import type { ReactNode } from 'react';
import { Popover } from './popover';

const POSITIONS = ['bottom-start', 'top-start', 'left-start', 'right-start'] as const;

/** An information icon beside a heading or a label, which opens its explanation below. */
export function InfoPopover({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Popover
      label={label}
      positions={POSITIONS}
      handleClassName="px-1 text-body-secondary"
      className="orvel-info-popover small"
    >
      {children}
    </Popover>
  );
}
