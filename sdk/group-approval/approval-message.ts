import { z } from 'zod';
import { deviceInfoSchema } from '../data/devices/device-records';
import { groupSchema } from '../data/groups/groups';
import { groupMemberSchema } from '../data/groups/members';
import { userSchema } from '../data/users/users';
import { dataBoxSchema, inviteIdentitySchema, inviteNonceSchema } from '../invites/shapes';
import { zodPeerId } from '../orm/schema/field-schemas';
import { boundedArray } from '../util/bounded-array';

export const MAX_SEED_ENTRIES = 20;

/** Whoever sends an approval can name any device as anybody's, so those of others carry their owners' claims. */
const seedDeviceSchema = deviceInfoSchema.extend({
  ownerSignature: z.string().optional(),
});
export type SeedDevice = z.infer<typeof seedDeviceSchema>;

/** Admits a joiner: enough rows to judge what the group sends next, and the group's secret key. */
export const groupApprovalSchema = z.strictObject({
  kind: z.literal('group-approval'),
  inviteNonce: inviteNonceSchema.optional(),
  group: groupSchema,
  membership: groupMemberSchema,
  seed: z.strictObject({
    groupMembers: boundedArray(groupMemberSchema, MAX_SEED_ENTRIES),
    users: boundedArray(userSchema, MAX_SEED_ENTRIES),
    devices: boundedArray(seedDeviceSchema, MAX_SEED_ENTRIES),
  }),
  approver: inviteIdentitySchema,
  approverDeviceId: zodPeerId,
  boxedSecret: dataBoxSchema,
});
export type GroupApproval = z.infer<typeof groupApprovalSchema>;
