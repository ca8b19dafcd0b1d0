/*
 * Loads choices for a query through a caller's function and reports them with a loading state and
 * an error text. Each change of query, loader or delay cancels the pending timer, aborts the
 * running request and starts over, so `loadOptions` needs a stable identity between renders.
 */
import { useEffect, useState } from 'react';

export type LoadOptions<Option> = (
  query: string,
  signal: AbortSignal,
) => Promise<readonly Option[] | null | undefined>;

export interface LoadedOptions<Option> {
  options: readonly Option[];
  isLoading: boolean;
  error?: string;
}

/** The answer to the newest query, asked after a pause in typing. Without a query, nothing loads. */
export function useLoadedOptions<Option>(
  loadOptions: LoadOptions<Option> | undefined,
  query: string | undefined,
  debounceMs: number,
): LoadedOptions<Option> {
  const [answer, setAnswer] = useState<LoadedOptions<Option> & { query: string }>();

  useEffect(() => {
    if (!loadOptions || query === undefined) return;
    const request = new AbortController();
    const load = async () => {
      let loaded: Omit<LoadedOptions<Option>, 'isLoading'>;
      try {
        loaded = { options: (await loadOptions(query, request.signal)) ?? [] };
      } catch (failure) {
        // A failure without a message still gets a text, so `error` is never empty after one.
        loaded = { options: [], error: messageOf(failure) || 'Could not load choices' };
      }
      // A loader may ignore the signal and answer late; its result must not replace that of a
      // newer query.
      if (!request.signal.aborted) setAnswer({ ...loaded, isLoading: false, query });
    };
    const timer = setTimeout(() => void load(), debounceMs);
    return () => {
      clearTimeout(timer);
      request.abort();
      setAnswer(undefined);
    };
  }, [loadOptions, query, debounceMs]);

  // On the first render with a new query the old answer is still in state, as the effect's cleanup
  // runs only afterwards.
  if (answer && answer.query === query) return answer;
  return { options: [], isLoading: Boolean(loadOptions) && query !== undefined };
}

/** A failed call to the host rejects with a bare text. */
function messageOf(failure: unknown): string {
  if (typeof failure === 'string') return failure;
  return failure instanceof Error ? failure.message : '';
}
