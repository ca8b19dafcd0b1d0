import type { ReactNode } from 'react';
import { classNames } from '../../base/class-names';
import { useObservable } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { StatusAlert } from '../../components/status-alert';

const PATHS_BY_SCREEN = { Tables: 'data-explorer', Query: 'data-explorer/query' };

export interface ExplorerFrameProps {
  screen: keyof typeof PATHS_BY_SCREEN;
  /** What the notice in a narrow window calls the screen. */
  name: string;
  children: ReactNode;
}

/** The tabs between the explorer's two screens. In a narrow window there is only a notice. */
export function ExplorerFrame({ screen, name, children }: ExplorerFrameProps) {
  const [isWide] = useObservable(isDesktop);
  if (!isWide) {
    return (
      <StatusAlert tone="info">
        {name} is only available in the desktop application. Make its window wider.
      </StatusAlert>
    );
  }
  return (
    <>
      <nav className="nav nav-tabs mb-3" aria-label="Data Explorer">
        {Object.entries(PATHS_BY_SCREEN).map(([label, path]) => (
          <a
            key={label}
            className={classNames('nav-link', label === screen && 'active')}
            aria-current={label === screen ? 'page' : undefined}
            href={`#/${path}`}
          >
            {label}
          </a>
        ))}
      </nav>
      {children}
    </>
  );
}
