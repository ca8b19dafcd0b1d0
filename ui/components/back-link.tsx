import { Icon } from './icon';
import { ScreenLink } from './screen-link';

/** Leads from a detail page to its list. */
export function BackLink({ route, label }: { route: string; label: string }) {
  return (
    <ScreenLink className="d-inline-block small text-decoration-none py-1 mb-2" route={route}>
      <Icon name="bi-arrow-left" className="me-1" />
      {label}
    </ScreenLink>
  );
}
