/*
 * Covers catalog patches on a stored tool, the level that a tool record resolves to, and the
 * decision between user, tool and delegate levels. The first test needs a store, since it proves
 * what is left in the row after an update; the other two call plain functions with tables of
 * numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testUserContext } from '../../../test/support/user-context';
import { legacyCatalogToolId } from '../../system/tool-catalog-migrations';
import { newid } from '../../util/ids';
import { decideToolAccess, recordAccessLevel } from './tool-access';
import { type Tool, Tools, toolCatalogPatch } from './tools';

/**
 * Starts with a reason and a level of 40: the patch must clear the first and leave the second
 * alone.
 */
const row: Tool = {
  toolId: legacyCatalogToolId,
  name: 'list',
  usageDescription: 'Lists jobs',
  inputSchema: { type: 'simple', fields: [{ name: 'limit', type: 'number' }] },
  outputSchema: { type: 'none', fields: [] },
  code: '',
  accessLevel: 40,
  catalogState: 'quarantined',
  catalogReason: 'unknown target',
};

test('a catalog patch writes the columns it names and leaves the others', async () => {
  const tools = Tools((await testUserContext()).userDataContext);
  const { toolId } = await tools.save(row);
  await tools.update(
    toolCatalogPatch({ toolId, catalogState: 'resolved', catalogReason: undefined }),
  );
  const { catalogReason: _, ...kept } = row;
  // The JSON round trip drops members that are undefined, which a strict `deepEqual` would count
  // as a difference.
  const stored = JSON.parse(JSON.stringify(await tools.get(toolId)));
  assert.deepEqual(stored, { ...kept, catalogState: 'resolved' });

  assert.throws(() => toolCatalogPatch({ toolId, code: 'x' }), {
    message: 'Tool catalog patches cannot write code',
  });
  await assert.rejects(tools.save({ ...row, toolId: `${newid()}0` }), /Invalid tool ID/);
  await assert.rejects(tools.save({ ...row, contractId: 'x' }), /Invalid catalog contract ID/);
});

test('a missing or malformed level closes a tool, unless it only passes authority on', () => {
  // A level that is given decides even when malformed: 45.5 ends at 100 in spite of 'preserve',
  // which counts only when no level is given.
  const cases: [Parameters<typeof recordAccessLevel>[0], number][] = [
    [undefined, 100],
    [{ authorityPropagation: 'cap' }, 100],
    [{ authorityPropagation: 'preserve' }, 0],
    [{ authorityPropagation: 'preserve', accessLevel: 45.5 }, 100],
    [{ accessLevel: 150 }, 100],
    [{ accessLevel: -5 }, 0],
  ];
  for (const [tool, level] of cases) assert.equal(recordAccessLevel(tool), level);
});

test("the user's level denies, and the delegate's asks for approval", () => {
  const decide = (userAccessLevel: number, delegateAccessLevel?: number) =>
    decideToolAccess({ userAccessLevel, toolAccessLevel: 30, delegateAccessLevel });
  assert.deepEqual([decide(30), decide(30, 30)], [{ kind: 'allow' }, { kind: 'allow' }]);
  // Both limits lie below 30 here. The user's is compared first, so the answer is a denial and not
  // a request for approval.
  assert.deepEqual(decide(20, 0), {
    kind: 'deny',
    reason: 'Tool requires Reader+ (30), but the current user has Reader (20).',
  });
  assert.deepEqual(decide(100, 0), {
    kind: 'approval_required',
    reason: 'Tool requires Reader+ (30), above the delegated ceiling None (0).',
  });
});
