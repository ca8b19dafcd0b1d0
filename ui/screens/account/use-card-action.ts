import { useState } from 'react';
import type { IdentityTools } from '../../../sdk/contracts/system/identity-shape';
import { errorMessage } from '../../../sdk/util/errors';
import { identityContract } from '../../clients/identity';

/** What a button of a card does. A text that it answers is shown as its success. */
export type CardWork = (tools: IdentityTools) => Promise<unknown>;

export interface CardAction {
  /** The name of the action that is running. */
  step?: string;
  error: string;
  success: string;
  /** Runs the work under this name. With `isLast`, the card stays busy after a success, as the host restarts. */
  run(step: string, work: CardWork, options?: { isLast?: boolean }): void;
  clear(): void;
}

const IDLE = { error: '', success: '' };

/** The one action that a card runs at a time, and how the latest one ended. */
export function useCardAction(describe: (failure: unknown) => string = errorMessage): CardAction {
  const [state, setState] = useState<Omit<CardAction, 'run' | 'clear'>>(IDLE);

  async function run(step: string, work: CardWork, { isLast = false } = {}): Promise<void> {
    setState({ ...IDLE, step });
    try {
      const outcome = await work(identityContract.tools);
      if (!isLast) setState({ ...IDLE, success: typeof outcome === 'string' ? outcome : '' });
    } catch (failure) {
      setState({ ...IDLE, error: describe(failure) });
    }
  }

  return { ...state, run, clear: () => setState(IDLE) };
}
