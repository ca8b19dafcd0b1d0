import type { ComponentProps, ReactNode } from 'react';
import { errorMessage } from '../../../sdk/util/errors';
import { usePromise } from '../../base/hooks/use-promise';
import { BackLink } from '../../components/back-link';
import { ErrorAlert } from '../../components/error-alert';
import { LoadingIndicator } from '../../components/loading-indicator';
import { useTabTitle } from '../../navigation/tabs/use-tab-title';

export interface RecordLoaderProps<Loaded> {
  /** Runs once: give the loader the record's id as its key. */
  load(): Promise<Loaded | undefined>;
  titleOf(record: Loaded): string;
  notFoundText: string;
  /** Where a link above the record leads back to. */
  list: ComponentProps<typeof BackLink>;
  children(record: Loaded): ReactNode;
}

/** Loads the record that a screen is about, and names the screen's tab after it. */
export function RecordLoader<Loaded>(props: RecordLoaderProps<Loaded>) {
  const { load, titleOf, notFoundText, list, children } = props;
  const outcome = usePromise<{ record?: Loaded; error?: string }>(() =>
    load().then(
      (record) => ({ record }),
      (failure) => ({ error: errorMessage(failure) }),
    ),
  );
  useTabTitle(outcome?.record && titleOf(outcome.record));

  return (
    <div className="orvel-record">
      <BackLink {...list} />
      {!outcome && (
        <div>
          <LoadingIndicator />
        </div>
      )}
      <ErrorAlert text={outcome?.error ?? ''} />
      {outcome?.record && children(outcome.record)}
      {outcome && !outcome.error && !outcome.record && (
        <p className="text-body-secondary">{notFoundText}</p>
      )}
    </div>
  );
}
