// Package code is not held to our types, so what it passes is checked as it arrives.

export function checkText(value: unknown, label: string): void {
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
}

export function checkContract(contractId: unknown, version: unknown): void {
  checkText(contractId, 'contractId');
  if (!Number.isFinite(version)) throw new TypeError('version must be a number');
}

export function checkFunction(value: unknown, message = 'handler must be a function'): void {
  if (typeof value !== 'function') throw new TypeError(message);
}
