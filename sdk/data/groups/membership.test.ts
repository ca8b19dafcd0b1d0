/*
 * Feeds isBackUnheard a table of histories, each listing one member's signed versions from
 * earliest to latest, together with the time in otherAdminSince, and compares the answer with the
 * expected one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GroupMemberRole } from '../../system/levels';
import { isBackUnheard } from './membership';

const { Admin, None, Reader, Writer } = GroupMemberRole;

test('whoever was made an Admin again is out if that was done unheard, and not if their return never came here', () => {
  const otherAdminSince = 50_000;
  const said = (role: GroupMemberRole, signedAt: number, deleted?: boolean) => ({
    ...{ role, signedAt, deleted },
    signingKey: 'Ann',
  });
  const removal = said(None, 20_000, true);
  // Signed at 51_000, just after otherAdminSince. The first and third histories differ only in
  // whether this version has deleted undefined or false, and that alone turns the expected answer
  // from true to false.
  const raised = (deleted?: boolean) => said(Admin, otherAdminSince + 1000, deleted);
  for (const [isOut, versions] of [
    [true, [said(Reader, 1), removal, raised()]],
    [false, [said(Reader, 1), removal, said(Reader, 30_000, false), raised(false)]],
    [false, [said(Reader, 1), removal, raised(false)]],
    // Meanwhile she had invited them, in vain.
    [false, [removal, said(Admin, 30_000, false), said(Writer, 30_001, true), raised(false)]],
    // That tells of an earlier removal.
    [true, [said(Reader, 10_000, false), removal, raised(false)]],
  ] as const) {
    assert.equal(isBackUnheard(versions, [otherAdminSince]), isOut, JSON.stringify(versions));
  }
});
