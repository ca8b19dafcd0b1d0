import type { ComponentProps } from 'react';

interface ScreenLinkProps extends Omit<ComponentProps<'a'>, 'href'> {
  route: string;
}

/** Leads to another screen in the same tab. */
export function ScreenLink({ route, ...props }: ScreenLinkProps) {
  return <a {...props} href={`#${route}`} />;
}
