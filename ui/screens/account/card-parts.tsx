import { type ReactNode, useId } from 'react';
import { NO_SERVICE_MESSAGE } from '../../../sdk/services/origin';
import { ask } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { Muted } from '../../components/muted';
import { StatusAlert } from '../../components/status-alert';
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

export interface CardStep {
  label: string;
  work: CardWork;
  busyLabel?: string;
  /** Buttons that share it look busy together. When absent, a button is alone. */
  step?: string;
  icon?: string;
  look?: string;
  isDisabled?: boolean;
  isLast?: boolean;
  /** A question to ask first, for what cannot be undone. */
  question?: string;
}

/** A button that runs one action of its card, and is disabled while any runs. */
export function CardButton({ action, ...props }: CardStep & { action: CardAction }) {
  const { label, work, busyLabel, step = label, icon, look, isDisabled, isLast, question } = props;
  const isBusy = action.step === step && busyLabel !== undefined;

  async function press(): Promise<void> {
    if (!question || (await ask(question))) action.run(step, work, { isLast });
  }

  return (
    <ActionButton
      label={isBusy ? busyLabel : label}
      icon={icon}
      look={look}
      isBusy={isBusy}
      disabled={action.step !== undefined || isDisabled}
      onClick={() => void press()}
    />
  );
}

export function CardButtons({ action, steps }: { action: CardAction; steps: CardStep[] }) {
  return (
    <Buttons>
      {steps.map((step) => (
        <CardButton key={step.label} action={action} {...step} />
      ))}
    </Buttons>
  );
}

export function Buttons({ children }: { children: ReactNode }) {
  return <div className="d-flex flex-wrap align-items-center gap-2">{children}</div>;
}

/** What a rotation means for other devices. It stands on every card that can replace the signing key. */
export function RotationNote() {
  return (
    <Muted>
      After a rotation, every other device must be paired again, and a secret key that you have kept
      no longer signs you in. Copy the new one by <b>Copy Secret Key</b> in the menu.
    </Muted>
  );
}

/** A key or an address, which may break anywhere. */
export function Code({ children, className = '' }: { children: string; className?: string }) {
  return <span className={`font-monospace text-break ${className}`}>{children}</span>;
}

export function Outcome({ action, onClose }: { action: CardAction; onClose?(): void }) {
  // Running without a cloud service is a choice, not a fault.
  const errorTone = action.error.includes(NO_SERVICE_MESSAGE) ? 'secondary' : 'danger';
  return (
    <>
      <StatusAlert tone="success" className="mb-0" onClose={onClose}>
        {action.success}
      </StatusAlert>
      <StatusAlert tone={errorTone} className="mb-0" onClose={onClose}>
        {action.error}
      </StatusAlert>
    </>
  );
}
