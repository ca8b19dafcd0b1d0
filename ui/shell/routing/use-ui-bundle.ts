import { useEffect, useRef, useState } from 'react';
import { toError } from '../../../sdk/util/errors';
import type { PackageScreenGate } from '../../clients/package-states';
import type { NamedPackage } from '../../navigation/packages/runnable-version';
import { hasUIBundleLoad, loadUIBundle, readUIBundle } from '../../navigation/packages/ui-bundles';

interface Outcome {
  isLoaded?: boolean;
  error?: Error;
}

interface Prefetch {
  /** The package and the version for which the text is read. */
  key: string;
  read: Promise<string>;
}

/** Loads a package's views once its gate is open, and again when it serves another version. */
export function useUIBundle(
  owner: NamedPackage | undefined,
  gate: PackageScreenGate,
): Outcome & { retry(): void } {
  const { ready, servingPackageVersionId } = gate;
  const isWaiting = gate.missing !== undefined;
  const [outcome, setOutcome] = useState<Outcome>({});
  const [retryCount, setRetryCount] = useState(0);
  const isRetrying = useRef(false);
  const prefetch = useRef<Prefetch>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry starts a load
  useEffect(() => {
    const key = `${owner?.packageId} ${servingPackageVersionId}`;
    const read = prefetch.current?.key === key ? prefetch.current.read : undefined;
    prefetch.current = undefined;
    if (!owner || isWaiting) return;
    if (!ready) {
      // The gate nearly always opens, and the text can be on its way meanwhile.
      if (hasUIBundleLoad(owner.packageId)) return;
      prefetch.current = { key, read: read ?? readUIBundle(owner, servingPackageVersionId) };
      prefetch.current.read.catch(() => {}); // the load that takes it reports its failure
      return;
    }

    let hasEnded = false;
    loadUIBundle(owner, { read, servingPackageVersionId, force: isRetrying.current }).then(
      () => hasEnded || setOutcome({ isLoaded: true }),
      (failure) => {
        console.error(`Failed to load UI bundle for package ${owner.name}:`, failure);
        if (!hasEnded) setOutcome({ error: toError(failure) });
      },
    );
    isRetrying.current = false;
    return () => {
      hasEnded = true;
    };
  }, [owner, ready, isWaiting, servingPackageVersionId, retryCount]);

  function retry(): void {
    isRetrying.current = true;
    setOutcome({});
    setRetryCount(retryCount + 1);
  }

  return { ...outcome, retry };
}
