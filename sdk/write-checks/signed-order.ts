/*
 * Keeps signed rows from going back in time, for the table checks that call it. A delete in an
 * approval table is passed on to raise a floor, which later writes to that record must exceed. It
 * verifies no signature itself; callers do that separately.
 */
import {
  deletedSignedAt,
  packageApprovalTables,
  raiseDeletedSignedAt,
} from '../data/signing/signing-stamp';
import { writeNotAuthorized } from '../data/write-check';
import type { TableWriteCheckOptions } from '../orm/types';

export interface SignedFields {
  signature?: unknown;
  signedAt?: unknown;
  signedContextId?: unknown;
}

/** Refuses a signed row older than the stored one: its signature holds, and anyone could send it again. */
export async function checkSignedOrder(
  tableName: string,
  stored: SignedFields | undefined,
  incoming: SignedFields | undefined,
  options: Pick<TableWriteCheckOptions, 'dataContext' | 'recordId' | 'isInOrder'>,
): Promise<void> {
  const refusal = (reason: string) => writeNotAuthorized(tableName, reason);
  const isApproval = packageApprovalTables.has(tableName);
  if (!incoming) {
    if (isApproval) await raiseDeletedSignedAt(tableName, options, stored);
    return;
  }
  if (isApproval && incoming.signedContextId !== options.dataContext.groupId) {
    throw refusal('signature is for another context or has no context');
  }
  if (incoming.signedAt !== undefined && !Number.isSafeInteger(incoming.signedAt)) {
    throw refusal('invalid signed timestamp');
  }
  // This skips only the comparison with earlier rows. Context and timestamp format have been
  // checked by now in either case.
  if (options.isInOrder) return;

  const floor = isApproval ? await deletedSignedAt(tableName, options) : 0;
  const signedAt = signedAtOf(incoming);
  // With no floor and a stored row signed at 20, 19 is refused and 20 goes on to the signature
  // comparison. With a floor of 20, 20 is refused too and 21 passes.
  if (signedAt < Math.max(floor, signedAtOf(stored)) || (floor > 0 && signedAt === floor)) {
    throw refusal('signed before the row on record');
  }
  const isSameTime = incoming.signedAt !== undefined && incoming.signedAt === stored?.signedAt;
  if (isSameTime && incoming.signature !== stored?.signature) {
    throw refusal('conflicting signatures at the same signed timestamp');
  }
}

function signedAtOf(row: SignedFields | undefined): number {
  return typeof row?.signedAt === 'number' ? row.signedAt : 0;
}
