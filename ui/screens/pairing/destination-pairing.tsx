/*
 * Runs the new device's side of a pairing: it starts the ceremony once on mount and then shows
 * whatever the pairing state calls for. A failed start comes first, then a finished pairing, then
 * the code with its QR image and countdown, and progress text covers the phases left. When the
 * pairing completes, the page reloads after a short delay. The code view redraws each second while
 * an expiry time is known.
 */
import { useEffect, useReducer, useRef } from 'react';
import { isPairingOver, type PairingState } from '../../../sdk/pairing/state';
import { copyToClipboard } from '../../../sdk/util/copy-to-clipboard';
import { useTool } from '../../base/hooks/use-tool';
import { QrCode } from '../../components/qr/qr-code';
import {
  ButtonRow,
  PairingAlert,
  PairingPane,
  PairingProgressView,
  PairingResultView,
  type ProgressTexts,
  QuietButton,
} from './ceremony-views';
import { usePairingActions } from './use-ceremony';

/**
 * 'showing-code' has no entry, so if that phase arrives before its code, the progress view falls
 * back to its default text.
 */
const PROGRESS_TEXTS: ProgressTexts = {
  idle: 'Preparing a pairing code…',
  connecting: 'Connecting to your other device…',
  authenticating: 'Verifying the pairing code…',
  'waiting-for-approval': 'Waiting for approval on your other device…',
  transferring: 'Installing encrypted account credentials…',
};
/**
 * Leaves the success message on screen for a moment before the page reloads.
 */
const RELOAD_DELAY_MS = 750;

/** Signs in from another device, as seen from the new one. */
export function DestinationDevicePairing({ onBack }: { onBack(): void }) {
  const { state, start, cancel } = usePairingActions(onBack);
  const { run: begin, error } = useTool(() => {
    // A user agent with 'Mobi' or 'Android' in it counts as mobile; a desktop browser without
    // either is reported as 'browser'.
    const deviceType = /Mobi|Android/i.test(navigator.userAgent) ? 'mobile' : 'browser';
    return start((tools) => tools.startDestination({ deviceType }));
  });
  // Guards the effect below, which runs again if begin changes identity, and twice on mount under
  // React's strict mode in development. Without it a second pairing could be started while the
  // first is under way.
  const hasStarted = useRef(false);
  useEffect(() => {
    if (!hasStarted.current) void begin();
    hasStarted.current = true;
  }, [begin]);

  const isComplete = state.phase === 'complete';
  useEffect(() => {
    // Never called off: whatever is pressed meanwhile, this window belongs to nobody any more.
    if (isComplete) setTimeout(() => window.location.reload(), RELOAD_DELAY_MS);
  }, [isComplete]);

  // Set when the start call itself fails. It is checked before the phase, because the state may
  // then still be 'idle' and would show a spinner with no end.
  if (error) {
    return (
      <PairingPane>
        <PairingAlert
          tone="danger"
          text="Could not reach the pairing service. Check your connection."
        />
        <ButtonRow>
          <QuietButton onClick={onBack}>Back</QuietButton>
        </ButtonRow>
      </PairingPane>
    );
  }
  if (isPairingOver(state.phase)) return <PairingResultView state={state} onExit={onBack} />;
  if (state.phase === 'showing-code' && state.code) {
    // The code is passed again by name because the check above has narrowed it to a string, while
    // in the spread state it is still optional.
    return <PairingCodeView {...state} code={state.code} onCancel={cancel} />;
  }
  return <PairingProgressView text={PROGRESS_TEXTS[state.phase]} onCancel={cancel} />;
}

interface PairingCodeViewProps extends Pick<PairingState, 'notice' | 'expiresAt'> {
  code: string;
  onCancel(): unknown;
}

function PairingCodeView({ code, notice, expiresAt, onCancel }: PairingCodeViewProps) {
  useCountdownTick(expiresAt);
  return (
    <PairingPane width={480}>
      <div>
        <h1 className="h4 fw-semibold">Sign in from another device</h1>
        <p className="text-body-secondary mb-0">
          On a device already signed in to Orvel, open{' '}
          <strong>Identity → Devices → Add a device</strong> and type this code or scan it.
        </p>
      </div>
      <PairingAlert tone="warning" text={notice} />
      <output
        className="fs-4 fw-semibold font-monospace text-primary-emphasis user-select-all"
        style={{ letterSpacing: '0.04em', overflowWrap: 'anywhere', textWrap: 'balance' }}
        aria-label="Pairing code"
      >
        {code}
      </output>
      <div>
        <QrCode text={code} label="Pairing code QR" />
        <div className="small text-body-secondary mt-2" role="timer">
          Expires in {formatPairingCountdown(expiresAt)}
        </div>
      </div>
      <ButtonRow>
        <QuietButton onClick={() => copyToClipboard(code)}>Copy code</QuietButton>
        <QuietButton onClick={onCancel}>Cancel</QuietButton>
      </ButtonRow>
    </PairingPane>
  );
}

/**
 * Causes a redraw each second and nothing more; the remaining time is worked out afresh from the
 * clock in each render, so a late tick adds no drift. Without an expiry time no timer is started,
 * and clearing undefined does nothing.
 */
function useCountdownTick(expiresAt: number | undefined): void {
  const [, tick] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const timer = expiresAt ? setInterval(tick, 1000) : undefined;
    return () => clearInterval(timer);
  }, [expiresAt]);
}

function formatPairingCountdown(expiresAt: number | undefined): string {
  if (!expiresAt) return '';
  // Rounded up, so that 0:00 appears only once the time has run out: 89400 ms left gives 90
  // seconds and '1:30', and 4200 ms gives '0:05'. A time already past is held at '0:00' rather
  // than going negative.
  const seconds = Math.max(0, Math.ceil((expiresAt - Date.now()) / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
