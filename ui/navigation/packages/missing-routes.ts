/*
 * Works out what to tell a user whose address led to no screen of a package. The obstacles are
 * checked from the widest to the narrowest: lost membership, an absent or disabled package, no
 * version to run, missing consent. The first one found is the answer, and the routes are
 * registered only when none stands in the way.
 */
import { getDefaultDataContext } from '../../../sdk/context/current';
import type { DataContext } from '../../../sdk/context/data-context';
import { Groups } from '../../../sdk/data/groups/groups';
import { Packages } from '../../../sdk/data/packages/packages';
import type { PersistentVar } from '../../../sdk/data/settings/persistent-var';
import { isFormerMember } from '../../../sdk/package-loading/former-member';
import { plainFailure } from '../../base/plain-failure';
import { consentToApps, mayRunScreens } from './consent';
import { registerRoutesOf } from './routes-bundles';
import { findRunnableVersion } from './runnable-version';

export interface MissingRoutesReason {
  heading: string;
  text: string;
  /** The setting that holds the user's consent, if nothing else is missing. */
  consent?: PersistentVar<boolean>;
}

/** Tries once more to load a package's routes, and tells what is in the way. */
export async function explainMissingRoutes(packageId: string): Promise<MissingRoutesReason> {
  const dataContext = await getDefaultDataContext();
  if (await isFormerMember(dataContext)) {
    return {
      heading: `You are no longer a member of ${await nameOf(dataContext)}`,
      text: 'What you have of it stays on your devices, but its apps do not run any more.',
    };
  }
  const row = await Packages(dataContext).get(packageId);
  // Built before the row is checked, so an absent row or an empty name still gives "Could not open
  // this app".
  const heading = `Could not open ${row?.name || 'this app'}`;
  if (!row || row.disabled) return { heading, text: 'It is not installed here.' };
  try {
    // This variant throws the reason why a version may not run, and the catch below turns it into
    // the text; resolveRunnableVersion would only log it.
    const version = await findRunnableVersion(row);
    if (!version) return { heading, text: 'None of its versions is chosen to run on this device.' };
    if (!(await mayRunScreens(dataContext))) {
      return {
        heading: `Open the apps of ${await nameOf(dataContext)}?`,
        text: `The Admins of this group choose its apps, now and later. An app can do all that you can in Orvel and on all your computers, so go on only if you trust them.`,
        consent: consentToApps(dataContext),
      };
    }
    // Registering runs the bundle's code, so it must stay behind the consent check.
    await registerRoutesOf(row, version);
    return {
      heading,
      text: 'It has no screen at this address. If an update has moved it, open the app again from Apps.',
    };
  } catch (error) {
    return { heading, text: plainFailure(error) };
  }
}

/**
 * Looks up the group whose id is that of the data context itself.
 */
async function nameOf(group: DataContext): Promise<string> {
  return (await Groups(group).get(group.dataContextId))?.name || 'this group';
}
