/*
 * Reads and checks a JSON file, and reports the first problem as a PackageFault under the file's
 * base name.
 */
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { z } from 'zod';
import { errorMessage } from '../../sdk/util/errors';
import { PackageFault } from '../build/package-fault';

/** The file's JSON as it stands, once it has passed the schema. */
export function readJsonFile<Value>(path: string, schema: z.ZodTypeAny): Value {
  let value: unknown;
  try {
    value = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    throw new PackageFault(basename(path), errorMessage(error));
  }
  const [issue] = schema.safeParse(value).error?.issues ?? [];
  if (issue)
    throw new PackageFault(
      basename(path),
      [issue.path.join('.'), issue.message].filter(Boolean).join(': '),
    );
  // Not the schema's parsed output, which would lack undeclared keys: `addContract` checks just
  // the `name` of a tool, yet its `accessLevel` is still needed.
  return value as Value;
}
