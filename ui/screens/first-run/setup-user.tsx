import { type ReactNode, useState } from 'react';
import { errorMessage } from '../../../sdk/util/errors';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { useRemoveStartUpLogo } from '../../base/start-up-logo';
import { BusyForm } from '../../components/busy-form';
import { SubmitButton, type SubmitButtonProps } from '../../components/submit-button';
import { TextField } from '../../components/text-field';
import { FirstRunCard } from './first-run-card';
import { createAccount, signInWithKey } from './sign-in';

const TEXTS_BY_VIEW = {
  choice: { heading: 'Welcome to Orvel', lead: "Let's get you set up" },
  newAccount: { heading: 'Create New Account', lead: "We'll generate secure credentials for you" },
  keySignIn: {
    heading: 'Sign In',
    lead: 'Paste your user ID and secret key. If you have another signed-in device, “Sign in from another device” is easier and safer.',
  },
};
type View = keyof typeof TEXTS_BY_VIEW;

/** The whole window while nobody is signed in. */
export function SetupUser() {
  const [mode] = useObservable(colorMode);
  const [view, setView] = useState<View>('choice');
  const [userId, setUserId] = useState('');
  const [secretKey, setSecretKey] = useState('');
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  useRemoveStartUpLogo();

  /** Stays busy after a success, until the reload takes the page away. */
  function attempt(signIn: () => Promise<void>): void {
    setError('');
    setIsBusy(true);
    signIn().catch((failure) => {
      setError(errorMessage(failure));
      setIsBusy(false);
    });
  }

  const step = { isBusy, onBack: () => setView('choice') };
  return (
    <main className="d-flex p-3 overflow-y-auto" style={{ height: APP_SHELL_HEIGHT }}>
      <FirstRunCard
        {...TEXTS_BY_VIEW[view]}
        error={view === 'choice' ? '' : error}
        colorMode={mode}
      >
        {view === 'choice' && <Choices onChoose={setView} />}
        {view === 'newAccount' && (
          <Step
            {...step}
            label="Create Account"
            busyLabel="Creating Account..."
            onSubmit={() => attempt(createAccount)}
          />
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
    </main>
  );
}

function Choices({ onChoose }: { onChoose(view: View): void }) {
  return (
    <>
      <button
        type="button"
        className="btn btn-primary btn-lg d-flex align-items-center gap-3 w-100 py-3 text-start"
        onClick={() => onChoose('newAccount')}
      >
        <i className="bi bi-person-plus fs-3" aria-hidden />
        <span>
          <span className="d-block fs-6 fw-semibold">New account</span>
          <small className="d-block" style={{ fontSize: '0.8125rem' }}>
            Create a new account on this device
          </small>
        </span>
      </button>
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

interface StepProps extends SubmitButtonProps {
  onSubmit(): void;
  onBack(): void;
  children?: ReactNode;
}

function Step({ onSubmit, onBack, children, ...submit }: StepProps) {
  return (
    <BusyForm isBusy={submit.isBusy} onSubmit={onSubmit}>
      {children}
      <div className="d-grid gap-2 mt-4">
        <SubmitButton {...submit} />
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
