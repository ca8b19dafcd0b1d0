import { useState } from 'react';
import { errorMessage } from '../../../sdk/util/errors';

export interface Action {
  isBusy: boolean;
  /** Why the last run failed; empty when it did not. */
  error: string;
  run(work: () => unknown): void;
}

/** The state of what a button starts. `fallback` is shown for a failure that has no message. */
export function useAction(fallback = ''): Action {
  const [state, setState] = useState({ isBusy: false, error: '' });

  async function run(work: () => unknown): Promise<void> {
    setState({ isBusy: true, error: '' });
    try {
      await work();
      setState({ isBusy: false, error: '' });
    } catch (failure) {
      setState({ isBusy: false, error: errorMessage(failure) || fallback });
    }
  }

  return { ...state, run: (work) => void run(work) };
}
