/*
 * Checks, through the shared argument validation, that createGroupInvite accepts just the two
 * listed values for uses, or none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newid } from '../../util/ids';
import { checkToolArguments } from '../provider/tool-arguments';
import { getInvitesContractDefinition } from './invites';

test('a group invite is for one use or for any number, and nothing between', () => {
  const { name, inputFields } = getInvitesContractDefinition().tools.find(
    (tool) => tool.name === 'createGroupInvite',
  )!;
  const check = (uses: unknown) =>
    checkToolArguments(inputFields, { groupId: newid(), uses }, name);
  // Undefined has to come back as undefined: validation fills in no default.
  for (const uses of [1, 'unlimited', undefined]) assert.equal(check(uses).uses, uses);
  // The string '1' is refused too, so the number is not matched loosely.
  for (const uses of [2, 0, '1']) assert.throws(() => check(uses), /validation failed .*: uses: /);
});
