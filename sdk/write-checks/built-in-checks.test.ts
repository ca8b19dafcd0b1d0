/*
 * Puts signed and unsigned rows before the write checks of the group's tables and compares each
 * verdict with the expected reason. One group, with a member for each role and a stranger outside
 * it, is set up once and shared by the tests, so whatever a test saves stays for those after it.
 * Most cases are a row on record, an incoming row and an outcome, which `judge` runs one after
 * another; `by` signs the incoming rows. Some checks remember what they accepted, so the order of
 * cases within a list can matter.
 */
import '../../test/support/core-publisher';
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { anchorAt } from '../../test/support/anchors';
import { corePublisherKeys } from '../../test/support/core-publisher';
import { notesMetaData } from '../../test/support/notes-table';
import { packageRow, packageVersionRow } from '../../test/support/package-rows';
import {
  addMember,
  foundGroup,
  type Identity,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
} from '../../test/support/people';
import { votesDefinition, votesTable } from '../../test/support/signed-table';
import { addSignatureToObject, signObjectWithSecretKey } from '../crypto/signatures';
import { deviceOwnerStatement, deviceReachabilityStatement } from '../data/devices/devices';
import { Groups } from '../data/groups/groups';
import { GroupMembers } from '../data/groups/members';
import { isPackageRowAdminSigned } from '../data/packages/approval';
import { signPackageAuthor } from '../data/packages/author-signing';
import { signedRowId } from '../data/signing/signed-row-id';
import { TableDefinitions } from '../data/table-definitions';
import { Users } from '../data/users/users';
import { getTableWriteCheck } from '../data/write-check';
import type { ITableMetaData, Row, TableWriteCheckOptions } from '../orm/types';
import { orvelCorePackageId } from '../system/ids';
import { GroupMemberRole } from '../system/levels';
import { errorMessage } from '../util/errors';
import { getFullTableName } from '../util/full-table-name';
import { newid } from '../util/ids';
import { tableWriteCheckFor } from './signed-tables';

const { None, Reader, Writer, Admin, Owner, Founder } = GroupMemberRole;
const OK = 'accepted';
/**
 * Expected both for a row altered after signing and for a signature by someone outside the group.
 */
const UNCOUNTED = "signature doesn't verify against a counted member's key";
const STALE = 'signed before the row on record';

const founder = await openPerson('Founder');
const group = await foundGroup(founder);
const groupId = group.dataContextId;
/**
 * The stranger is never added to the group, so a signature by that key counts for nothing there.
 */
const [owner, admin, writer, reader, stranger] = [
  newIdentity(),
  newIdentity(),
  newIdentity(),
  newIdentity(),
  newIdentity(),
];
/**
 * This row and the writer's are kept because the membership cases need them as rows on record.
 */
const ownersRow = await addMember(group, owner, Owner);
await addMember(group, admin, Admin);
const writersRow = await addMember(group, writer, Writer);
await addMember(group, reader, Reader);
/**
 * A minute ahead of the setup, so that a row signed with this time is newer than what the group
 * already holds.
 */
const later = Date.now() + 60_000;

/**
 * Without a stored row the write is an insert, and without an incoming one it is a delete. The
 * outcome is `OK` or the refusal's reason without its prefix. The options replace the defaults
 * that `judge` passes, such as the context or the record id.
 */
type Case = [
  stored: Row | undefined,
  incoming: Row | undefined,
  outcome: string,
  options?: Partial<TableWriteCheckOptions>,
];

/** Puts each write before the table's check in turn, and compares the reason of its refusal. */
async function judge(tableName: string, keyName: string, cases: Case[]): Promise<void> {
  // Only the check runs here and no row is saved, so each case must bring the row on record
  // itself. What the check remembers, or finds in the group, still counts.
  const check = getTableWriteCheck(tableName)!;
  for (const [index, [stored, incoming, expected, options]] of cases.entries()) {
    // A delete has no incoming row, so its id comes from the stored one. A case about a mismatch
    // sets `recordId` in its options, since the id taken here agrees with the row by construction.
    const recordId = String((incoming ?? stored)?.[keyName]);
    const outcome = await check(stored, incoming, {
      dataContext: group,
      recordId,
      ...options,
    }).then(
      () => OK,
      (error) => errorMessage(error).replace(`Write not authorized: ${tableName}: `, ''),
    );
    assert.equal(outcome, expected, `case ${index}: ${outcome}`);
  }
}

/**
 * Later spreads win: the row's own signing time gives way to `later`, and `changes` may replace
 * that again, as `{ signedAt: 1 }` does for a stale row. The signature is made over the merged
 * row, so a forgery has to be spread on afterwards.
 */
function by<T extends object>({ keys }: Identity, row: T, changes?: Row) {
  return addSignatureToObject({ ...row, signedAt: later, ...changes }, keys.secretKey);
}

test("the group's row is an Admin's to change, and its founder the founder's", async () => {
  const row = (await Groups(group).get(groupId))!;
  // The same change is accepted from the founder and refused from an Owner, so rank alone doesn't
  // allow it.
  const handOver = { founderUserId: admin.userId };
  // The two rows by the owner and the admin share the signing time `later` but not the signature,
  // so neither is newer and the write is refused. A public role may equal the signer's role but
  // not exceed it: an Admin can set Admin, not Owner. The last case repeats the stranger's refused
  // row in a personal context, where it passes.
  await judge('Groups', 'groupId', [
    [row, row, OK],
    [row, by(admin, row, { publicRole: Admin }), OK],
    [row, by(founder, row, handOver), OK],
    [row, undefined, "the group row isn't deleted by sync"],
    [row, by(founder, row, { groupId: newid() }), 'the row names another group'],
    [
      row,
      by(founder, row, { publicKey: stranger.keys.publicKey }),
      "the row names other keys than the group's own",
    ],
    [row, by(founder, row, { signedAt: later + 0.5 }), 'invalid signed timestamp'],
    [row, by(founder, row, { signedAt: 1 }), STALE],
    [by(owner, row), by(admin, row), 'conflicting signatures at the same signed timestamp'],
    [row, { ...by(founder, row), name: 'Forged' }, UNCOUNTED],
    [row, by(stranger, row), UNCOUNTED],
    [row, by(owner, row, handOver), 'only the founder can name a new founder'],
    [row, by(writer, row), `${writer.userId} isn't an Admin`],
    [row, by(admin, row, { publicRole: Owner }), "public role exceeds the signer's role"],
    [row, by(stranger, row), OK, { dataContext: founder.personal }],
  ]);
});

test('a membership reaches no higher than its signer, and is never just deleted', async () => {
  const grant = (signer: Identity, member: Identity, role: GroupMemberRole, changes?: object) =>
    signedMembership(groupId, signer, member, role, { signedAt: later, ...changes });
  const tooHigh = `${admin.userId} (Admin) can't set this membership`;
  // A second membership row for the writer under another id, needed to tell a duplicate from the
  // member's last row.
  const twin = grant(admin, writer, Writer, { groupMemberId: newid() });
  const notDeleted = 'memberships are removed by a signed delete';
  // An Admin can't lower an Owner to Reader, so the role on record limits the signer as well as
  // the new role. A plain delete passes while another row for the same member remains: `twin` in
  // `retainedRows`, or the writer's row that the group holds. Naming that row in
  // `deletedRecordIds` takes the remaining one away, and the delete is refused. The stale twin has
  // no stored row of its own, so its signing time is compared with the member's other row.
  await judge('GroupMembers', 'groupMemberId', [
    [undefined, grant(admin, stranger, Admin), OK],
    [writersRow, grant(admin, writer, None, { deleted: true }), OK],
    [undefined, grant(admin, stranger, Owner), tooHigh],
    [ownersRow, grant(admin, owner, Reader), tooHigh],
    [
      undefined,
      grant(writer, stranger, Reader),
      `${writer.userId} (Writer) can't set this membership`,
    ],
    [undefined, grant(stranger, stranger, Reader), UNCOUNTED],
    [undefined, grant(owner, founder, None), "only the founder writes the founder's row"],
    [
      undefined,
      grant(founder, stranger, Founder, { groupId: newid() }),
      'the row names another group',
    ],
    [writersRow, by(founder, writersRow, { userId: newid() }), 'membership identity cannot change'],
    [undefined, by(founder, twin, { signedAt: 1 }), STALE],
    [writersRow, undefined, notDeleted],
    [writersRow, undefined, OK, { retainedRows: [twin] }],
    [twin, undefined, OK],
    [twin, undefined, notDeleted, { deletedRecordIds: [writersRow.groupMemberId] }],
  ]);
  // The same rule must hold for a write through the table itself, where the message keeps the
  // prefix that `judge` strips.
  await assert.rejects(GroupMembers(group).save(grant(admin, stranger, Owner)), {
    message: `Write not authorized: GroupMembers: ${tooHigh}`,
  });
});

test('a Writer adds and describes packages, an Admin decides what runs', async () => {
  // Signed at 1, so that the cases below can sign at 2 or at `later` and still be newer.
  const row = by(writer, packageRow({ signedContextId: groupId }), { signedAt: 1 });
  const selected = { activePackageVersionId: newid() };
  const adminOnly = "only an Admin can change a package's settings or select a version";
  // Keep the order of the last three cases. The first case accepts `row` with nothing stored, but
  // after the accepted delete the same write is stale, and a signing time of 2 is enough to pass.
  // The deleted row's time is what counts, not the `later` of versions accepted further up. The
  // disabled package shows that a Writer can't switch one on again by leaving the setting out.
  await judge('Packages', 'packageId', [
    [undefined, row, OK],
    [row, by(writer, row, { description: 'Better' }), OK],
    [row, by(writer, row, { name: { text: 'List' } }), 'name and description are texts'],
    [row, by(admin, row, selected), OK],
    [row, by(writer, row, selected), adminOnly],
    [undefined, by(writer, row, selected), adminOnly],
    [{ ...row, disabled: true }, by(writer, row), adminOnly],
    [undefined, by(reader, row), 'only a Writer can add a package'],
    [
      row,
      by(admin, row, { signedContextId: newid() }),
      'signature is for another context or has no context',
    ],
    [row, undefined, OK],
    [undefined, row, STALE],
    [undefined, by(writer, row, { signedAt: 2 }), OK],
  ]);

  const core = { ...row, packageId: orvelCorePackageId };
  // The core package counts by the core publisher's key, although the writer's signature came
  // along with the copied row. An Admin's signature alone doesn't do for that package id, and
  // elsewhere it must be made for this group.
  const rows = [
    by(admin, row),
    { ...core, publishPublicKey: corePublisherKeys.publicKey },
    row,
    by(admin, row, { signedContextId: newid() }),
    by(admin, core),
  ];
  const verdicts = await Promise.all(rows.map((each) => isPackageRowAdminSigned(each, group)));
  assert.deepEqual(verdicts, [true, true, false, false, false]);
});

test('a release needs an Admin or the core publisher, a dev version a Writer', async () => {
  const release = by(admin, packageVersionRow({ signedContextId: groupId }), { signedAt: 1 });
  const dev = { versionTag: 'dev' };
  // Signs as the package's author with the core publisher's key. That is accepted for a stable
  // version of the core package, but neither for a dev version nor for another package id.
  const ofCore = (versionTag: string, packageId = orvelCorePackageId) => {
    const row = packageVersionRow({
      packageId,
      versionTag,
      signedContextId: groupId,
    });
    return {
      ...row,
      signature: '',
      packageAuthorSignature: signPackageAuthor(row, corePublisherKeys.secretKey),
    };
  };
  // Changing the version to 9.0.0 after signing breaks the author's signature. As with packages,
  // the last two cases belong together: once the release is deleted, the same signed row can't
  // bring it back.
  await judge('PackageVersions', 'packageVersionId', [
    [undefined, release, OK],
    [undefined, by(writer, release, dev), OK],
    [undefined, by(reader, release, dev), 'only a Writer can add a dev version'],
    [undefined, by(writer, release), 'only an Admin can release a version'],
    [release, by(admin, release, dev), 'a release never becomes a dev version again'],
    [undefined, ofCore('stable'), OK],
    [undefined, { ...ofCore('stable'), version: '9.0.0' }, UNCOUNTED],
    [undefined, ofCore('dev'), UNCOUNTED],
    [undefined, ofCore('stable', newid()), UNCOUNTED],
    [release, undefined, OK],
    [undefined, release, STALE],
  ]);
});

test('only its user changes a signed profile, and nobody plants anchors on it', async () => {
  const { user } = writer;
  const { signature: _signature, ...unsigned } = user;
  // The anchors are added after the profile was signed, and their own signature is made up.
  const planted: Row = { ...user, anchors: [anchorAt('thief')], anchorsSignature: 'none' };
  await judge('Users', 'userId', [
    [unsigned, user, OK],
    [unsigned, undefined, OK],
    [user, planted, OK],
    [user, user, 'the row names another user', { recordId: newid() }],
    [user, { ...user, name: 'Forged' }, "the profile isn't signed by its own key"],
    [user, rotated(writer).user, 'Key change is not confirmed by the anchors on record'],
    [user, unsigned, "an unsigned profile can't replace a signed one"],
    [user, undefined, "a signed profile isn't deleted"],
  ]);
  // The planted row was accepted, yet the check took the foreign anchors off the very object it
  // was given. Callers therefore have to store that object, not a copy made before the check.
  assert.deepEqual(planted, user);
  await Users(group).save(user);
  await assert.rejects(Users(group).delete(user.userId), /a signed profile isn't deleted/);
});

test('a group takes the profile of the key that it goes by, whatever other key we know of that user', async () => {
  for (const whoWeKnow of ['since rotated', 'recovered'] as const) {
    const member = newIdentity();
    await addMember(group, member, Admin);
    const next = rotated(member);
    // Both variants give a key that is neither the member's nor the next one. The first lies one
    // rotation beyond `next`; the second is a new identity that shares nothing but the user id.
    const known = whoWeKnow === 'recovered' ? newIdentity('', member.userId) : rotated(next);
    // This goes into the founder's personal context, so the group's own record of the member stays
    // as it was.
    await Users(founder.personal).save({ ...known.user });
    // Without it, what they have signed under that key would count on every device but ours.
    await judge('Users', 'userId', [[member.user, { ...next.user }, OK]]);
  }
});

test('a device stays with the first owner who proved it', async () => {
  const deviceId = newid();
  const signatureBy = ({ keys }: Identity, statement: object) =>
    signObjectWithSecretKey(statement, keys.secretKey).signature;
  // `claimant` is the owner that the row names and `signer` the one whose key signs, so a
  // different signer makes a claim that doesn't verify.
  const claim = (claimant: Identity, signer = claimant) => {
    const row = { deviceId, userId: claimant.userId };
    return { ...row, ownerSignature: signatureBy(signer, deviceOwnerStatement(row)) };
  };
  const place = { addresses: ['ws://127.0.0.1:1'], protocols: ['ws'], updatedAt: 1 };
  // The row is the reader's own claim whoever signs the place, so a refusal can only come from the
  // reachability signature.
  const placedBy = (signer: Identity) => {
    const signature = signatureBy(signer, deviceReachabilityStatement(deviceId, place));
    return { ...claim(reader), reachability: { ...place, signature } };
  };
  const sighting = { deviceId, userId: admin.userId };
  const taken = 'a device its owner signed for stays theirs';
  // Every case is about one device, and the order matters. A bare sighting that names the admin
  // binds nobody, so the reader can still claim the device. Once that claim is accepted, the
  // admin's is refused even with no stored row, because the first proven owner is remembered. The
  // reader's own unsigned row can't replace the claim either.
  await judge('Devices', 'deviceId', [
    [undefined, sighting, OK],
    [sighting, undefined, OK],
    [undefined, sighting, 'the row names another device', { recordId: newid() }],
    [sighting, claim(reader, admin), "the ownership claim doesn't verify"],
    [sighting, claim(reader), OK],
    [undefined, claim(admin), taken],
    [claim(reader), { deviceId, userId: reader.userId }, taken],
    [claim(reader), undefined, "a device its owner signed for isn't deleted"],
    [claim(reader), placedBy(reader), OK],
    [claim(reader), placedBy(admin), "reachability isn't signed by the device's owner"],
  ]);
});

test('a group takes group settings only', async () => {
  // The rows carry a scope and no name, as the verdict turns on the scope alone.
  await judge('PersistentVars', 'name', [
    [undefined, { scope: 'group' }, OK],
    [{ scope: 'group' }, undefined, OK],
    [undefined, { scope: 'user' }, 'personal and device settings do not belong in a group'],
  ]);
});

test("no definition weakens a signed table, or takes another table's place", async () => {
  // The record's name and version are taken from the merged metadata, so a change made there shows
  // in both places.
  const recordOf = (base: ITableMetaData, changes?: Partial<ITableMetaData>) => {
    const metaData = { ...base, ...changes };
    const versionNumber = metaData.versionNumber ?? 0;
    return {
      tableId: metaData.tableId!,
      name: getFullTableName(metaData),
      metaData,
      versionNumber,
    };
  };
  const votes = votesDefinition(['poll']);
  const signed = recordOf(votes);
  // The same table without its signing settings, for trying the step from unsigned to signed and
  // back.
  const plain = recordOf(votes, {
    signedBy: undefined,
    signedKey: undefined,
    fields: votes.fields.slice(0, 4),
  });
  const notes = recordOf(notesMetaData(), { name: 'Memos', tableId: newid() });
  // This one has to be saved: the case alias "MEMOS" is refused without `retainedRows`, so the
  // check must find "Memos" in the group. The signed definition isn't saved and is passed in
  // `retainedRows` instead.
  await TableDefinitions(group).save(notes);
  const alias = (base: ITableMetaData) =>
    recordOf(base, { name: base.name.toUpperCase(), tableId: newid() });
  const neverDeleted = "a signed table's definition can't be deleted";
  const neverChanged = "a table is signed from its first version or never; signedBy can't change";
  // Marking a definition as deleted is judged like deleting it: fine for the notes, refused for
  // the signed table. An unsigned definition with a new table id is refused too when a signed one
  // of the same name is retained, so a fresh id is no way around the rule.
  await judge('TableDefinitions', 'tableId', [
    [signed, recordOf(votes, { versionNumber: 2 }), OK],
    [notes, undefined, OK],
    [notes, { ...notes, deleted: new Date() }, OK],
    [signed, undefined, neverDeleted],
    [undefined, { ...signed, deleted: new Date() }, neverDeleted],
    [signed, recordOf(votes, { name: 'VOTES' }), "a signed table's identity can't change"],
    [undefined, recordOf(votes, { fields: [] }), 'Error: Missing table fields'],
    [
      undefined,
      alias(plain.metaData),
      "a signed table can't have a case alias",
      { retainedRows: [signed] },
    ],
    [undefined, alias(notes.metaData), "a table can't have a case alias"],
    [plain, signed, neverChanged],
    [
      undefined,
      recordOf(plain.metaData, { tableId: newid() }),
      neverChanged,
      { retainedRows: [signed] },
    ],
    [signed, recordOf(votes, { signedKey: [] }), "a signed table's signedKey can't change"],
    [
      recordOf(votes, { primaryKeyName: 'poll' }),
      signed,
      "a signed table's primary key can't change",
    ],
  ]);
});

test('an owner-signed row counts only in its stored form, under its id, from its owner', async () => {
  const votes = votesTable(group, ['poll']);
  const { tableName, metaData } = votes;
  const check = tableWriteCheckFor(metaData);
  // An equal copy of the metadata gives the very same check, so checks are shared by content and
  // not by object. The end of the test shows that another `signedKey` gives another check.
  assert.equal(tableWriteCheckFor({ ...metaData }), check);
  // The note is given as a number on purpose. Saving brings it into its stored form before
  // signing, and a row signed with the raw 5 is refused below.
  const own = await votes.save({ voter: founder.userId, poll: 'lunch', note: 5, at: new Date() });
  // The id is derived from the owner and the key fields, so it has to be worked out anew for each
  // voter. The other fields keep the stored form that `own` already has.
  const voteOf = ({ userId }: Identity) => ({
    ...own,
    voter: userId,
    voteId: signedRowId('Votes', userId, ['lunch']),
  });
  const row = by(writer, voteOf(writer));
  // The lone surrogate is put in after signing, yet the refusal names the field, so the form is
  // checked before the signature. Changing the poll to "dinner" and signing again fails as well,
  // because the id still belongs to "lunch". An Admin can't sign for the writer, and a Reader's
  // own vote, correctly signed and numbered, fails by role.
  await judge(tableName, 'voteId', [
    [undefined, await votes.get(String(own.voteId)), OK],
    [row, row, OK],
    [row, undefined, "rows in a signed table aren't deleted"],
    [undefined, by(writer, row, { voter: 'me' }), `"voter" must name the row's owner`],
    [undefined, row, "the row's id isn't the record's", { recordId: newid() }],
    [own, by(writer, row, { voteId: own.voteId }), 'the row on record belongs to another member'],
    [undefined, by(writer, row, { signedAt: undefined }), 'the row has no signing time'],
    [
      undefined,
      by(writer, row, { signedTableId: newid() }),
      'signature is for another context or table',
    ],
    [row, by(writer, row, { signedAt: 1 }), STALE],
    [undefined, by(writer, row, { note: 5 }), 'the signed row differs from its stored form'],
    [
      undefined,
      { ...row, poll: '\ud800' },
      `the row doesn't fit the table: Error: Field "poll" must contain well-formed Unicode`,
    ],
    [
      undefined,
      by(writer, row, { signedIdSeed: 'x' }),
      "the row's id can't be checked: Error: a row with key fields has no id seed",
    ],
    [
      undefined,
      by(writer, row, { poll: 'dinner' }),
      "the row's id isn't derived from its owner and key",
    ],
    [undefined, by(admin, row), `signed by ${admin.userId}, not by its owner ${writer.userId}`],
    [undefined, by(reader, voteOf(reader)), `${reader.userId} isn't a Writer in the group`],
  ]);
  assert.notEqual(tableWriteCheckFor({ ...metaData, signedKey: [] }), check);
  // A table without signing settings has no such check at all.
  assert.equal(tableWriteCheckFor(notesMetaData()), undefined);
});
