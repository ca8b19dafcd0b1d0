import type { DataContext } from '../../context/data-context';
import { signedByKey } from '../../crypto/signatures';
import { ASKED } from '../../orm/unasked';
import { authorityTables } from '../authority/tables';
import { versionsOf } from './versions-source';

/**
 * Closes the group to strangers if the owner of this key was the one who opened it. Whoever was removed would read on as
 * a stranger, and no screen shows that.
 */
export async function takeBackPublicRole(group: DataContext, publicKey: string): Promise<void> {
  const { groups } = authorityTables(group);
  const stored = await groups.get(group.dataContextId);
  if (!stored?.publicRole) return;
  // Whoever has changed the name since has only carried it on.
  const [opening] = (await versionsOf(groups, stored))
    .filter(({ publicRole }) => publicRole)
    .sort((a, b) => (a.signedAt ?? 0) - (b.signedAt ?? 0));
  if (!opening || signedByKey(opening) !== publicKey) return;
  const { publicRole: _, ...closed } = stored;
  await groups.signAndSave(closed, ASKED);
}
