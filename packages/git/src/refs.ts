// Two devices may move one ref while apart, and then only one value survives in the repository's
// row. So each push also records which pushes it replaces, and a commit that no push has replaced
// stays visible: under the ref's name, or beside it as "<ref>-diverged-<commit>".
import { z, zodPeerId } from '@orvel-app/orvel-sdk/define';
import { COMMIT, REF_NAME } from './protocol';

export const refNameSchema = z.string().regex(REF_NAME);
export const commitSchema = z.string().regex(COMMIT);

export const refUpdateSchema = z.object({
  ref: refNameSchema,
  /** Absent when the ref was deleted. */
  commit: commitSchema.optional(),
  replacedBundleIds: zodPeerId.array(),
});
export type RefUpdate = z.infer<typeof refUpdateSchema>;

export interface Tip {
  ref: string;
  commit: string;
  bundleIds: string[];
}

/** Every tip, by the name under which Git sees it. `bundles` are in the order of their ids. */
export function tipsByName(
  storedRefs: Readonly<Record<string, unknown>>,
  bundles: readonly { bundleId: string; updates: RefUpdate[] }[],
): Map<string, Tip> {
  const replaced = new Set(
    bundles.flatMap(({ updates }) =>
      updates.flatMap(({ ref, replacedBundleIds }) =>
        replacedBundleIds.map((id) => `${ref} ${id}`),
      ),
    ),
  );
  const tipsByKey = new Map<string, Tip>();
  for (const { bundleId, updates } of bundles) {
    for (const { ref, commit } of updates) {
      if (!commit || replaced.has(`${ref} ${bundleId}`)) continue;
      const bundleIds = [...(tipsByKey.get(`${ref} ${commit}`)?.bundleIds ?? []), bundleId];
      tipsByKey.set(`${ref} ${commit}`, { ref, commit, bundleIds });
    }
  }

  const isStored = ({ ref, commit }: Tip) => Number(storedRefs[ref] === commit);
  const tips = new Map<string, Tip>();
  for (const tip of [...tipsByKey.values()].sort((a, b) => isStored(b) - isStored(a))) {
    tips.set(tips.has(tip.ref) ? `${tip.ref}-diverged-${tip.commit.slice(0, 7)}` : tip.ref, tip);
  }
  return tips;
}
