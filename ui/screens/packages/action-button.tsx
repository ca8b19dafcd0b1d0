import type { ComponentProps } from 'react';
import { Icon } from '../../components/icon';

export interface ActionButtonProps extends ComponentProps<'button'> {
  icon: string;
  isBusy?: boolean;
}

/** A row's small button. While its work runs it is disabled, and a spinner stands for its icon. */
export function ActionButton({ icon, isBusy, disabled, children, ...button }: ActionButtonProps) {
  return (
    <button
      type="button"
      className="btn btn-sm orvel-apps-ghost d-inline-flex align-items-center gap-2 text-nowrap"
      disabled={isBusy || disabled}
      {...button}
    >
      {isBusy ? (
        <span className="spinner-border spinner-border-sm" aria-hidden />
      ) : (
        <Icon name={icon} />
      )}
      {children}
    </button>
  );
}
