import { errorMessage } from '../util/errors';
import { isObject } from '../util/serial-json';

/** How a handler's failure is answered, and what the caller's request then rejects with. */
export interface CallFailure {
  error: string;
  errorType: 'RPC_ERROR';
}

export function errorToCallFailure(error: unknown): CallFailure {
  return { error: callFailureText(error), errorType: 'RPC_ERROR' };
}

/** The reason of a failed request, which may be a text, an error or the remote's record. */
export function callFailureText(failure: unknown): string {
  return isObject(failure) && typeof failure.error === 'string'
    ? failure.error
    : errorMessage(failure);
}
