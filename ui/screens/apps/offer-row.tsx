import type { ReactNode } from 'react';
import { plainFailure } from '../../base/plain-failure';
import { Icon } from '../../components/icon';
import { AppIcon, type AppLook } from './app-icon';

export interface OfferRowProps {
  look: AppLook;
  title: string;
  error?: string;
  action?: ReactNode;
  children: ReactNode;
}

export interface AddActionProps {
  addLabel: string;
  /** Shown once the package has been added. */
  doneText?: string;
  isUnsupported?: boolean;
  isAdding: boolean;
  /** Adds the package. Absent for a user who may not add any. */
  onAdd?(): unknown;
}

/** A package that could be added or turned on, with what can be done about it. */
export function OfferRow({ look, title, error, action, children }: OfferRowProps) {
  return (
    <div className="orvel-get-apps-row">
      <AppIcon look={look} />
      <div className="orvel-get-apps-text">
        <div className="orvel-get-apps-name">{title}</div>
        {children}
        {error && (
          <div className="small text-danger" role="alert">
            {plainFailure(error)}
          </div>
        )}
      </div>
      <div className="orvel-get-apps-action" aria-live="polite">
        {action}
      </div>
    </div>
  );
}

export function AddAction({ addLabel, doneText, isUnsupported, isAdding, onAdd }: AddActionProps) {
  if (doneText) {
    return (
      <span className="orvel-get-apps-done">
        <Icon name="bi-check-lg" className="me-1" />
        {doneText}
      </span>
    );
  }
  if (isUnsupported) return <span className="orvel-get-apps-note">Not on this device</span>;
  if (!onAdd) return null;
  return (
    <button
      type="button"
      className="orvel-get-apps-add"
      aria-label={addLabel}
      disabled={isAdding}
      onClick={onAdd}
    >
      {isAdding ? 'Adding…' : 'Add'}
    </button>
  );
}
