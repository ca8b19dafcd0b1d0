import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { useRemoveStartUpLogo } from '../../base/start-up-logo';
import { FirstRunCard } from './first-run-card';

/** The whole window while an account cannot be opened, or nobody can tell whether there is one. */
export function StartTrouble({ text }: { text: string }) {
  const [mode] = useObservable(colorMode);
  useRemoveStartUpLogo();
  return (
    <main className="d-flex p-3 overflow-y-auto" style={{ height: APP_SHELL_HEIGHT }}>
      <FirstRunCard
        heading="Orvel cannot start yet"
        lead="It needs your help first."
        error={text}
        colorMode={mode}
      >
        <div className="d-grid mt-4">
          <button
            type="button"
            className="btn btn-primary"
            // biome-ignore lint/a11y/noAutofocus: there is nothing else to do here
            autoFocus
            onClick={() => window.location.reload()}
          >
            Try again
          </button>
        </div>
      </FirstRunCard>
    </main>
  );
}
