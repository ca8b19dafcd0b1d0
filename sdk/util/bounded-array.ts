import { z } from 'zod';

/** A list that a stranger may send. With `max` alone, every item of a long one would be checked. */
export function boundedArray<Item extends z.ZodTypeAny>(item: Item, max: number, min = 0) {
  const cut = (list: unknown) => (Array.isArray(list) ? list.slice(0, max + 1) : list);
  const schema = z.array(item).min(min).max(max);
  return z.preprocess(cut, schema) as z.ZodEffects<typeof schema>;
}
