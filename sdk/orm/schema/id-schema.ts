import { z } from 'zod';
import { isid } from '../../util/ids';
import { FieldType } from '../types';

/** Kept in a schema's definition, which the library copies when a description is attached. */
export interface FieldAnnotations {
  fieldType?: FieldType;
  subType?: string;
}

export function idSchema(message: string, subType?: string): z.ZodEffects<z.ZodString> {
  const schema = z.string().superRefine((text, context) => {
    if (!isid(text)) context.addIssue({ code: z.ZodIssueCode.custom, message });
  });
  const annotations: FieldAnnotations = { fieldType: FieldType.id, subType };
  Object.assign(schema._def, annotations);
  return schema;
}
