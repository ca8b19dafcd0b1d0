/*
 * Supplies the tables and sync rules for simulated histories in which a signature is only the
 * signer's id plus a hash of the row. rulesOf signs that way and checks incoming rows by computing
 * the same string again. Votes also need the signer's role, which roleOf reads from memberships
 * that must carry the founder's signature.
 */
import type { SyncRules } from '../../orvel-device/sync/types';
import type { DataContext } from '../../sdk/context/data-context';
import { GroupMembers } from '../../sdk/data/groups/members';
import { writeNotAuthorized, writeRefusedForGood } from '../../sdk/data/write-check';
import type { ITableMetaData, Row, TableWriteCheck } from '../../sdk/orm/types';
import { AccessLevel } from '../../sdk/system/levels';
import { getFullTableName } from '../../sdk/util/full-table-name';
import { idFromKey } from '../../sdk/util/ids';
import { simpleObjectHash } from '../../sdk/util/simple-hash';
import { tableWriteCheckFor } from '../../sdk/write-checks/signed-tables';
import { notesMetaData } from '../support/notes-table';
import { votesDefinition } from '../support/signed-table';

export const FOUNDER = idFromKey('user 0');
/** Marks what must never leave its device. */
export const LOCAL_MARK = 'stays here';

export function notesOfVersion(versionNumber: number): ITableMetaData {
  const colour = { name: 'colour', type: 'string', optional: true } as const;
  return notesMetaData({ versionNumber }, versionNumber > 1 ? [colour] : []);
}

/** Unsigned and checked: like files, they may be deleted only where they are known. */
export const bundles = notesMetaData({ name: 'Bundles', tableId: idFromKey('bundles') });
export const drafts = notesMetaData({
  name: 'Drafts',
  tableId: idFromKey('drafts'),
  localOnly: true,
});
export const votes = votesDefinition();
export const VOTES = getFullTableName(votes);

/** A stand-in for a signature, since a thousand histories sign a great many rows. */
export function signedBy(signer: string, { signature: _, ...row }: Row): Row {
  // Any old signature is left out of the hash, so signing twice replaces it, and isSignedBy can
  // repeat the sum on a signed row.
  return { ...row, signature: `${signer}:${simpleObjectHash(row)}` };
}

export async function roleOf(dataContext: DataContext, userId: string): Promise<number> {
  // The founder's role needs no row. Memberships are looked up by the bare user id, and whoever
  // has none counts as a Reader.
  if (userId === FOUNDER) return AccessLevel.Self;
  return (await GroupMembers(dataContext).get(userId))?.role ?? AccessLevel.Reader;
}

/** The founder signs memberships, Writers their own votes. `pause` lets other work in, as real checks do. */
export function rulesOf(userId: string, pause: () => Promise<void>): Partial<SyncRules> {
  const checksByName: Record<string, TableWriteCheck> = {
    async GroupMembers(_stored, row) {
      await pause();
      // A missing row means a delete, so under this check memberships can be changed but not
      // deleted.
      if (!row || !isSignedBy(FOUNDER, row)) throw writeNotAuthorized('GroupMembers', 'forged');
    },
    async Votes(_stored, row, { dataContext }) {
      await pause();
      if (!row || !isSignedBy(String(row.voter), row)) throw writeNotAuthorized(VOTES, 'forged');
      // Read after the pause, from the receiving device's own data: the same vote can be refused
      // on a device that a membership has not reached yet.
      const isWriter = (await roleOf(dataContext, String(row.voter))) >= AccessLevel.Writer;
      if (!isWriter) throw writeNotAuthorized(VOTES, 'no Writer');
    },
    async Bundles(stored, row) {
      await pause();
      if (!stored && !row) throw writeRefusedForGood('Bundles', 'no such bundle');
    },
  };
  return {
    accessLevelOf: (dataContext, peer) => roleOf(dataContext, peer.userId),
    // Tables without a check of their own here, such as Drafts, get the one from
    // tableWriteCheckFor.
    writeCheckFor: (metaData) => checksByName[metaData.name] ?? tableWriteCheckFor(metaData),
    resign: (row) => signedBy(userId, row),
  };
}

function isSignedBy(signer: string, row: Row): boolean {
  return signedBy(signer, row).signature === row.signature;
}
