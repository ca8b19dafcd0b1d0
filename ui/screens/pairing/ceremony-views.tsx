// What the screens of both devices show.
import type { ReactNode } from 'react';
import { PAIRING_CODE_MISMATCH_MESSAGE } from '../../../sdk/pairing/signals';
import type { PairingPhase, PairingState } from '../../../sdk/pairing/state';
import { StatusAlert, type StatusAlertProps } from '../../components/status-alert';

/**
 * Partial, because a screen need not have words for each phase. A phase left out yields undefined,
 * which PairingProgressView turns into its default text.
 */
export type ProgressTexts = Partial<Record<PairingPhase, string>>;

export function PairingPane({ width = 440, children }: { width?: number; children: ReactNode }) {
  return (
    <div className="d-flex flex-column gap-3 mx-auto text-center" style={{ maxWidth: width }}>
      {children}
    </div>
  );
}

export function ButtonRow({ children }: { children: ReactNode }) {
  return <div className="d-flex flex-wrap justify-content-center gap-2">{children}</div>;
}

export interface QuietButtonProps {
  onClick(): unknown;
  disabled?: boolean;
  children: ReactNode;
}

/**
 * onClick is taken out of the props and wrapped, so the handler never receives the click event as
 * an argument. The rest, disabled and children, is spread onto the button.
 */
export function QuietButton({ onClick, ...rest }: QuietButtonProps) {
  return (
    <button type="button" className="btn orvel-apps-ghost" onClick={() => onClick()} {...rest} />
  );
}

export interface PairingProgressViewProps {
  text: string | undefined;
  onCancel(): unknown;
}

export function PairingProgressView({ text = 'Working…', onCancel }: PairingProgressViewProps) {
  return (
    <PairingPane>
      <div className="spinner-border text-primary mx-auto mt-3" aria-hidden />
      <div role="status">{text}</div>
      <ButtonRow>
        <QuietButton onClick={onCancel}>Cancel</QuietButton>
      </ButtonRow>
    </PairingPane>
  );
}

/**
 * Expects a pairing that is over. Any phase but 'complete' counts as unsuccessful and gets the
 * warning tone and a Back button. If a completed pairing carries a notice, the success text is
 * left out and the notice stands alone; an unsuccessful one can show both its reason and the
 * notice.
 */
export function PairingResultView({ state, onExit }: { state: PairingState; onExit(): void }) {
  const isComplete = state.phase === 'complete';
  return (
    <PairingPane>
      {/* A success with a reserve is told by the reserve alone. */}
      {!(isComplete && state.notice) && (
        <PairingAlert tone={isComplete ? 'success' : 'warning'} text={resultText(state)} />
      )}
      <PairingAlert tone="warning" text={state.notice} />
      <ButtonRow>
        {/* biome-ignore lint/a11y/noAutofocus: the control that had the focus has just gone */}
        <button type="button" className="btn btn-primary px-4" onClick={() => onExit()} autoFocus>
          {isComplete ? 'Done' : 'Back'}
        </button>
      </ButtonRow>
    </PairingPane>
  );
}

/** An alert that is read out at once whatever its tone: it takes the place of what the user was doing. */
export function PairingAlert({ tone, text }: Pick<StatusAlertProps, 'tone'> & { text?: string }) {
  return (
    <StatusAlert tone={tone} className="fs-6 mb-0 text-start" role="alert">
      {text}
    </StatusAlert>
  );
}

/**
 * The phase is checked before the error, so a completed or rejected pairing keeps its fixed text
 * even if an error is set as well. The mismatch is found by comparing the whole message with the
 * shared constant, so both sides must use that constant. Other errors are shown as they come, and
 * a missing or empty one gets the general text.
 */
function resultText({ phase, error }: PairingState): string {
  if (phase === 'complete') return 'Device added successfully.';
  if (phase === 'rejected') return 'Pairing was rejected. No credentials were installed.';
  if (error === PAIRING_CODE_MISMATCH_MESSAGE) return 'The code does not match.';
  return error || 'Pairing could not be completed. No credentials were installed.';
}
