import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import { classNames } from '../base/class-names';
import { colorMode } from '../base/color-mode';
import { useObservable } from '../base/hooks/use-observable';
import { MENU_SURFACE_OFFSET, menuSurfaceClassName } from '../components/menu-surface';

/** The surface that opens below a button of the strip. It stands beside that button, in an `orvel-strip-anchor`. */
export function StripSurface({ className, style, ...props }: ComponentProps<'div'>) {
  const [mode] = useObservable(colorMode);
  return (
    <div
      {...props}
      className={classNames(menuSurfaceClassName(mode), 'orvel-strip-surface', className)}
      style={{ marginTop: MENU_SURFACE_OFFSET, ...style }}
    />
  );
}

/** A menu of the strip. A click beside it closes it, and does nothing else. */
export function StripMenu({
  style,
  onClose,
  children,
}: {
  style: CSSProperties;
  onClose(): void;
  children: ReactNode;
}) {
  return (
    <>
      <div className="orvel-menu-backdrop" onClick={onClose} aria-hidden />
      <StripSurface style={style}>{children}</StripSurface>
    </>
  );
}

export function MenuItem({
  isActive,
  onClick,
  children,
}: {
  isActive?: boolean;
  onClick(): void;
  children: ReactNode;
}) {
  return (
    <button
      type="button"
      className={classNames('dropdown-item', isActive && 'active')}
      aria-current={isActive}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
