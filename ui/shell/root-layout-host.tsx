import { useState } from 'react';
import { setDefaultClientUserContext } from '../../sdk/context/client-user-context';
import { hasShownWelcomeModal } from '../../sdk/data/settings/app-settings';
import { SetupUser } from '../first-run/setup-user';
import { WelcomeModal } from '../first-run/welcome-modal';
import { useObservable } from '../hooks/use-observable';
import { usePromise } from '../hooks/use-promise';
import { identityTools } from '../identity/identity-client';
import { colorMode, colorModeLoaded } from './color-mode';
import { SingleScreenLayout } from './single-screen-layout';
import { useRemoveStartUpLogo } from './start-up-logo';

/** The application's root. Whenever it renders nothing, the page's start-up logo shows. */
export function RootLayoutHost() {
  const session = usePromise(async () => (await identityTools()).getSession());
  if (!session) return null;
  return session.userId ? <SignedInRoot userId={session.userId} /> : <SetupUser />;
}

function SignedInRoot({ userId }: { userId: string }) {
  const hasStarted = usePromise(() => startUp(userId).then(() => true), false);
  return hasStarted ? <StartedShell /> : null;
}

async function startUp(userId: string): Promise<void> {
  setDefaultClientUserContext(userId);
  // With the colour mode, or a user of the light theme would first see the dark one.
  await Promise.all([hasShownWelcomeModal.loadingPromise, colorModeLoaded]);
}

function StartedShell() {
  const [mode] = useObservable(colorMode);
  const [isWelcoming, setIsWelcoming] = useState(() => !hasShownWelcomeModal());
  useRemoveStartUpLogo();
  return (
    <>
      <SingleScreenLayout />
      {isWelcoming && <WelcomeModal colorMode={mode} onClose={() => setIsWelcoming(false)} />}
    </>
  );
}
