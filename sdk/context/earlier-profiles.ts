import { userVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import type { User } from '../data/users/users';
import { UNASKED } from '../orm/unasked';
import type { UserContext } from './user-context';

const MAX_REMEMBERED = 50;

/** The signatures of the user's own profiles, the present one last. */
function ownSignatures(userContext: UserContext) {
  // A device that has been away knows fewer of them than the others do.
  return userVar<string[]>('ownProfileSignatures', {
    defaultValue: [],
    userContext,
    decision: UNASKED,
  });
}

export async function rememberOwnProfile(userContext: UserContext): Promise<void> {
  const { signature } = (await userContext.getMe()) ?? {};
  const known = ownSignatures(userContext);
  await known.ensureLoaded();
  if (!signature || known().at(-1) === signature) return;
  await updateVariable(known, (signatures) =>
    [...signatures.filter((other) => other !== signature), signature].slice(-MAX_REMEMBERED),
  );
}

/**
 * Whether the user has since signed another. A profile bears no date, so anybody in a group can pass on an
 * old one as news. One that this device has never seen may be news, from another device of the user.
 */
export async function isEarlierProfile(
  userContext: UserContext,
  { signature = '' }: User,
): Promise<boolean> {
  const known = ownSignatures(userContext);
  await known.ensureLoaded();
  const present = (await userContext.getMe())?.signature ?? '';
  return known().includes(signature) && known().indexOf(signature) < known().indexOf(present);
}
