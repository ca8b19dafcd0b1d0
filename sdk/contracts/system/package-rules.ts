const MAX_SOURCE_URL_LENGTH = 2048;

/** The release channels that a version may be promoted to. */
export function packageVersionPromotionTargets(versionTag?: string): ('beta' | 'stable')[] {
  if (!versionTag || versionTag === 'dev') return ['beta', 'stable'];
  return versionTag === 'beta' ? ['stable'] : [];
}

/** What to tell the user when the group has selected a version that this device lacks. */
export function packageGroupVersionWarning(
  packageId: string,
  state: { groupActivePackageVersionId?: string; groupVersionMissing?: boolean },
): string | undefined {
  if (!state.groupActivePackageVersionId || !state.groupVersionMissing) return undefined;
  return `The group's selected version ${state.groupActivePackageVersionId} isn't on this device; it may not have synced yet. To select an available beta or stable version for the group, run: orvel packages activate ${packageId} <packageVersionId> --group`;
}

/** Whether a typed text is meant as a repository to clone, rather than as a name. */
export function isPackageRepositoryUrl(text: string): boolean {
  return /^(https?:\/\/|git@[^:/\s]+:)/.test(text.trim());
}

/** Whether an address may be stored as a package's source. */
export function isPackageSourceUrl(text: string): boolean {
  if (text.length > MAX_SOURCE_URL_LENGTH || /[\s\p{Cc}]/u.test(text)) return false;
  if (/^orvel:\/\/[a-zA-Z0-9]{25}\/[a-zA-Z0-9]{25}$/.test(text)) return true;
  if (/^git@[^:/\\]+:./.test(text)) return true;
  if (!/^https?:\/\//.test(text) || text.includes('\\')) return false;
  return URL.canParse(text) && new URL(text).hostname !== '';
}

/** A source address is read by the whole group, so a login in it must not be stored. */
export function withoutLogin(address: string): string {
  return address.replace(/^(https?:\/\/)[^/]*@/i, '$1');
}
