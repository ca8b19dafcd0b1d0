import type { ContractValidationError, ContractValidationResult } from '../types';

export function validationResult(errors: ContractValidationError[]): ContractValidationResult {
  return { valid: errors.length === 0, errors };
}

/** A fault of a contract version as a whole. */
export function contractError(key: string, message: string): ContractValidationError {
  return { kind: 'contract', name: key, message };
}
