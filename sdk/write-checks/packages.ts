import { type Package, packageSchema } from '../data/packages/packages';
import { writeNotAuthorized } from '../data/write-check';
import type { Row, TableWriteCheck } from '../orm/types';
import { GroupMemberRole } from '../system/levels';
import { deepEqual } from '../util/deep-equal';
import { roleBehind } from './counted-signer';
import { checkSignedOrder } from './signed-order';

const TABLE = 'Packages';

/** Every other field is a setting, so one that is added later needs an Admin from the start. */
const FIELDS_OF_WRITERS = new Set(['name', 'description', 'signature', 'signedAt']);
const writersPart = packageSchema.pick({ name: true, description: true });

export const checkPackageWrite: TableWriteCheck<Package> = async (stored, incoming, options) => {
  if (!options.dataContext.groupId) return;
  await checkSignedOrder(TABLE, stored, incoming, options);
  if (!incoming) return;

  // A row that no device can write would stand all the same, and whoever joins would never get the app.
  if (!writersPart.safeParse(incoming).success) {
    throw writeNotAuthorized(TABLE, 'name and description are texts');
  }
  const signerRole = await roleBehind(TABLE, incoming, options);
  const changesSettings = stored
    ? hasOtherSettings(stored, incoming)
    : Boolean(incoming.activePackageVersionId);
  if (changesSettings && signerRole < GroupMemberRole.Admin) {
    const reason = "only an Admin can change a package's settings or select a version";
    throw writeNotAuthorized(TABLE, reason);
  }
  if (signerRole < GroupMemberRole.Writer) {
    throw writeNotAuthorized(TABLE, 'only a Writer can add a package');
  }
};

/** Whether the two differ in more than a Writer may change. */
export function hasOtherSettings(stored: Row, incoming: Row): boolean {
  return Object.keys({ ...stored, ...incoming }).some(
    (name) => !FIELDS_OF_WRITERS.has(name) && !deepEqual(stored[name], incoming[name]),
  );
}
