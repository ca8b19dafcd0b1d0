import { errorMessage } from '../util/errors';

/** The answer to a call whose handler failed. The caller's request rejects with it. */
export interface CallFailure {
  error: string;
  errorType: 'RPC_ERROR';
}

export function isCallFailure(thrown: unknown): thrown is CallFailure {
  return (thrown as Partial<CallFailure> | undefined)?.errorType === 'RPC_ERROR';
}

export function errorToCallFailure(error: unknown): CallFailure {
  return { error: errorMessage(error), errorType: 'RPC_ERROR' };
}
