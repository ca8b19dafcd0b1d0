import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newIdentity, signedMembership } from '../../../test/support/people';
import { GroupMemberRole } from '../../system/levels';
import type { GroupAuthority } from '../authority/types';
import { grantsInForce } from './membership';

const { Admin, Reader, Writer } = GroupMemberRole;

test('of what several Admins have given, the latest word comes first, whoever spoke first', () => {
  const [ann, ben, dan] = [newIdentity('Ann'), newIdentity('Ben'), newIdentity('Dan')];
  const signers = [ann, ben].map(
    ({ userId, keys }) => [keys.publicKey, { signer: userId, signerRole: Admin }] as const,
  );
  const authority = { keys: new Map(), signersByKey: new Map(signers) };
  const versions = [
    signedMembership('team', ann, dan, Reader, { signedAt: 1 }),
    signedMembership('team', ben, dan, Reader, { signedAt: 2 }),
    signedMembership('team', ann, dan, Writer, { signedAt: 3 }),
  ];
  const dates = grantsInForce(authority as unknown as GroupAuthority, versions, 0).map(
    ({ signedAt }) => signedAt,
  );
  assert.deepEqual(dates, [3, 2]);
});
