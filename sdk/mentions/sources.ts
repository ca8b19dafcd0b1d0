/*
 * Checks the settings with which a package declares a mention source, and builds the path that
 * opens one of its rows. `validateMentionSource` hands each setting to a small reader, which
 * answers the value to keep or throws, so the first broken rule ends the check. Settings that name
 * a field are looked up among the given fields of the table. The result is a new object made of
 * known settings, and nothing is kept between calls.
 */
import { isObject } from '../util/serial-json';
import { isMentionKind, isReservedMentionKind } from './kinds';
import { encodeMentionId } from './links';
import { isMentionSourceTrigger, type MentionSourceTrigger } from './triggers';

/** How the rows of a package's table are found, shown and opened as mentions. */
export interface MentionSource {
  kind: string;
  trigger?: MentionSourceTrigger;
  label: string;
  iconClassName?: string;
  titleField: string;
  statusField?: string;
  doneValues?: string[];
  previewField?: string;
  /** A path inside the package, with "{id}" in it. */
  route: string;
}

/** A source as a package's runtime state lists it. */
export interface PackageMentionSource extends MentionSource {
  packageId: string;
  packageName: string;
  /** The name that the package declares. */
  tableName: string;
}

export interface MentionSourceField {
  name: string;
  type: string;
  isArray?: boolean;
}

export interface MentionSourceOptions {
  /** Set for a manifest written by a newer build, which may know more settings and triggers. */
  ignoreUnknownSettings?: boolean;
}

export const MENTION_SOURCE_LABEL_MAX = 40;

const DONE_VALUES_MAX = 20;
const DONE_VALUE_LENGTH_MAX = 80;
const ICON_CLASS_NAME = /^[a-z0-9 -]{1,80}$/;
/**
 * The first character can't be a slash, a dot or a brace, and no colon is let in, so a route
 * starts neither at the root nor with a scheme. Its length is 1-200.
 */
const ROUTE = /^[\w-][\w/.?=&{}%-]{0,199}$/;
/**
 * `satisfies` refuses a name that isn't in the interface, but doesn't notice one that is missing
 * here. A setting added there must be added here too, or it is refused as unknown.
 */
const SETTING_NAMES: readonly string[] = [
  'kind',
  'trigger',
  'label',
  'iconClassName',
  'titleField',
  'statusField',
  'doneValues',
  'previewField',
  'route',
] satisfies (keyof MentionSource)[];

/** Answers the settings in their normal form. Every failure's message begins with `label`. */
export function validateMentionSource(
  settings: unknown,
  fields: readonly MentionSourceField[],
  label: string,
  { ignoreUnknownSettings = false }: MentionSourceOptions = {},
): MentionSource {
  if (!isObject(settings)) {
    throw new Error(`${label} must be an object`);
  }
  const given: Record<string, unknown> = { ...settings };
  const unknownName = Object.keys(given).find((name) => !SETTING_NAMES.includes(name));
  if (unknownName !== undefined && !ignoreUnknownSettings) {
    throw new Error(`${label}.${unknownName} is not a mention source setting`);
  }
  // Doesn't check for a missing value: the reader gets undefined and has to refuse it.
  const required = <Value>(name: keyof MentionSource, read: SettingReader<Value>) =>
    read(given[name], `${label}.${name}`);
  // Only undefined counts as left out. A null goes to the reader like a wrong value.
  const optional = <Value>(name: keyof MentionSource, read: SettingReader<Value>) =>
    given[name] === undefined ? undefined : required(name, read);

  const kind = required('kind', readKind);
  const trigger = optional('trigger', triggerReader(ignoreUnknownSettings));
  const shownLabel = required('label', readLabel);
  const iconClassName = optional('iconClassName', readIconClassName);
  const titleField = required('titleField', textFieldReader(fields));
  const statusField = optional('statusField', textFieldReader(fields));
  const previewField = optional('previewField', textFieldReader(fields));
  // Even an empty list is refused without a status field.
  if (given.doneValues !== undefined && statusField === undefined) {
    throw new Error(`${label}.doneValues needs statusField`);
  }
  const doneValues = optional('doneValues', readDoneValues);
  // Settings left out get no key at all, rather than one set to undefined. An empty `doneValues`
  // is truthy and stays.
  return {
    kind,
    ...(trigger && { trigger }),
    label: shownLabel,
    ...(iconClassName && { iconClassName }),
    titleField,
    ...(statusField && { statusField }),
    ...(doneValues && { doneValues }),
    ...(previewField && { previewField }),
    route: required('route', readRoute),
  };
}

/** The path that opens a mentioned row in its package. */
export function mentionSourceRoute(packageId: string, route: string, id: string): string {
  // For package `p`, the route `app?itemId={id}` and id `7` give `package-nav/p/app?itemId=7`. The
  // id is encoded, so that a `&` in it doesn't start another query parameter.
  return `package-nav/${packageId}/${route.replaceAll('{id}', encodeMentionId(id))}`;
}

/** Answers the value as it is kept, or throws a message that begins with `setting`. */
type SettingReader<Value> = (value: unknown, setting: string) => Value;

function readKind(kind: unknown, setting: string): string {
  if (!isMentionKind(kind)) {
    throw new Error(
      `${setting} must be 2-24 lowercase letters, digits or dashes, starting with a letter`,
    );
  }
  if (isReservedMentionKind(kind)) throw new Error(`${setting} "${kind}" is kept by the system`);
  return kind;
}

/**
 * With `dropsUnknown` an unfamiliar trigger is left out instead of failing the source, which is
 * then still found after `<`.
 */
function triggerReader(dropsUnknown: boolean): SettingReader<MentionSourceTrigger | undefined> {
  return (trigger, setting) => {
    if (isMentionSourceTrigger(trigger)) return trigger;
    if (dropsUnknown) return undefined;
    throw new Error(`${setting} must be "#"; leave it out to be found after "<" only`);
  };
}

function readLabel(label: unknown, setting: string): string {
  // The length counts blanks at the ends, and the label is kept with them; one made of blanks
  // alone is refused.
  if (isText(label, MENTION_SOURCE_LABEL_MAX) && label.trim()) return label;
  throw new Error(`${setting} must be 1-${MENTION_SOURCE_LABEL_MAX} characters`);
}

function readIconClassName(className: unknown, setting: string): string {
  if (typeof className === 'string' && ICON_CLASS_NAME.test(className)) return className;
  throw new Error(`${setting} must be CSS class names, such as "bi bi-list-task"`);
}

function textFieldReader(fields: readonly MentionSourceField[]): SettingReader<string> {
  return (name, setting) => {
    const field = fields.find((candidate) => candidate.name === name);
    if (!field) throw new Error(`${setting} must name one of the table's fields`);
    if (field.type === 'string' && !field.isArray) return field.name;
    throw new Error(`${setting} "${field.name}" must be a string field`);
  };
}

function readDoneValues(values: unknown, setting: string): string[] {
  const isShortList = Array.isArray(values) && values.length <= DONE_VALUES_MAX;
  if (isShortList && values.every((value) => isText(value, DONE_VALUE_LENGTH_MAX))) {
    // A copy, so that later changes to the caller's list don't reach the source.
    return [...values];
  }
  throw new Error(`${setting} must be at most ${DONE_VALUES_MAX} strings`);
}

function readRoute(route: unknown, setting: string): string {
  if (typeof route === 'string' && ROUTE.test(route) && route.includes('{id}')) {
    // Splitting at `?` as well catches `a/..?{id}`, whose parts are `a`, `..` and `{id}`. A name
    // with dots inside, such as `a..b`, passes.
    const leavesPackage = route
      .split(/[/?]/)
      .some((segment) => segment === '.' || segment === '..');
    if (!leavesPackage) return route;
  }
  throw new Error(
    `${setting} must be a path in the package, such as "app?itemId={id}", with {id} in it`,
  );
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength;
}
