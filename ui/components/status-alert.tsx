import type { ReactNode } from 'react';
import { Icon } from './icon';

const ICONS_BY_TONE = {
  success: 'bi-check-circle-fill',
  info: 'bi-info-circle-fill',
  warning: 'bi-exclamation-triangle-fill',
  danger: 'bi-exclamation-octagon-fill',
};

export interface StatusAlertProps {
  tone: keyof typeof ICONS_BY_TONE;
  className?: string;
  children: ReactNode;
}

/** A message in a colour, with the icon that says the same to those who can't tell colours apart. */
export function StatusAlert({ tone, className = '', children }: StatusAlertProps) {
  return (
    <div
      className={`alert alert-${tone} d-flex gap-2 py-2 small ${className}`}
      role={tone === 'danger' ? 'alert' : 'status'}
    >
      <Icon name={ICONS_BY_TONE[tone]} />
      <span className="text-break">{children}</span>
    </div>
  );
}
