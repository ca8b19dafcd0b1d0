import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Identity, newIdentity, signedMembership } from '../../../test/support/people';
import { GroupMemberRole } from '../../system/levels';
import type { GroupAuthority } from '../authority/types';
import { MembershipHistory } from './membership-history';

const { Admin, None, Reader, Writer } = GroupMemberRole;

test('what was said of a member tells what each Admin has given, whoever spoke first', () => {
  const [ann, ben, eve, dan] = ['Ann', 'Ben', 'Eve', 'Dan'].map((name) => newIdentity(name)) as [
    Identity,
    Identity,
    Identity,
    Identity,
  ];
  const signers = [ann, ben].map(
    ({ userId, keys }) => [keys.publicKey, { signer: userId, signerRole: Admin }] as const,
  );
  const authority = { keys: new Map(), signersByKey: new Map(signers) } as unknown;
  const end = 50_000;
  for (const [said, left] of [
    [
      [
        [ann, Reader, 1],
        [ben, Reader, 20_000],
        [ann, Writer, 40_000],
      ],
      Writer,
    ],
    // Ann has signed hers again for a new key. Each of Ben's devices has changed one of the two.
    [
      [
        [ann, Reader, 20_000],
        [ann, Reader, 20_001],
        [ben, Writer, 21_000],
        [ben, Admin, 21_001],
      ],
      Admin,
    ],
    // Ben has taken back his invite, and removed Dan.
    [
      [
        [ann, Reader, 1],
        [ben, Writer, end - 1],
        [ben, None, end],
      ],
      Reader,
    ],
    [
      [
        [ann, Reader, 1],
        [ben, Writer, end - 2],
        [ben, None, end],
      ],
      undefined,
    ],
    // Ann has signed Ben's end of his invite again, once he had lost his key. She had let Dan in before.
    [
      [
        [ann, Reader, 1],
        [ben, Writer, end - 1],
        [ben, Reader, end, { deleted: true }],
        [ann, Reader, end + 1, { deleted: true }],
      ],
      Reader,
    ],
    [
      [
        [ann, Reader, 1],
        [ann, Reader, end + 1, { deleted: true }],
      ],
      Reader,
    ],
    [
      [
        [ann, Reader, 1],
        [ann, None, end + 1, { deleted: true }],
      ],
      undefined,
    ],
    // Both had heard of a removal that is not here any more, and she has let Dan in again since.
    [
      [
        [ann, Reader, 20_000, { deleted: false }],
        [ben, Reader, end, { deleted: true }],
      ],
      Reader,
    ],
    // Ben has removed Dan after that, of which only the end of his invite tells.
    [
      [
        [ann, None, 1, { deleted: true }],
        [ann, Reader, 20_000, { deleted: false }],
        [ben, Writer, end, { deleted: true }],
      ],
      undefined,
    ],
    // Of a removal after Ben's grant, only the end of Ann's later invite still tells, also where an earlier one has ended.
    [
      [
        [ben, Writer, 1],
        [ann, Writer, end, { deleted: true }],
      ],
      undefined,
    ],
    [
      [
        [ben, Writer, 1],
        [ann, Reader, 20_000, { deleted: true }],
        [ann, Writer, end, { deleted: true }],
      ],
      undefined,
    ],
    // Unless Ann has said since that what Ben had given is left.
    [
      [
        [ben, Writer, 1, { deleted: false }],
        [ann, Reader, 20_000, { deleted: false }],
        [ann, Writer, 20_050, { deleted: false }],
      ],
      Writer,
    ],
    // Ann had removed Dan, Ben has let him in again, and she signs her next invite twice, which then comes to nothing.
    [
      [
        [ann, None, 1, { deleted: true }],
        [ben, Writer, 20_000, { deleted: false }],
        [ann, Reader, end - 2, { deleted: false }],
        [ann, Reader, end - 1, { deleted: false }],
        [ann, Writer, end, { deleted: true }],
      ],
      Writer,
    ],
    // Ann has let Dan in again at once after she had removed him, and has replaced her key twice since.
    [
      [
        [ann, None, end, { deleted: true }],
        [ann, Writer, end + 1],
        [ann, None, end + 1, { deleted: true }],
        [ann, None, end + 2, { deleted: true }],
        [ann, Writer, end + 2],
        [ann, Writer, end + 3],
      ],
      Writer,
    ],
    // Eve is no Admin any more. She has dated something just before the removal.
    [
      [
        [ann, Reader, 1],
        [eve, Writer, end - 1],
        [ben, None, end],
      ],
      undefined,
    ],
    [
      [
        [ann, Reader, 1],
        [ben, Writer, 20_000],
        [eve, Writer, end - 1001],
        [eve, Reader, end - 1],
        [ben, None, end],
      ],
      undefined,
    ],
    [
      [
        [ann, Reader, 1],
        [eve, Writer, end - 2],
        [eve, None, end - 1],
        [ben, None, end],
      ],
      undefined,
    ],
  ] as const) {
    const versions = said.map(([signer, role, signedAt, changes = {}]) =>
      signedMembership('team', signer, dan, role, { signedAt, ...changes }),
    );
    const background = { authority: authority as GroupAuthority, me: ann.user };
    const history = new MembershipHistory(versions, background);
    assert.equal(
      history.givenBeside()?.version.role,
      left,
      said.map(([, ...word]) => word.join(' at ')).join(),
    );
  }
});
