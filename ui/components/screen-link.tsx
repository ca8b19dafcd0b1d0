import type { ComponentProps, MouseEvent } from 'react';
import { leaveScreenFor } from '../navigation/navigate';

interface ScreenLinkProps extends Omit<ComponentProps<'a'>, 'href'> {
  route: string;
}

/** Leads to another screen in the same tab, unless the person would rather keep what they have typed. */
export function ScreenLink({ route, onClick, ...props }: ScreenLinkProps) {
  function leave(event: MouseEvent<HTMLAnchorElement>): void {
    event.preventDefault();
    onClick?.(event);
    void leaveScreenFor(route);
  }
  return <a {...props} href={`#${route}`} onClick={leave} />;
}
