/*
 * Leads somebody who isn't signed in through the first run: a choice, then a new account, a
 * sign-in with a key, or pairing with another device. One state variable holds the current view,
 * and the parts below are stateless and report back through callbacks. Creating an account and
 * signing in with a key both go through attempt, which owns the busy flag and the error. Pairing
 * is drawn in a bare panel and uses neither of them.
 */
import { type ReactNode, useState } from 'react';
import { errorMessage } from '../../../sdk/util/errors';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { useRemoveStartUpLogo } from '../../base/start-up-logo';
import { BusyForm } from '../../components/busy-form';
import { Icon } from '../../components/icon';
import { SubmitButton, type SubmitButtonProps } from '../../components/submit-button';
import { TextField } from '../../components/text-field';
import { DestinationDevicePairing } from '../pairing/destination-pairing';
import { FirstRunCard, FirstRunPanel } from './first-run-card';
import { createAccount, signInWithKey } from './sign-in';

/**
 * The keys double as the names of views, so an entry added here also becomes a value of View.
 */
const TEXTS_BY_VIEW = {
  choice: { heading: 'Welcome to Orvel', lead: "Let's get you set up" },
  newAccount: { heading: 'Create New Account', lead: "We'll generate secure credentials for you" },
  keySignIn: {
    heading: 'Sign In',
    lead: 'Paste your user ID and secret key. If you have another signed-in device, “Sign in from another device” is easier and safer.',
  },
};
/**
 * Pairing is added by hand, since it is drawn without the card and so has no heading or lead here.
 */
type View = keyof typeof TEXTS_BY_VIEW | 'pairing';

/** The whole window while nobody is signed in. */
export function SetupUser() {
  const [mode] = useObservable(colorMode);
  const [view, setView] = useState<View>('choice');
  // The ID and the key live up here and not in the form, and goBack doesn't clear them. A user who
  // goes back and opens the key sign-in again finds them still filled in.
  const [userId, setUserId] = useState('');
  const [secretKey, setSecretKey] = useState('');
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  // This and the hooks above have to run on every render, so they stay ahead of the early return
  // for pairing.
  useRemoveStartUpLogo();

  /** Runs a sign-in. The screen stays busy after a success, until the reload takes the page away. */
  function attempt(signIn: () => Promise<void>): void {
    // The error of the last attempt goes first, so that it doesn't stand over a form that is busy
    // with a new one.
    setError('');
    setIsBusy(true);
    // Only a failure clears the busy flag. It brings the form back with the message shown and the
    // typed values intact, ready for another try.
    signIn().catch((failure) => {
      setError(errorMessage(failure));
      setIsBusy(false);
    });
  }

  // The error is cleared as well, because the card shows it on whichever view comes next.
  function goBack(): void {
    setError('');
    setView('choice');
  }

  // Both forms spread these props, so they share one busy flag and one way back.
  const step = { isBusy, onBack: goBack };
  // Returning here also narrows the type of view: the lookup in TEXTS_BY_VIEW below can no longer
  // be given 'pairing', which has no entry there.
  if (view === 'pairing') {
    return (
      <Page>
        <FirstRunPanel colorMode={mode}>
          <DestinationDevicePairing onBack={step.onBack} />
        </FirstRunPanel>
      </Page>
    );
  }
  return (
    <Page>
      <FirstRunCard {...TEXTS_BY_VIEW[view]} error={error} colorMode={mode}>
        {view === 'choice' && <Choices onChoose={setView} />}
        {view === 'newAccount' && (
          <>
            <p className="small text-center mb-0">
              If this device is lost or breaks, you need a copy of your key and id to get back in.
              So choose <b>Copy Secret Key</b> and <b>Copy User ID</b> in the menu once you are in,
              and keep both somewhere else.
            </p>
            <Step
              {...step}
              label="Create Account"
              busyLabel="Creating Account..."
              onSubmit={() => attempt(createAccount)}
            />
          </>
        )}
        {view === 'keySignIn' && (
          <Step
            {...step}
            label="Sign In"
            busyLabel="Signing In..."
            onSubmit={() => attempt(() => signInWithKey({ userId, secretKey }))}
          >
            <TextField
              label="User ID"
              placeholder="Enter your user ID"
              note="Check each letter: a wrong ID opens a new, empty account."
              value={userId}
              onText={setUserId}
              disabled={isBusy}
              autoFocus
            />
            <TextField
              label="Secret Key"
              type="password"
              placeholder="Enter your secret key"
              value={secretKey}
              onText={setSecretKey}
              disabled={isBusy}
            />
          </Step>
        )}
      </FirstRunCard>
    </Page>
  );
}

/**
 * The panel centers itself in this flex box through its auto margins, and content taller than the
 * window scrolls inside it.
 */
function Page({ children }: { children: ReactNode }) {
  return (
    <main className="d-flex p-3 overflow-y-auto" style={{ height: APP_SHELL_HEIGHT }}>
      {children}
    </main>
  );
}

/**
 * Each button just names the next view. The key sign-in is folded away under Advanced, so the
 * other two ways are what a newcomer sees first.
 */
function Choices({ onChoose }: { onChoose(view: View): void }) {
  return (
    <>
      <div className="d-grid gap-2">
        <Choice
          look="btn-primary"
          icon="bi-person-plus"
          title="New account"
          note="Create a new account on this device"
          onClick={() => onChoose('newAccount')}
        />
        <Choice
          look="orvel-apps-ghost"
          icon="bi-qr-code"
          title="Sign in from another device"
          note="Show a code to a device that is already signed in"
          onClick={() => onChoose('pairing')}
        />
      </div>
      <details className="mt-4 text-center">
        <summary className="small text-body-secondary">Advanced</summary>
        <button
          type="button"
          className="btn btn-sm orvel-apps-ghost mt-3"
          onClick={() => onChoose('keySignIn')}
        >
          <i className="bi bi-key me-2" aria-hidden />
          Enter a user ID and secret key
        </button>
      </details>
    </>
  );
}

interface ChoiceProps {
  look: string;
  icon: string;
  title: string;
  note: string;
  onClick(): void;
}

/**
 * The look is a class set beside the shared button classes, so the choices differ in emphasis but
 * not in layout.
 */
function Choice({ look, icon, title, note, onClick }: ChoiceProps) {
  return (
    <button
      type="button"
      className={`btn ${look} btn-lg d-flex align-items-center gap-3 py-3 text-start`}
      onClick={onClick}
    >
      <Icon name={icon} className="fs-3" />
      <span>
        <span className="d-block fs-6 fw-semibold">{title}</span>
        <small className="d-block" style={{ fontSize: '0.8125rem' }}>
          {note}
        </small>
      </span>
    </button>
  );
}

/**
 * A step takes the submit button's own props along with its handlers, so a caller sets label, busy
 * label and busy state directly on it.
 */
interface StepProps extends SubmitButtonProps {
  onSubmit(): void;
  onBack(): void;
  children?: ReactNode;
}

/**
 * The rest props go to the submit button unchanged. Without fields that button takes the focus, so
 * a new account can be confirmed with Enter; with fields it doesn't, and the user ID field asks
 * for the focus instead. Back has the type "button" so that it doesn't submit the form, and it is
 * disabled while busy so that a running sign-in can't be left.
 */
function Step({ onSubmit, onBack, children, ...submit }: StepProps) {
  return (
    <BusyForm isBusy={submit.isBusy} onSubmit={onSubmit}>
      {children}
      <div className="d-grid gap-2 mt-4">
        <SubmitButton {...submit} autoFocus={!children} />
        <button
          type="button"
          className="btn orvel-apps-ghost"
          disabled={submit.isBusy}
          onClick={onBack}
        >
          Back
        </button>
      </div>
    </BusyForm>
  );
}
