import type { PackageVersion } from '../../../sdk/data/packages/versions';
import type { UpdateLevel } from '../../clients/package-versions';

export const COLORS_BY_LEVEL: Record<UpdateLevel, string> = {
  major: 'danger',
  minor: 'warning',
  patch: 'info',
};

export function Badge({ color, children }: { color: string; children: string }) {
  return (
    <span className={`badge bg-${color}-subtle text-${color}-emphasis fw-semibold`}>
      {children}
    </span>
  );
}

/** `otherColor` is for a tag that is none of the three channels. */
export function TagBadge({ tag, otherColor = 'success' }: { tag?: string; otherColor?: string }) {
  if (!tag) return null;
  const color = tag === 'dev' ? 'danger' : tag.startsWith('beta') ? 'warning' : otherColor;
  return <Badge color={tag === 'stable' ? 'success' : color}>{tag}</Badge>;
}

export function VersionLabel({ pv, otherColor }: { pv: PackageVersion; otherColor?: string }) {
  return (
    <>
      <strong>v{pv.version}</strong>
      <TagBadge tag={pv.versionTag} otherColor={otherColor} />
      <span className="small font-monospace text-body-secondary">{shortHash(pv)}</span>
    </>
  );
}

export function shortHash({ packageVersionHash }: PackageVersion): string {
  return packageVersionHash.slice(0, 8);
}
