import { z } from 'zod';
import type { DataContext } from '../../context/data-context';
import { isRemoteClient } from '../../events/rpc';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { AS_FIRST_NOTE, ASKED } from '../../orm/unasked';
import { TrustLevel } from '../../system/levels';
import { defineSystemTable } from '../system-table';

export const userTrustLevelSchema = z.object({
  userId: zodPeerId,
  trustLevel: z.nativeEnum(TrustLevel),
  assignedAt: z.date().optional(),
  notes: z.string().optional(),
});

export const UserTrustLevels = defineSystemTable({
  name: 'UserTrustLevels',
  description: 'Trust levels assigned to users by the current context (user or group)',
  schema: userTrustLevelSchema,
  primaryKeyName: 'userId',
  indexes: [{ fields: ['trustLevel'] }],
});

export async function getUserTrustLevel(
  dataContext: DataContext,
  userId: string,
): Promise<TrustLevel> {
  if (isOwnerOfStore(dataContext, userId)) return TrustLevel.Self;
  return (await UserTrustLevels(dataContext).get(userId))?.trustLevel ?? TrustLevel.Unknown;
}

/** Answers like `getUserTrustLevel` for any number of users, after one read of the store. */
export async function readTrustLevels(
  dataContext: DataContext,
): Promise<(userId: string) => TrustLevel> {
  const rows = await UserTrustLevels(dataContext).list();
  const levelsByUserId = new Map(rows.map((row) => [row.userId, row.trustLevel]));
  return (userId) =>
    isOwnerOfStore(dataContext, userId)
      ? TrustLevel.Self
      : (levelsByUserId.get(userId) ?? TrustLevel.Unknown);
}

/** Reads the trust levels of one store among others. A damaged one says so elsewhere, and knows nobody here. */
export function readTrustLevelsIfPossible(
  dataContext: DataContext,
): ReturnType<typeof readTrustLevels> {
  return readTrustLevels(dataContext).catch(() => () => TrustLevel.Unknown);
}

/** Rates somebody anew, in place of the whole earlier row. */
export async function setUserTrustLevel(
  userId: string,
  trustLevel: TrustLevel,
  dataContext: DataContext,
  notes?: string,
): Promise<void> {
  await UserTrustLevels(dataContext).save(
    { userId, trustLevel, assignedAt: new Date(), notes },
    { ...ASKED, restoreIfDeleted: true },
  );
}

/** Rates somebody whom this device finds unrated. What another device knows of them stands. */
export async function noteUserTrustLevel(
  userId: string,
  trustLevel: TrustLevel,
  dataContext: DataContext,
): Promise<void> {
  // The window gives no dates.
  const { writtenAt, ...undated } = AS_FIRST_NOTE;
  const options = isRemoteClient() ? undated : { ...undated, writtenAt };
  await UserTrustLevels(dataContext).save({ userId, trustLevel, assignedAt: new Date() }, options);
}

function isOwnerOfStore(dataContext: DataContext, userId: string): boolean {
  return !dataContext.groupId && userId === dataContext.userContext.userId;
}
