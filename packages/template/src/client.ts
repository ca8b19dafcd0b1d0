import { hostContract } from '@orvel-app/orvel-sdk';
import type { ShapeOf } from '@orvel-app/orvel-sdk/define';
import { contractId } from './consts';
import type { contract } from './package';

/** The package's contract, in the group that the window shows. */
export const client = hostContract<ShapeOf<typeof contract>>(contractId, 1);
