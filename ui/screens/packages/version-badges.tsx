/*
 * Maps update levels and version tags to badge tones, and renders a version as number, tag and
 * shortened hash.
 */
import type { PackageVersion } from '../../../sdk/data/packages/versions';
import type { UpdateLevel } from '../../clients/package-versions';
import { QuietBadge, type Tone } from '../../components/badge';

export const TONES_BY_LEVEL: Record<UpdateLevel, Tone> = {
  major: 'danger',
  minor: 'warning',
  patch: 'info',
};

/** `otherTone` is for a tag that is none of the three channels. */
export function TagBadge({ tag, otherTone = 'success' }: { tag?: string; otherTone?: Tone }) {
  if (!tag) return null;
  // A tag of 'beta-2' gives 'warning', and one outside the known channels takes otherTone. The
  // next line puts 'stable' ahead of this result, so a caller's otherTone cannot recolour it.
  const tone = tag === 'dev' ? 'danger' : tag.startsWith('beta') ? 'warning' : otherTone;
  return <QuietBadge tone={tag === 'stable' ? 'success' : tone}>{tag}</QuietBadge>;
}

export function VersionLabel({ pv, otherTone }: { pv: PackageVersion; otherTone?: Tone }) {
  return (
    <>
      <strong>v{pv.version}</strong>
      <TagBadge tag={pv.versionTag} otherTone={otherTone} />
      <span className="small font-monospace text-body-secondary">{shortHash(pv)}</span>
    </>
  );
}

export function shortHash({ packageVersionHash }: PackageVersion): string {
  // Meant for display: two hashes that share their first eight characters look the same here.
  return packageVersionHash.slice(0, 8);
}
