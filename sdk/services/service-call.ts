import type { z } from 'zod';

/** One call between a device and the cloud service. Each end parses what the other sent. */
export interface ServiceCall<Request, Answer> {
  readonly name: string;
  readonly request: z.ZodType<Request, z.ZodTypeDef, unknown>;
  readonly answer: z.ZodType<Answer, z.ZodTypeDef, unknown>;
}

export function defineServiceCall<Request, Answer>(
  name: string,
  request: z.ZodType<Request, z.ZodTypeDef, unknown>,
  answer: z.ZodType<Answer, z.ZodTypeDef, unknown>,
): ServiceCall<Request, Answer> {
  return { name, request, answer };
}
