import { type ReactNode, useId } from 'react';
import { NO_SERVICE_MESSAGE } from '../../../sdk/services/origin';
import { Icon } from '../../components/icon';
import { Tooltip } from '../../mentions/tooltip';
import type { CardAction, CardWork } from './use-card-action';

export interface AccountCardProps {
  title: string;
  /** Markdown, behind an information icon. */
  help?: string;
  className?: string;
  children: ReactNode;
}

export function AccountCard({ title, help, className = '', children }: AccountCardProps) {
  const titleId = useId();
  return (
    <section className={`card card-body gap-2 ${className}`} aria-labelledby={titleId}>
      <div className="d-flex align-items-center">
        <h3 id={titleId} className="h6 mb-0">
          {title}
        </h3>
        {help && <Tooltip markdownContent={help} />}
      </div>
      {children}
    </section>
  );
}

export interface ActionButtonProps {
  action: CardAction;
  step: string;
  work: CardWork;
  label: string;
  busyLabel?: string;
  icon?: string;
  look?: string;
  isDisabled?: boolean;
  isLast?: boolean;
}

/** Disabled while any action of its card runs. */
export function ActionButton(props: ActionButtonProps) {
  const {
    action,
    step,
    work,
    label,
    busyLabel,
    icon,
    look = 'btn-sm btn-outline-secondary',
  } = props;
  const isBusy = action.step === step && busyLabel !== undefined;
  return (
    <button
      type="button"
      className={`btn text-nowrap ${look}`}
      disabled={action.step !== undefined || props.isDisabled}
      onClick={() => action.run(step, work, { isLast: props.isLast })}
    >
      {isBusy ? (
        <span className="spinner-border spinner-border-sm me-2" aria-hidden />
      ) : (
        <Icon name={icon} className="me-2" />
      )}
      {isBusy ? busyLabel : label}
    </button>
  );
}

export function Buttons({ children }: { children: ReactNode }) {
  return <div className="d-flex flex-wrap align-items-center gap-2">{children}</div>;
}

export function Muted({ children }: { children: ReactNode }) {
  return <p className="small text-body-secondary text-break mb-0">{children}</p>;
}

/** For every card that can replace the signing key. */
export function RotationNote() {
  return (
    <Muted>
      After a rotation, every other device must be paired again, and a secret key that you have kept
      no longer signs you in: copy the new one.
    </Muted>
  );
}

/** A key or an address, which may break anywhere. */
export function Code({ children, className = '' }: { children: string; className?: string }) {
  return <span className={`font-monospace text-break ${className}`}>{children}</span>;
}

const ICONS_BY_TONE = {
  danger: 'bi-exclamation-triangle-fill',
  warning: 'bi-exclamation-triangle-fill',
  success: 'bi-check-circle-fill',
  secondary: 'bi-info-circle',
};

export interface NoticeProps {
  tone: keyof typeof ICONS_BY_TONE;
  onClose?(): void;
  children: ReactNode;
}

/** Shows nothing for an empty text. */
export function Notice({ tone, onClose, children }: NoticeProps) {
  if (!children) return null;
  return (
    <div
      className={`alert alert-${tone} d-flex gap-2 py-2 mb-0 small`}
      role={tone === 'danger' ? 'alert' : 'status'}
    >
      <Icon name={ICONS_BY_TONE[tone]} />
      <div className="flex-grow-1 text-break">{children}</div>
      {onClose && (
        <button type="button" className="btn-close" aria-label="Close" onClick={onClose} />
      )}
    </div>
  );
}

export function Outcome({ action, onClose }: { action: CardAction; onClose?(): void }) {
  // To run without a cloud service is a choice, not a fault.
  const errorTone = action.error.includes(NO_SERVICE_MESSAGE) ? 'secondary' : 'danger';
  return (
    <>
      <Notice tone="success" onClose={onClose}>
        {action.success}
      </Notice>
      <Notice tone={errorTone} onClose={onClose}>
        {action.error}
      </Notice>
    </>
  );
}
