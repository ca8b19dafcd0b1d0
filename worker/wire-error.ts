export interface WireError {
  name: string;
  message: string;
}

/** Turns anything thrown into plain data. Never throws, even for a value whose every member does. */
export function normalizeWireError(thrown: unknown): WireError {
  try {
    const { name, message }: Partial<Record<keyof WireError, unknown>> =
      typeof thrown === 'object' && thrown !== null ? thrown : {};
    return {
      name: typeof name === 'string' ? name : 'Error',
      message: typeof message === 'string' ? message : String(thrown),
    };
  } catch {
    return { name: 'Error', message: 'unknown' };
  }
}

export { normalizeWireError as isolationErrorFromUnknown };

export function wireErrorToError({ name, message }: WireError): Error {
  return new Error(`${name}: ${message}`);
}
