/*
 * Runs admitToolRun against groups built by the people helpers and checks the level it grants, the
 * message it refuses with, and how delegateAccessLevel moves along a chain of runs. The people,
 * groups and contexts are made once while the module loads, and the tests read them without
 * changing them. A case pairs a tool's policy with a call context, and admit turns both into a
 * tool entry and a call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callOf, definitionOf } from '../../../test/support/contracts';
import { addMember, foundGroup, newIdentity, openPerson } from '../../../test/support/people';
import { GroupMemberRole } from '../../system/levels';
import { newid } from '../../util/ids';
import type { ContractCall, ContractCallContext, ContractToolEntry } from '../types';
import { admitToolRun } from './dispatch-authority';

const founder = await openPerson('Founder', { isSingleton: true });
const group = await foundGroup(founder);
const admin = newIdentity('Admin');
await addMember(group, admin, GroupMemberRole.Admin);

/**
 * Without a callerUserId the actor falls back to localUserId, here the founder.
 */
const asFounder = { localUserId: founder.userId, dataContext: group };
/**
 * The device still belongs to the founder, but callerUserId takes precedence, so the level looked
 * up is the admin's.
 */
const asAdmin = { ...asFounder, callerUserId: admin.userId };
/** The store of a group in which this device's user has no role any more. */
const formerGroup = await foundGroup(await openPerson('Other'));
const asFormerMember = { localUserId: founder.userId, dataContext: formerGroup };

type Policy = Omit<ContractToolEntry['tool'], 'name'>;

function admit(policy: Policy, context: ContractCallContext, members?: Partial<ContractCall>) {
  // Admission reads the tool's declaration and does not run toolFn, so an empty one will do.
  const entry = { tool: { name: 't', ...policy }, toolFn() {} };
  return admitToolRun(entry, callOf(definitionOf(), 'tool t run', members), context);
}

test("a run is admitted at the actor's own level in the store", async () => {
  const inGroup = { dataContextId: group.dataContextId };
  // Contexts without a dataContext have the role looked up by id instead: the call's dataContextId
  // if it names one, otherwise the local user's own id. The former member has no role, yet is
  // lifted to Reader (20) as the user of this device.
  const cases: [Policy, ContractCallContext, level: number, Partial<ContractCall>?][] = [
    [{ accessLevel: 0 }, {}, 0],
    [{}, asFounder, 100],
    [{}, { localUserId: founder.userId }, 100],
    [{ accessLevel: 60 }, asAdmin, 60],
    [{ accessLevel: 60 }, { callerUserId: admin.userId }, 60, inGroup],
    [{ authorityPropagation: 'preserve' }, asAdmin, 60, inGroup],
    [{ accessLevel: 20 }, asFormerMember, 20],
  ];
  for (const [policy, context, level, members] of cases) {
    assert.equal((await admit(policy, context, members)).userAccessLevel, level);
  }
});

test('a run is refused reason by reason', async () => {
  const strict = { authorityPropagation: 'preserve' } as const;
  const unknown = "Permission denied: missing caller identity or trusted context for tool 't'";
  // The carried authority of 100 does not help the admin, because the level found in the store
  // (60) replaces it. The former member's lift to Reader is lost as soon as a package or another
  // device is named as caller, which leaves None.
  const cases: [Policy, ContractCallContext, message: string | RegExp, Partial<ContractCall>?][] = [
    [strict, asFounder, 'Cross-context action dispatch is denied', { dataContextId: 'other' }],
    [strict, asFounder, /^Strict delegated calls cannot target/, { targetDeviceId: 'other' }],
    [{ accessLevel: 20 }, { dataContext: group }, unknown],
    [strict, { localUserId: founder.userId }, unknown],
    [
      {},
      { ...asAdmin, authority: { userAccessLevel: 100 } },
      'Permission denied: Tool requires Self (100), but the current user has Admin (60).',
    ],
    [
      { accessLevel: 20 },
      { ...asAdmin, callerPublicKey: newIdentity().keys.publicKey },
      /the current user has None \(0\)/,
    ],
    [{ accessLevel: 40 }, asFormerMember, /the current user has Reader \(20\)/],
    [{ accessLevel: 20 }, { ...asFormerMember, callerPackageId: newid() }, /has None \(0\)/],
    [{ accessLevel: 20 }, { ...asFormerMember, callerDeviceId: newid() }, /has None \(0\)/],
  ];
  for (const [policy, context, message, members] of cases) {
    await assert.rejects(admit(policy, context, members), { message });
  }
});

test('along a strict chain the ceiling only falls, and a loose run ignores it', async () => {
  async function chain(isStrict: boolean, ...policies: Policy[]) {
    // The first principal names no calling tool, so the first strict run is held by the delegated
    // 60 alone.
    let authority = { userAccessLevel: 100, delegateAccessLevel: 60, strictActionScope: isStrict };
    for (const policy of policies) {
      // The principal returned by one run is the authority of the next, as when a tool calls
      // another tool.
      authority = { ...authority, ...(await admit(policy, { ...asFounder, authority })) };
    }
    return authority.delegateAccessLevel;
  }
  const [writerTool, adminTool] = [{ accessLevel: 40 }, { accessLevel: 60 }];
  const relay = { ...writerTool, authorityPropagation: 'preserve' } as const;
  const message =
    'Permission denied: strict delegation. Tool requires Admin (60), above the delegated ceiling Writer (40).';

  // The writer tool runs under min(100, 60) = 60 and leaves its own 40 as callingToolAccessLevel.
  // The next run is then capped at 40, below the 60 that the admin tool needs.
  await assert.rejects(chain(true, writerTool, adminTool), { message });
  // A relay that preserves authority adds no cap of its own, but it cannot undo the 40 already
  // taken over from the writer tool.
  await assert.rejects(chain(true, writerTool, relay, adminTool), { message });
  // With the relay first, its level of 40 is not counted as a cap, so the ceiling stays 60 and the
  // admin tool passes.
  assert.equal(await chain(true, relay, adminTool), 60);
  // The second tool declares no level and so requires Self (100). It passes on the founder's own
  // 100, although the delegated level carried along is 60.
  assert.equal(await chain(false, writerTool, {}), 60);
});
