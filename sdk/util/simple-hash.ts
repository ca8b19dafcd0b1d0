import { stableStringify } from './stable-stringify';

/** A quick hash for picking colours and noticing changes. Anyone can make two texts collide. */
export function simpleHash(text: string): number {
  let hash = 0;
  for (let index = 0; index < text.length; index++) {
    hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  }
  return Math.abs(hash);
}

export function simpleObjectHash(value: unknown): number {
  return simpleHash(stableStringify(value));
}
