import { type ReactNode, useEffect, useRef } from 'react';
import { classNames } from '../base/class-names';
import { useObservable } from '../base/hooks/use-observable';
import { isDesktop } from '../base/window-size';

export interface NavSection<Id extends string = string> {
  id: Id;
  label: string;
  iconClassName?: string;
  badge?: ReactNode;
}

export interface ResponsiveSectionNavProps<Id extends string> {
  /** The navigation's accessible name. */
  label: string;
  sections: readonly NavSection<Id>[];
  activeSectionId: Id | undefined;
  onSelect(id: Id): void;
  /** Stays above the content while that scrolls. */
  toolbar?: ReactNode;
  /** The active section's content. */
  children?: ReactNode;
}

/**
 * A screen of several sections, listed at the side of a wide window and across the top of a narrow
 * one. It fills its parent's height.
 *
 * @example
 * <ResponsiveSectionNav label="Mail" sections={folders} activeSectionId={folderId} onSelect={setFolderId}>
 *   <Folder id={folderId} />
 * </ResponsiveSectionNav>
 */
export function ResponsiveSectionNav<Id extends string>(props: ResponsiveSectionNavProps<Id>) {
  const { label, sections, activeSectionId, onSelect, toolbar, children } = props;
  const [isWide] = useObservable(isDesktop);
  const nav = useRef<HTMLElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another section has become the active one
  useEffect(() => {
    const active = nav.current?.querySelector<HTMLElement>('[aria-current]');
    if (isWide || !active) return;
    nav.current?.scrollTo({
      left: active.offsetLeft - (nav.current.clientWidth - active.offsetWidth) / 2,
    });
  }, [activeSectionId, isWide]);

  return (
    <div className={classNames('d-flex h-100 overflow-hidden', !isWide && 'flex-column')}>
      <nav
        ref={nav}
        aria-label={label}
        className={classNames(
          'orvel-section-nav nav flex-nowrap flex-shrink-0',
          isWide ? 'nav-pills flex-column border-end' : 'nav-underline border-bottom',
        )}
      >
        {sections.map(({ id, label, iconClassName, badge }) => {
          const isActive = id === activeSectionId;
          return (
            <button
              key={id}
              type="button"
              className={classNames('nav-link d-flex align-items-center', isActive && 'active')}
              aria-current={isActive ? 'page' : undefined}
              onClick={() => onSelect(id)}
            >
              {iconClassName && <i className={iconClassName} aria-hidden />}
              <span className="text-truncate">{label}</span>
              {(badge || badge === 0) && (
                <span
                  className={`badge rounded-pill ms-auto ${isActive ? 'text-bg-light' : 'text-bg-primary'}`}
                >
                  {badge}
                </span>
              )}
            </button>
          );
        })}
      </nav>
      <div className="d-flex flex-column flex-grow-1" style={{ minWidth: 0, minHeight: 0 }}>
        {toolbar && <div className="flex-shrink-0">{toolbar}</div>}
        <div className="flex-grow-1 overflow-auto" data-section-scroll-container>
          {children}
        </div>
      </div>
    </div>
  );
}
