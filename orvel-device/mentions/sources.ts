import type { DataContext } from '../../sdk/context/data-context';
import type { MentionPlace } from '../../sdk/contracts/system/mentions-shape';
import { Devices } from '../../sdk/data/devices/devices';
import { Groups } from '../../sdk/data/groups/groups';
import { Packages } from '../../sdk/data/packages/packages';
import { PeerTypes } from '../../sdk/data/peer-types';
import { Tools } from '../../sdk/data/tools/tools';
import { Users } from '../../sdk/data/users/users';
import { encodeMentionId } from '../../sdk/mentions/links';
import { mentionSourceRoute, type PackageMentionSource } from '../../sdk/mentions/sources';
import { mentionTriggersOf } from '../../sdk/mentions/triggers';
import type { Row } from '../../sdk/orm/types';
import { getFullTableName } from '../../sdk/util/full-table-name';
import { cutText } from '../../sdk/util/text';

/** A table whose rows can be mentioned: a package's, or a built-in one. */
export interface RecordSource {
  readonly kind: string;
  readonly label: string;
  readonly iconClassName?: string;
  readonly tableName: string;
  readonly titleField: string;
  readonly statusField?: string;
  readonly doneValues?: readonly string[];
  readonly previewField?: string;
  readonly packageId?: string;
  readonly packageName?: string;
  /** The characters after which titles are searched. Without any, a record is found by its id only. */
  readonly triggers: readonly string[];
  /** More names by which a kind filter finds the source, beside its kind and label. */
  readonly otherNames: readonly string[];
  /** Whether the stores hold copies of the same things, such as people. A copied record has one place. */
  readonly isGlobal: boolean;
  routeOf(id: string): string;
}

export const BUILT_IN_SOURCES: readonly RecordSource[] = [
  {
    ...builtIn(Users, 'user', 'Person', 'bi bi-person-fill', 'identity/people'),
    triggers: ['@', '<'],
    otherNames: ['people', 'member', 'contact'],
  },
  builtIn(Groups, 'group', 'Group', 'bi bi-people-fill', 'identity/groups'),
  builtIn(Devices, 'device', 'Device', 'bi bi-laptop', 'identity/devices'),
  { ...builtIn(Packages, 'package', 'Package', 'bi bi-box-fill', 'packages'), isGlobal: false },
  { ...builtIn(PeerTypes, 'type', 'Type', 'bi bi-code-square', 'peer-types'), isGlobal: false },
  { ...builtIn(Tools, 'tool', 'Tool', 'bi bi-tools', 'tools'), isGlobal: false },
];

/** The most characters of a title that are shown. The window draws it for every mention. */
const SHOWN_MAX_LENGTH = 1000;

/** A package that waits for another keeps its records, so mentions of them still resolve. */
export function packageSourcesOf({ packageLoader }: DataContext): RecordSource[] {
  return Object.values(packageLoader?.runtimeStates() ?? {})
    .flatMap(({ running, waiting }) => (running ?? waiting)?.mentionSources ?? [])
    .map(declarationToSource);
}

export function rowToPlace(
  source: RecordSource,
  id: string,
  row: Row,
  store: { groupId: string; groupName: string },
): MentionPlace {
  const { kind, label, iconClassName, packageId, packageName, statusField, doneValues } = source;
  const status = textOf(row, statusField);
  return {
    kind,
    id,
    title: shortened(textOf(row, source.titleField) ?? ''),
    kindLabel: label,
    route: source.routeOf(id),
    ...(iconClassName && { iconClassName }),
    ...(!source.isGlobal && store),
    ...(packageId && { packageId, packageName }),
    ...(status && { status: shortened(status), done: doneValues?.includes(status) ?? false }),
  };
}

function shortened(text: string): string {
  return text.length > SHOWN_MAX_LENGTH ? `${cutText(text, SHOWN_MAX_LENGTH)}…` : text;
}

export function textOf(row: Row, fieldName: string | undefined): string | undefined {
  const value = fieldName && row[fieldName];
  return value && typeof value === 'string' ? value : undefined;
}

function declarationToSource(declared: PackageMentionSource): RecordSource {
  const { packageId, tableName, route } = declared;
  return {
    ...declared,
    tableName: getFullTableName({ name: tableName, packageId }),
    triggers: mentionTriggersOf(declared),
    otherNames: [tableName],
    isGlobal: false,
    routeOf: (id) => mentionSourceRoute(packageId, route, id),
  };
}

function builtIn(
  table: { metaData: { name: string } },
  kind: string,
  label: string,
  iconClassName: string,
  path: string,
): RecordSource {
  return {
    kind,
    label,
    iconClassName,
    tableName: table.metaData.name,
    titleField: 'name',
    triggers: [],
    otherNames: [],
    isGlobal: true,
    routeOf: (id) => `${path}/${encodeMentionId(id)}`,
  };
}
