/*
 * Takes the window from page load to a running shell in two asynchronous steps: it reads the
 * session, then starts up for the signed-in user. A step that is still pending renders nothing,
 * and one that fails becomes a `Trouble` value which is shown as a screen. A session without a
 * user leads to the set-up screen. Only after both steps does the shell mount, with its layout,
 * dialogs and overlays.
 */
import { useEffect, useState } from 'react';
import { hasShownWelcomeModal } from '../../sdk/data/settings/app-settings';
import { repeatAfterOutage } from '../../sdk/events/outages';
import { errorMessage } from '../../sdk/util/errors';
import { colorMode } from '../base/color-mode';
import { useObservable } from '../base/hooks/use-observable';
import { usePromise } from '../base/hooks/use-promise';
import { useRemoveStartUpLogo } from '../base/start-up-logo';
import { identityContract } from '../clients/identity';
import { ErrorBoundary } from '../components/error-boundary';
import { captureInviteFromLocation, listenForOpenUrlInvites } from '../navigation/invite-capture';
import { GroupTrouble, isGroupActive } from '../screens/first-run/group-trouble';
import { SetupUser } from '../screens/first-run/setup-user';
import { StartTrouble } from '../screens/first-run/start-trouble';
import { WelcomeModal } from '../screens/first-run/welcome-modal';
import { globalOverlays } from '../shell-state/global-overlays';
import { CreateGroupDialog } from './groups/create-group-dialog';
import { SwitchingCover } from './groups/switching-cover';
import { ChosenLayout } from './layouts/root-layouts';
import { CommandPaletteOverlay } from './palette/command-palette';
import { startUp } from './start-up';

interface Trouble {
  trouble: string;
}

/** The application's root. Whenever it renders nothing, the page's start-up logo shows. */
export function RootLayoutHost() {
  useEffect(captureInvites, []);
  // Outages are dealt with inside `orTrouble`, so only an error that `repeatAfterOutage` lets
  // through ends on the trouble screen.
  const session = usePromise(() => orTrouble(() => repeatAfterOutage(readSession)));
  if (!session) return null;
  if ('trouble' in session) return <StartTrouble text={session.trouble} />;
  return session.userId ? <SignedInRoot userId={session.userId} /> : <SetupUser />;
}

async function readSession() {
  return identityContract.tools.getSession();
}

async function orTrouble<Result>(step: () => Promise<Result>): Promise<Result | Trouble> {
  try {
    // The `await` is needed: a bare `return step()` would let a rejection pass by this `catch`.
    return await step();
  } catch (error) {
    console.error('Orvel could not start:', error);
    return { trouble: errorMessage(error) };
  }
}

/** Listens before hash navigation does, so that an invite's token never becomes a route. */
function captureInvites(): () => void {
  const capture = () => captureInviteFromLocation();
  // The address that the page was loaded with fires no `hashchange`, so it is looked at once by
  // hand.
  capture();
  window.addEventListener('hashchange', capture);
  const stopListening = listenForOpenUrlInvites();
  return () => {
    window.removeEventListener('hashchange', capture);
    stopListening();
  };
}

function SignedInRoot({ userId }: { userId: string }) {
  // `startUp`'s own result is replaced by an empty object, because the next line takes a missing
  // value to mean that the step is still running.
  const start = usePromise(() => orTrouble(() => startUp(userId).then(() => ({}))));
  if (!start) return null;
  if (!('trouble' in start)) return <StartedShell />;
  // A local variable with a capital letter, since JSX would take a lower-case name for an HTML
  // element. It is chosen only once the start has failed.
  const Trouble = isGroupActive() ? GroupTrouble : StartTrouble;
  return <Trouble text={start.trouble} />;
}

function StartedShell() {
  const [mode] = useObservable(colorMode);
  // Read once, as the shell mounts. From then on closing the modal changes this state, which also
  // lets the command palette in.
  const [isWelcoming, setIsWelcoming] = useState(() => !hasShownWelcomeModal());
  useRemoveStartUpLogo();
  return (
    <>
      <div>
        <ChosenLayout />
      </div>
      <CreateGroupDialog />
      {!isWelcoming && <CommandPaletteOverlay />}
      <GlobalOverlays />
      {isWelcoming && <WelcomeModal colorMode={mode} onClose={() => setIsWelcoming(false)} />}
      <SwitchingCover />
    </>
  );
}

function GlobalOverlays() {
  const [overlays] = useObservable(globalOverlays);
  // Each overlay gets a boundary of its own: one that throws is logged and vanishes, while the
  // layout and the other overlays stay.
  return overlays.map(({ id, Component }) => (
    <ErrorBoundary
      key={id}
      logText={`The overlay "${id}" failed:`}
      resetKey={Component}
      renderFailure={() => null}
    >
      <Component />
    </ErrorBoundary>
  ));
}
