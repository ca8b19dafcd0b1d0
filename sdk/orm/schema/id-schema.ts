import { z } from 'zod';
import { hasIdForm } from '../../util/ids';
import { FieldType } from '../types';

/** Kept in a schema's definition, which the library copies when a description is attached. */
export interface FieldAnnotations {
  fieldType?: FieldType;
  subType?: string;
}

export const FILE_SUBTYPE = 'file';

const INVALID_PEER_ID = 'Invalid peer id, it must be a 25 character alphanumeric string';

/** A field that holds an id, as `newid` makes them. Every table's primary key is one. */
export const zodPeerId = idSchema(INVALID_PEER_ID);
/** A field that holds the id of a file. The file is kept for as long as a row names it. */
export const zodFileId = idSchema(INVALID_PEER_ID, FILE_SUBTYPE);

/**
 * A schema for ids of any date. A computer whose clock ran ahead has made rows with ids from the future, and whatever
 * names them must go on.
 */
export function idSchema(message: string, subType?: string): z.ZodEffects<z.ZodString> {
  const schema = z.string().superRefine((text, context) => {
    if (!hasIdForm(text)) context.addIssue({ code: z.ZodIssueCode.custom, message });
  });
  const annotations: FieldAnnotations = { fieldType: FieldType.id, subType };
  Object.assign(schema._def, annotations);
  return schema;
}
