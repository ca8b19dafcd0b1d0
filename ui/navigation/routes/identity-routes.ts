/*
 * Reads routes into places within the identity screen, and holds or builds the paths that lead to
 * them. parseIdentityLocation does the reading on the canonical form, so links to former apps are
 * understood too, and the smaller helpers rest on its answer.
 */
import { canonicalizeRoute } from './canonical-route';
import { joinRoute, parseRoute } from './parse-route';

export const IDENTITY_APP_PATH = 'identity';
/**
 * From here on the paths are canonical and can equal a parsed pathname; bare "identity" can't, as
 * it becomes "identity/activity".
 */
export const IDENTITY_ACTIVITY_PATH = 'identity/activity';
export const IDENTITY_ACCEPT_PATH = 'identity/activity/accept';
export const IDENTITY_PEOPLE_PATH = 'identity/people';
export const IDENTITY_PEOPLE_INVITE_PATH = 'identity/people/invite';
export const IDENTITY_PEOPLE_SHARE_PATH = 'identity/people/share';
export const IDENTITY_GROUPS_PATH = 'identity/groups';
export const IDENTITY_GROUP_NEW_PATH = 'identity/groups/new';
export const IDENTITY_DEVICES_PATH = 'identity/devices';
export const IDENTITY_PAIR_PATH = 'identity/devices/pair';
export const IDENTITY_ACCOUNT_PATH = 'identity/account';

/**
 * Source of both the lookup and the type. A section added only here would still be read as
 * activity, because canonicalizeRoute rewrites sections it doesn't know.
 */
const SECTIONS = ['activity', 'people', 'groups', 'devices', 'account'] as const;
const PEOPLE_ACTIONS = ['invite', 'share'] as const;
const FILTER_TYPES = ['contact', 'group', 'device'] as const;
/**
 * Reserved in each section: "identity/people/new" gives neither a personId nor a peopleAction.
 */
const RESERVED_WORDS = ['pair', 'accept', 'invite', 'share', 'new'];

export type IdentitySection = (typeof SECTIONS)[number];
export type ActivityFilterType = (typeof FILTER_TYPES)[number];

/** The part of the identity screen that a route leads to. */
export interface IdentityLocation {
  section: IdentitySection;
  pathname: string;
  personId?: string;
  peopleAction?: (typeof PEOPLE_ACTIONS)[number];
  groupId?: string;
  creatingGroup: boolean;
  deviceId?: string;
  pairing: boolean;
  accepting: boolean;
  activityFilter: { type?: ActivityFilterType; groupId?: string };
}

/** Reads a route of the identity screen; nothing for one of another app. */
export function parseIdentityLocation(route?: string): IdentityLocation | undefined {
  // For example, "#contacts/Ab1" becomes "identity/people/Ab1", which gives section "people" and
  // personId "Ab1".
  const { pathname, query } = parseRoute(canonicalizeRoute(route));
  const [app, sectionName, next] = pathname.split('/').filter(Boolean);
  if (app !== IDENTITY_APP_PATH) return undefined;

  const section = SECTIONS.find((known) => known === sectionName) ?? 'activity';
  // Yields the third segment only in the wanted section, so fields of the other sections stay
  // undefined or false.
  const nextIn = (wanted: IdentitySection) => (section === wanted ? next : undefined);
  const idIn = (wanted: IdentitySection) =>
    RESERVED_WORDS.includes(next ?? '') ? undefined : nextIn(wanted);
  return {
    section,
    pathname,
    personId: idIn('people'),
    peopleAction: PEOPLE_ACTIONS.find((action) => action === nextIn('people')),
    groupId: idIn('groups'),
    creatingGroup: nextIn('groups') === 'new',
    deviceId: idIn('devices'),
    pairing: nextIn('devices') === 'pair',
    accepting: nextIn('activity') === 'accept',
    activityFilter: {
      type: FILTER_TYPES.find((type) => type === query.get('type')),
      groupId: query.get('groupId') || undefined,
    },
  };
}

export function isIdentityPath(route?: string): boolean {
  return parseIdentityLocation(route) !== undefined;
}

export function identitySectionFromPath(route?: string): IdentitySection | undefined {
  return parseIdentityLocation(route)?.section;
}

export function identityActivityFilterPath(type: ActivityFilterType, groupId?: string): string {
  // A groupId of undefined would be written as the text "undefined", so the key is left out
  // instead.
  const query = new URLSearchParams(groupId ? { type, groupId } : { type });
  return joinRoute(IDENTITY_ACTIVITY_PATH, query);
}
