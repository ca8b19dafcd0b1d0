import { useState } from 'react';
import { setDefaultClientUserContext } from '../../sdk/context/client-user-context';
import { hasShownWelcomeModal } from '../../sdk/data/settings/app-settings';
import { colorMode, colorModeLoaded } from '../base/color-mode';
import { useObservable } from '../base/hooks/use-observable';
import { usePromise } from '../base/hooks/use-promise';
import { useRemoveStartUpLogo } from '../base/start-up-logo';
import { identityTools } from '../clients/identity';
import { SetupUser } from '../screens/first-run/setup-user';
import { WelcomeModal } from '../screens/first-run/welcome-modal';
import { SingleScreenLayout } from './single-screen-layout';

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
