import { Icon } from './icon';

/** Leads from a detail page to its list. */
export function BackLink({ route, label }: { route: string; label: string }) {
  return (
    <a className="d-inline-block small text-decoration-none mb-3" href={`#${route}`}>
      <Icon name="bi-arrow-left" className="me-1" />
      {label}
    </a>
  );
}
