import type { z } from 'zod';

/** Parses outside input. A refusal is one readable line: `subject`, then each field's problem. */
export function parseInput<Schema extends z.ZodTypeAny>(
  schema: Schema,
  input: unknown,
  subject: string,
): z.infer<Schema> {
  const { success, data, error } = schema.safeParse(input);
  if (success) return data;
  const problems = error.issues.map(
    ({ path, message }) => `${path.join('.') || 'input'}: ${message}`,
  );
  throw new Error(`${subject}: ${problems.join('; ')}`);
}
