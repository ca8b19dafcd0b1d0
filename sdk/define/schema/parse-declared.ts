import type { z } from 'zod';
import { toParse } from './empty-fields';

/** Parses a tool's input or result, or a row. A failure is one line: `refusal`, then each problem. */
export async function parseDeclared<Schema extends z.ZodTypeAny>(
  schema: Schema,
  value: unknown,
  refusal: string,
): Promise<z.output<Schema>> {
  const result = await schema.safeParseAsync(toParse(schema, value));
  if (result.success) return result.data;
  const problems = result.error.issues.map(({ path, message }) =>
    path.length > 0 ? `${path.join('.')}: ${message}` : message,
  );
  throw new Error(`${refusal}: ${problems.join('; ')}`);
}
