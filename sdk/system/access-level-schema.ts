/*
 * Parses an access level: undefined becomes the default, while values that `resolveAccessLevel`
 * would clamp are refused.
 */
import { z } from 'zod';
import { DEFAULT_ACCESS_LEVEL, MAX_ACCESS_LEVEL, MIN_ACCESS_LEVEL } from './levels';

export const accessLevelSchema = z
  .number()
  .int()
  .min(MIN_ACCESS_LEVEL)
  .max(MAX_ACCESS_LEVEL)
  .default(DEFAULT_ACCESS_LEVEL);
