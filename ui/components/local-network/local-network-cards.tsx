/*
 * Shows what `localNetworkAccess` holds, as a card that can be dismissed and as a line of text,
 * and lets the user start a connection from either. Both read the same observable, so they change
 * together when the state does. The buttons take no result from `connectOnLocalNetwork`: the
 * outcome comes back through the state's `lastResult`, which the line shows and the card does not.
 * The two dismissals are stored apart, so hiding the offer leaves the notice about Android in
 * place.
 */
import { useObservable } from '../../base/hooks/use-observable';
import { ActionButton } from '../action-button';
import { Muted } from '../muted';
import {
  ANDROID_LOCAL_NETWORK_HELP,
  CHROME_LOCAL_NETWORK_HELP,
  connectOnLocalNetwork,
  type LocalNetworkAccessState,
  localNetworkAccess,
  localNetworkAndroidNoticeDismissed,
  localNetworkOfferDismissed,
  SITE_NAME,
  shouldOfferLocalNetwork,
} from './local-network';

const PROMPT_NOTICE = `Chrome will ask to let ${SITE_NAME} connect to devices on your local network.`;

/** The launcher's offer of a direct connection, or its notice that the system blocks one. */
export function LocalNetworkHomeCards() {
  const [state] = useObservable(localNetworkAccess);
  const [isOfferDismissed, setIsOfferDismissed] = useObservable(localNetworkOfferDismissed);
  const [isNoticeDismissed, setIsNoticeDismissed] = useObservable(
    localNetworkAndroidNoticeDismissed,
  );

  // The notice goes before the offer, so the two never show together. Once it is dismissed, the
  // offer's own conditions decide, and they do not look at `androidBlocked`.
  if (state?.androidBlocked && !isNoticeDismissed) {
    return (
      <div className="card card-body align-items-start mb-3">
        <p className="small">
          <Warning text={ANDROID_LOCAL_NETWORK_HELP} />
        </p>
        <ActionButton label="OK" look="btn-primary" onClick={() => setIsNoticeDismissed(true)} />
      </div>
    );
  }
  // Also covers a state that is not set yet. A desktop with the permission at 'prompt' gets the
  // card, but not on mobile data or while connecting.
  if (!shouldOfferLocalNetwork(state, isOfferDismissed)) return null;

  function connect(): void {
    // Dismissed by the press itself, whatever comes of it: after a failure the card stays away,
    // and `LocalNetworkRow` is where to try again.
    setIsOfferDismissed(true);
    void connectOnLocalNetwork();
  }

  return (
    <div className="card card-body mb-3">
      <div className="d-flex gap-2 fw-semibold">
        <i className="bi bi-wifi" aria-hidden />
        Connect directly to your devices on this Wi-Fi
      </div>
      <p className="small text-body-secondary mt-1">
        This works even when the Orvel server cannot be reached. {PROMPT_NOTICE}
      </p>
      <div className="d-flex gap-2">
        <ActionButton label="Connect" look="btn-primary" onClick={connect} />
        <ActionButton label="Not now" onClick={() => setIsOfferDismissed(true)} />
      </div>
    </div>
  );
}

/** The network viewer's line on the direct connection. */
export function LocalNetworkRow() {
  const [state] = useObservable(localNetworkAccess);
  if (!state) return null;
  return (
    <div className="d-flex flex-wrap align-items-center column-gap-2 row-gap-1 mb-3 small">
      <strong>Direct on Wi-Fi:</strong>
      <Access {...state} />
    </div>
  );
}

/**
 * The first case that matches wins, so a block by Android is told even when the browser's
 * permission is 'granted'.
 */
function Access(state: LocalNetworkAccessState) {
  const { permission, desktop, cellular, connecting } = state;
  if (state.androidBlocked) return <Warning text={ANDROID_LOCAL_NETWORK_HELP} />;
  if (permission === 'denied') return <Warning text={CHROME_LOCAL_NETWORK_HELP} />;
  if (permission === 'unsupported') return <Muted>Not available in this browser</Muted>;
  if (permission === 'granted') {
    return (
      <>
        <span>Allowed{cellular && ' (not used on mobile data)'}</span>
        <LastResult {...state} />
      </>
    );
  }
  // Only 'prompt' is left here, and asking makes sense only once there is a desktop to connect to.
  if (!desktop) return <Muted>No desktop of yours offers a direct connection yet</Muted>;
  return (
    <>
      <button
        type="button"
        className="btn btn-sm btn-primary"
        title={PROMPT_NOTICE}
        disabled={connecting || cellular}
        onClick={() => void connectOnLocalNetwork()}
      >
        {connecting ? 'Connecting…' : `Connect to ${desktop.name}`}
      </button>
      {cellular && <Muted>Join your Wi-Fi first</Muted>}
      <LastResult {...state} />
    </>
  );
}

function LastResult({ lastResult }: LocalNetworkAccessState) {
  if (!lastResult) return null;
  // A failure stays beside the button, which can be pressed again.
  if (!lastResult.ok) return <Warning text={lastResult.message} />;
  return (
    <span className="text-success-emphasis">
      <i className="bi bi-check-circle me-1" aria-hidden />
      {lastResult.message}
    </span>
  );
}

function Warning({ text }: { text: string }) {
  return (
    <span className="text-warning-emphasis">
      <i className="bi bi-exclamation-triangle me-1" aria-hidden />
      {text}
    </span>
  );
}
