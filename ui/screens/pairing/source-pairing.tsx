/*
 * Runs the signed-in device's side of pairing, picking one view per render from the ceremony that
 * the host publishes and from whether the camera is open. Typed and scanned codes go through the
 * same connect call, which only starts the ceremony; its later steps arrive as published state and
 * move the screen on. The session recorded by the shared pairing hook decides whether a result
 * belongs to this screen. An earlier ceremony's result therefore leaves the code form usable.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import {
  PAIRING_CODE_WORD_COUNT,
  parsePairingCode,
  splitPairingCode,
} from '../../../sdk/pairing/code';
import type { PairingDevicePresentation } from '../../../sdk/pairing/elements';
import type { PairingPhase } from '../../../sdk/pairing/state';
import { resultOr } from '../../../sdk/util/errors';
import { useTool } from '../../base/hooks/use-tool';
import { BusyForm } from '../../components/busy-form';
import { Icon } from '../../components/icon';
import { canScanQr, QrScanner, type QrScannerProps } from '../../components/qr/qr-scanner';
import { useIsTabActive } from '../../navigation/tabs/tab-context';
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
 * Phases with a text here show the progress view. Any other phase finds undefined and falls
 * through to the scanner or the form.
 */
const PROGRESS_TEXTS: ProgressTexts = {
  connecting: 'Connecting to the new device…',
  authenticating: 'Verifying the pairing code…',
  transferring: 'Sending encrypted account credentials…',
};

/** Adds a device, as seen from the one that is signed in. */
export function SourceDevicePairing({ onClose }: { onClose(): void }) {
  // The state may come from a ceremony that this screen did not take part in, so results are
  // judged by hasOwnResult and not by the phase alone.
  const { state, hasOwnResult, start, decide, cancel } = usePairingActions(onClose);
  useLeaveAfterSuccess(state.phase, hasOwnResult, onClose);
  const [typed, setTyped] = useState('');
  const [isScanning, setIsScanning] = useState(false);
  const [error, setError] = useState('');

  const { run: connect, pending: isStarting } = useTool(
    (text: string) => {
      // Clears the last failure, so that it does not stand beside the new attempt.
      setError('');
      // The start wrapper records the session that the call returns, and cancels it if the screen
      // has gone away in the meantime.
      return start((tools) => tools.startSource({ code: text.trim() }));
    },
    {
      onError: () =>
        setError('That code was not recognized or the new device is no longer waiting.'),
    },
  );
  // The pending flag of this tool disables the approval buttons, so a second decision cannot be
  // clicked while the first is under way.
  const decision = useTool(decide, {
    onError: () => setError('Could not update the pairing ceremony.'),
  });
  const takeScan = useCallback(
    (text: string) => {
      // Closing the scanner first means that a refused code leads back to the form, where the
      // error is shown.
      setIsScanning(false);
      // Keeps the scanned code in the input, where it can be corrected or sent again.
      setTyped(text);
      // Passes the text itself, because the typed state still holds its old value until the next
      // render.
      void connect(text);
    },
    [connect],
  );
  // A scanner failure returns to the form with its message, so the code can still be typed.
  const takeScanFailure = useCallback((message: string) => {
    setIsScanning(false);
    setError(message);
  }, []);

  // Tested before the phases below, so that an own result takes precedence. A result that is not
  // this screen's own has no branch here and ends at the code form.
  if (hasOwnResult) return <PairingResultView state={state} onExit={onClose} />;
  if (state.phase === 'waiting-for-approval') {
    return (
      <PairingApprovalView
        device={state.remoteDevice}
        isBusy={decision.pending}
        onDecide={decision.run}
        onCancel={cancel}
      />
    );
  }
  const progress = PROGRESS_TEXTS[state.phase];
  if (progress) return <PairingProgressView text={progress} onCancel={cancel} />;
  // Reached only when no approval or progress is due, so a ceremony that moves on replaces the
  // camera view.
  if (isScanning) {
    return (
      <ScannerView
        onScan={takeScan}
        onError={takeScanFailure}
        onType={() => setIsScanning(false)}
      />
    );
  }
  // Connect stays disabled until the text splits into more parts than the word count:
  // "7-guitar-revenge-tunnel" has a number in front of its words. A disabled submit button also
  // keeps Enter in the input from submitting the form.
  return (
    <BusyForm isBusy={isStarting} onSubmit={() => void connect(typed)}>
      <PairingPane>
        <p className="mb-0">
          On the new device, open Orvel and choose <strong>Sign in from another device</strong>.
          Scan the code it shows, or type it here.
        </p>
        {canScanQr() && (
          <ButtonRow>
            <QuietButton disabled={isStarting} onClick={() => setIsScanning(true)}>
              <Icon name="bi-qr-code-scan" className="me-2" />
              Scan code
            </QuietButton>
          </ButtonRow>
        )}
        <input
          className="form-control form-control-lg font-monospace text-center"
          aria-label="Pairing code"
          placeholder="7-guitar-revenge-tunnel"
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
          // biome-ignore lint/a11y/noAutofocus: the screen is opened to type this
          autoFocus
          disabled={isStarting}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        <PairingAlert tone="danger" text={error} />
        <ButtonRow>
          <button
            type="submit"
            className="btn btn-primary px-4"
            disabled={isStarting || splitPairingCode(typed).length <= PAIRING_CODE_WORD_COUNT}
          >
            {isStarting ? 'Connecting…' : 'Connect'}
          </button>
          <QuietButton disabled={isStarting} onClick={onClose}>
            Cancel
          </QuietButton>
        </ButtonRow>
      </PairingPane>
    </BusyForm>
  );
}

/**
 * Goes on to the list of devices once the host takes a success away. That of an earlier ceremony may
 * go while the next code is typed or sent, and leaving then would cancel the new ceremony. Nor does
 * a hidden tab leave, which would bring it to the front.
 */
function useLeaveAfterSuccess(phase: PairingPhase, isOwn: boolean, leave: () => void): void {
  // Also a dependency of the effect, so a tab that was hidden when the success went away leaves as
  // soon as it is shown.
  const isOnShow = useIsTabActive();
  // Remembers the success past the change to "idle", when the published state no longer carries
  // the session that made it this screen's own. A ref will do, as nothing is drawn from it.
  const hasSucceeded = useRef(false);
  useEffect(() => {
    // Each phase other than "idle" sets the mark anew. An own "complete" followed by "idle"
    // leaves, while "complete" followed by "connecting" and then "idle" stays, because the new
    // ceremony cleared the mark.
    if (phase !== 'idle') hasSucceeded.current = isOwn && phase === 'complete';
    else if (hasSucceeded.current && isOnShow) leave();
  }, [phase, isOwn, isOnShow, leave]);
}

/**
 * Everything but onType is handed to the scanner, which is told to accept only text that parses as
 * a pairing code.
 */
function ScannerView({ onType, ...scanner }: QrScannerProps & { onType(): void }) {
  return (
    <PairingPane>
      <p className="mb-0">Point the camera at the code on the new device.</p>
      <div className="mx-auto">
        <QrScanner accept={isPairingCode} {...scanner} />
      </div>
      <ButtonRow>
        <QuietButton onClick={onType}>Type it instead</QuietButton>
      </ButtonRow>
    </PairingPane>
  );
}

/**
 * Turns a parse failure into undefined, so text that is no pairing code gives false here instead
 * of an exception.
 */
function isPairingCode(text: string): boolean {
  return resultOr(undefined, () => parsePairingCode(text)) !== undefined;
}

/**
 * The device is optional because the host may publish the approval phase without a description of
 * it.
 */
interface PairingApprovalViewProps {
  device?: PairingDevicePresentation;
  isBusy: boolean;
  onDecide(decision: 'approve' | 'reject'): unknown;
  onCancel(): unknown;
}

/** Asks whether to add the device. No button takes the focus: a second Enter must not give the account away. */
function PairingApprovalView({ device, isBusy, onDecide, onCancel }: PairingApprovalViewProps) {
  return (
    <PairingPane>
      <div role="status">
        <h2 className="h4">Add this device?</h2>
        <p className="text-body-secondary mb-0">
          The code matched. Approving sends your account credentials to this device so it can sign
          in as you.
        </p>
      </div>
      <RemoteDeviceLabel {...device} />
      <ButtonRow>
        <button
          type="button"
          className="btn btn-primary px-4"
          disabled={isBusy}
          onClick={() => onDecide('approve')}
        >
          {isBusy ? 'Approving…' : 'Approve'}
        </button>
        <button
          type="button"
          className="btn btn-outline-danger"
          disabled={isBusy}
          onClick={() => onDecide('reject')}
        >
          Reject
        </button>
        <QuietButton disabled={isBusy} onClick={onCancel}>
          Cancel
        </QuietButton>
      </ButtonRow>
    </PairingPane>
  );
}

/**
 * Takes the fields one by one, so spreading an absent device simply leaves both undefined and
 * shows "Unnamed device". A name "Desk" with type "laptop" shows "Desk (laptop)".
 */
function RemoteDeviceLabel({ deviceName, deviceType }: PairingDevicePresentation) {
  return (
    <div className="fs-5 p-3 border rounded-3 text-break">
      <Icon name="bi-laptop" className="me-2" />
      {deviceName || 'Unnamed device'}
      {deviceType && ` (${deviceType})`}
    </div>
  );
}
