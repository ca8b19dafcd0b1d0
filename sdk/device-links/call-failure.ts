import { errorMessage } from '../util/errors';

/** How a handler's failure is answered, and what the caller's request then rejects with. */
export interface CallFailure {
  error: string;
  errorType: 'RPC_ERROR';
}

export function errorToCallFailure(error: unknown): CallFailure {
  return { error: errorMessage(error), errorType: 'RPC_ERROR' };
}
