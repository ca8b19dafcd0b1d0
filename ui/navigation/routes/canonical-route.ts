import { joinRoute, parseRoute } from './parse-route';

/** The first words of routes that belong to the identity app, though they don't begin with it. */
const SECTIONS_BY_FORMER_APP = new Map([
  ['contacts', 'people'],
  ['groups', 'groups'],
  ['devices', 'devices'],
  ['invites', 'activity'],
  ['account', 'account'],
]);

/** The one form of a route, so that equal routes compare equal, and links to a former app still lead somewhere. */
export function canonicalizeRoute(route?: string | null): string {
  const { pathname, query } = parseRoute(route);
  if (!pathname) return '';
  const path = identityPathOf(pathname.split('/').filter(Boolean)) ?? pathname;
  if (path !== 'identity/devices' || query.get('action') !== 'pair') return joinRoute(path, query);
  query.delete('action');
  return joinRoute('identity/devices/pair', query);
}

function identityPathOf([first = '', second, third]: string[]): string | undefined {
  const app = first.toLowerCase();
  if (app === 'identity') return sectionPath(second?.toLowerCase(), third);
  const section = SECTIONS_BY_FORMER_APP.get(app);
  // The former apps "contacts" and "groups" had no action words: whatever follows is an id.
  if (section === 'people' || section === 'groups') return below(section, second);
  return section && sectionPath(section, second);
}

function sectionPath(section: string | undefined, next: string | undefined): string {
  const action = (...words: string[]) => words.find((word) => word === next?.toLowerCase());
  switch (section) {
    case 'people':
      return below(section, action('invite', 'share') ?? next);
    case 'groups':
      return below(section, action('new') ?? next);
    case 'devices':
      return below(section, action('pair') ?? next);
    case 'activity':
      return below(section, action('accept'));
    case 'account':
      return below(section);
    default:
      return below('activity');
  }
}

function below(section: string, segment?: string): string {
  return segment ? `identity/${section}/${segment}` : `identity/${section}`;
}

/** Whether a route is of an app that no longer exists. Saved tabs and links may still name it. */
export function isRemovedAppRoute(route: string): boolean {
  return /^(threads|channel|assistants|workflows)(\/|$)/i.test(parseRoute(route).pathname);
}
