import { useState } from 'react';
import { usePromise } from '../../base/hooks/use-promise';
import { LoadingIndicator } from '../../components/loading-indicator';
import { explainMissingRoutes } from '../../navigation/packages/missing-routes';
import { FailureCard, RetryButton } from './error-cards';

/** In place of a package's screen to which no route leads. */
export function MissingScreen({ packageId }: { packageId: string }) {
  const [tryCount, setTryCount] = useState(0);
  const reason = usePromise(() => explainMissingRoutes(packageId), undefined, [
    packageId,
    tryCount,
  ]);
  if (!reason) return <LoadingIndicator />;
  return (
    <FailureCard heading={reason.heading}>
      <p className="mb-0">{reason.text}</p>
      <RetryButton label="Try Again" onClick={() => setTryCount(tryCount + 1)} />
    </FailureCard>
  );
}
