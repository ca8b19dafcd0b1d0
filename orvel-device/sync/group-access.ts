import type { UserContext } from '../../sdk/context/user-context';
import type { KeySet } from '../../sdk/crypto/keys';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { getUserAccessLevel, getUserRole } from '../../sdk/data/authority/authority';
import { GroupMemberRole } from '../../sdk/system/levels';
import '../../sdk/write-checks/built-in-checks';
import { tableWriteCheckFor } from '../../sdk/write-checks/signed-tables';
import type { StoreOptions } from '../store/tracked-store';
import type { SyncRules } from './types';

/** Tells the engine who may read and write. The keys are asked for at each use, so a rotation holds at once. */
export function groupAccessRules(ownKeys: () => KeySet): SyncRules {
  return {
    // With the key: a user id alone is something that anyone can claim in a handshake.
    accessLevelOf: (dataContext, { userId, publicKey }) =>
      getUserAccessLevel(dataContext, userId, publicKey),
    isOwnKey: (publicKey) => publicKey === ownKeys().publicKey,
    writeCheckFor: tableWriteCheckFor,
    resign: (row) => addSignatureToObject(row, ownKeys().secretKey),
  };
}

/** Lets the stores refuse a Reader's own saves. Asks for the user context, which stands on them, only at a save. */
export function localGroupAccess(
  userId: string,
  userContext: () => UserContext,
): NonNullable<StoreOptions['localUser']> {
  return {
    userId,
    isWriter: async (groupId) =>
      (await getUserRole(groupId, userId, userContext())) >= GroupMemberRole.Writer,
  };
}
