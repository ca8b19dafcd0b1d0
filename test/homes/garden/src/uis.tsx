/*
 * Shows the names of the plants, sorted and joined by commas, on the garden's only screen. The
 * contract is imported as a type, so package.ts is not loaded along with it.
 */
import { hostContract } from '@orvel-app/orvel-sdk';
import type { ShapeOf } from '@orvel-app/orvel-sdk/define';
import { type IOrvelUI, useRows } from '@orvel-app/orvel-sdk/ui';
import { z } from 'zod';
import { orvel } from '../package.json';
import type { contract } from './package';

const { Plants } = hostContract<ShapeOf<typeof contract>>(orvel.contractId, 1).tables;

function Beds() {
  const { rows } = useRows(Plants, {}, { sortBy: ['name'] });
  return <h1>Growing: {rows.map(({ name }) => name).join(', ')}</h1>;
}

export const uis: IOrvelUI[] = [
  { orvelUIId: orvel.screenId, content: Beds, propsSchema: z.object({}) },
];
