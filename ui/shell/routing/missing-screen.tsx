import { useEffect, useState } from 'react';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';
import { useIsFormerMember } from '../../clients/former-member';
import { LoadingIndicator } from '../../components/loading-indicator';
import { allPackages } from '../../navigation/apps/all-packages';
import {
  explainMissingRoutes,
  type MissingRoutesReason,
} from '../../navigation/packages/missing-routes';
import { FailureCard, RetryButton } from './error-cards';

/** Says why a package's screen is missing, and asks for the user's consent if that is all it takes. */
export function MissingScreen({ packageId }: { packageId: string }) {
  const [tryCount, setTryCount] = useState(0);
  // Changes with each of the package's rows that arrives, so that the reason is looked up again.
  const entry = useObservable(allPackages)[0].find((it) => it.packageId === packageId);
  const isFormerMember = useIsFormerMember();
  const reason = usePromise(() => explainMissingRoutes(packageId), undefined, [
    packageId,
    tryCount,
    entry,
    isFormerMember,
  ]);
  const retry = () => setTryCount(tryCount + 1);
  if (!reason) return <LoadingIndicator />;
  const { heading, text, consent } = reason;
  if (consent) return <ConsentQuestion {...{ heading, text, consent }} onConsent={retry} />;
  return (
    <FailureCard heading={heading}>
      <p className="mb-0">{text}</p>
      <RetryButton label="Try Again" onClick={retry} />
    </FailureCard>
  );
}

/** Asks whether to open the apps of a group. The answer may also come from another tab or device. */
function ConsentQuestion({
  heading,
  text,
  consent,
  onConsent,
}: Required<MissingRoutesReason> & { onConsent(): void }) {
  const [isGiven, setGiven] = useObservable(consent);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once is enough
  useEffect(() => {
    if (isGiven) onConsent();
  }, [isGiven]);
  if (isGiven) return <LoadingIndicator />;
  return (
    <div className="orvel-waiting">
      <h1 className="h4 text-break">{heading}</h1>
      <p>{text}</p>
      <button type="button" className="btn btn-primary" onClick={() => setGiven(true)}>
        Open apps
      </button>
    </div>
  );
}
