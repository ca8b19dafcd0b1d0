import type { ComponentProps } from 'react';
import { plainFailure } from '../base/plain-failure';
import { Icon } from './icon';

const ICONS_BY_TONE = {
  success: 'bi-check-circle-fill',
  info: 'bi-info-circle-fill',
  secondary: 'bi-info-circle',
  warning: 'bi-exclamation-triangle-fill',
  danger: 'bi-exclamation-octagon-fill',
};

export interface StatusAlertProps extends ComponentProps<'div'> {
  tone: keyof typeof ICONS_BY_TONE;
  /** An icon in place of the tone's own. */
  icon?: string;
  onClose?(): void;
}

/** A message in a colour, with an icon that says the same without it. Shows nothing for an empty text. */
export function StatusAlert({
  tone,
  icon = ICONS_BY_TONE[tone],
  className = '',
  onClose,
  children,
  ...div
}: StatusAlertProps) {
  if (!children) return null;
  return (
    <div
      className={`alert alert-${tone} d-flex gap-2 py-2 small ${className}`}
      role={tone === 'danger' ? 'alert' : 'status'}
      {...div}
    >
      <Icon name={icon} />
      <div className="flex-grow-1 text-break">
        {typeof children === 'string' ? plainFailure(children) : children}
      </div>
      {onClose && (
        <button type="button" className="btn-close" aria-label="Close" onClick={onClose} />
      )}
    </div>
  );
}
