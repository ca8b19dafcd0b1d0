/*
 * Walks a parsed value and its source side by side, guided by the schema. One function deals with
 * wrappers and lists, the other with the members of one object, and they call each other down
 * through the nesting.
 */
import type { z } from 'zod';
import { isPlainObject } from '../../util/plain-object';
import { isObjectSchema, unwrapSchema } from './wrappers';

/** Puts back what the schema has dropped from the objects inside a row: the next release may have added it. */
export function withUndeclaredMembers<Value>(
  schema: z.ZodTypeAny,
  given: unknown,
  parsed: Value,
): Value {
  const { core, isArray } = unwrapSchema(schema);
  if (!isObjectSchema(core)) return parsed;
  const complete = (from: unknown, to: unknown) =>
    isPlainObject(from) && isPlainObject(to) ? completeObject(core, from, to) : to;
  if (!isArray) return complete(given, parsed) as Value;
  // Elements are paired by index, so a list whose length changed in parsing is left as parsed.
  const isSameList =
    Array.isArray(given) && Array.isArray(parsed) && given.length === parsed.length;
  return isSameList
    ? (parsed.map((element, index) => complete(given[index], element)) as Value)
    : parsed;
}

function completeObject(
  { shape }: z.AnyZodObject,
  given: Record<string, unknown>,
  parsed: Record<string, unknown>,
): Record<string, unknown> {
  const members = Object.entries(given).flatMap(([name, value]) => {
    const declared = Object.hasOwn(shape, name) ? shape[name] : undefined;
    // A declared name missing here was left out by the parse and stays out; only undeclared ones
    // return.
    if (!Object.hasOwn(parsed, name)) return declared ? [] : [[name, value]];
    return declared ? [[name, withUndeclaredMembers(declared, value, parsed[name])]] : [];
  });
  return { ...parsed, ...Object.fromEntries(members) };
}
