import type { ReactNode } from 'react';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { useRemoveStartUpLogo } from '../../base/start-up-logo';
import { FirstRunCard } from './first-run-card';

interface StartTroubleProps {
  text: string;
  heading?: string;
  lead?: string;
  /** Other ways out than to try again. */
  children?: ReactNode;
}

/** The whole window while an account cannot be opened, or nobody can tell whether there is one. */
export function StartTrouble({
  text,
  heading = 'Orvel cannot start yet',
  lead = 'It needs your help first.',
  children,
}: StartTroubleProps) {
  const [mode] = useObservable(colorMode);
  useRemoveStartUpLogo();
  return (
    <main className="d-flex p-3 overflow-y-auto" style={{ height: APP_SHELL_HEIGHT }}>
      <FirstRunCard heading={heading} lead={lead} error={text} colorMode={mode}>
        <div className="d-grid gap-2 mt-4">
          <button
            type="button"
            className="btn btn-primary"
            // biome-ignore lint/a11y/noAutofocus: there is nothing else to do here
            autoFocus
            onClick={() => window.location.reload()}
          >
            Try again
          </button>
          {children}
        </div>
      </FirstRunCard>
    </main>
  );
}
