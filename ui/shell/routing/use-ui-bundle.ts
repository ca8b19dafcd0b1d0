/*
 * Loads the bundle of a view's owner and reports whether that worked, without handing over the
 * views themselves. A result stays in place until the next load settles or `retry` clears it.
 */
import { useEffect, useState } from 'react';
import { toError } from '../../../sdk/util/errors';
import type { PackageScreenGate } from '../../clients/package-states';
import type { NamedPackage } from '../../navigation/packages/runnable-version';
import { loadUIBundle } from '../../navigation/packages/ui-bundles';

interface Outcome {
  isLoaded?: boolean;
  error?: Error;
}

/** Loads a package's views once its gate is open, and again whenever other ones run or have come. */
export function useUIBundle(
  owner: NamedPackage | undefined,
  gate: PackageScreenGate,
): Outcome & { retry(): void } {
  const [outcome, setOutcome] = useState<Outcome>({});
  const [retryCount, setRetryCount] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry starts a load
  useEffect(() => {
    // The effect compares `owner` and `gate` by identity, so a new object for either starts
    // another load.
    if (!owner || gate.missing || !gate.ready) return;
    // Keeps a superseded load from overwriting the newer one's outcome; its failure is still
    // logged.
    let hasEnded = false;
    loadUIBundle(owner, gate.running).then(
      () => hasEnded || setOutcome({ isLoaded: true }),
      (failure) => {
        console.error(`Failed to load UI bundle for package ${owner.name}:`, failure);
        if (!hasEnded) setOutcome({ error: toError(failure) });
      },
    );
    return () => {
      hasEnded = true;
    };
  }, [owner, gate, retryCount]);

  function retry(): void {
    // Clears the error at once, so the host can show its loading indicator again.
    setOutcome({});
    setRetryCount(retryCount + 1);
  }

  return { ...outcome, retry };
}
