import type { MouseEvent } from 'react';
import { mayLeaveScreen } from '../navigation/tabs/tab-actions';
import { Icon } from './icon';

/** Leads from a detail page to its list. */
export function BackLink({ route, label }: { route: string; label: string }) {
  const href = `#${route}`;

  async function leave(event: MouseEvent): Promise<void> {
    event.preventDefault();
    if (await mayLeaveScreen()) window.location.hash = href;
  }

  return (
    <a className="d-inline-block small text-decoration-none mb-3" href={href} onClick={leave}>
      <Icon name="bi-arrow-left" className="me-1" />
      {label}
    </a>
  );
}
