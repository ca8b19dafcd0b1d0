/*
 * Gives the actions on groups, files, variables, keys and the local database that the tests cut
 * short. An action makes its call on a device, and isDone reads that device's tables where there
 * is something to see. Some are prepared by others: a group is put away before it is restored, and
 * a variable is set before the key is replaced. Where a look is not enough, prove uses the result
 * or asks further devices.
 */
import assert from 'node:assert/strict';
import { issueGroupLink } from '../../../orvel-device/invites/links';
import { decryptData } from '../../../sdk/crypto/boxes';
import { getGroupAuthority } from '../../../sdk/data/authority/authority';
import { Files } from '../../../sdk/data/files/files-table';
import { Groups } from '../../../sdk/data/groups/groups';
import { createGroup, removeGroup, restoreGroup } from '../../../sdk/data/groups/lifecycle';
import { PersistentVars } from '../../../sdk/data/settings/persistent-vars-table';
import { GroupMemberRole } from '../../../sdk/system/levels';
import type { Device } from '../last-word/device';
import type { Action } from './action';
import { desk, phone } from './steps';

export const founding: Action = {
  by: phone,
  act: (_team, device) => device.run(() => createGroup(device.person.userContext, { name: 'New' })),
  // Any listed group counts, as this person has none before. That a repeat has not made a second
  // one is left to prove.
  isDone: async (_team, device) => (await listed(device)).length > 0,
  /** Whoever sees it in the list can invite others to it, and there is only one. */
  prove: async (team) => {
    const device = phone(team);
    const [group, ...others] = await listed(device);
    assert.deepEqual([group?.name, others], ['New', []]);
    const { groupId } = group!;
    const { inviteContext: context, person } = device;
    const terms = { groupId, role: GroupMemberRole.Admin, mode: 'open', uses: 1 } as const;
    await device.run(() => issueGroupLink(context, terms));
    // The list comes from the personal tables. The authority is asked as well, so a group that is
    // listed but lacks its founder's role or its own row fails.
    const authority = await device.run(() => getGroupAuthority(person.userContext, groupId));
    assert.equal(authority.roles.get(person.userId), GroupMemberRole.Founder);
    assert.ok(authority.group, 'the group lacks its own row');
  },
};

export const puttingAGroupAway: Action = {
  by: desk,
  act: ({ groupId }, device) => device.run(() => removeGroup(device.person.userContext, groupId)),
  isDone: async (_team, device) => (await listed(device)).length === 0,
};

export const restoringAGroup: Action = {
  by: desk,
  // Runs before the cut is set, so the group is put away completely.
  prepare: (team) => puttingAGroupAway.act(team, desk(team)),
  act: ({ groupId }, device) => device.run(() => restoreGroup(device.person.userContext, groupId)),
  isDone: async (_team, device) => (await listed(device)).length === 1,
};

export const savingAFile: Action = {
  by: desk,
  act: (_team, device) =>
    device.run(() => Files(device.person.personal).saveFile({ name: 'thesis' }, 'years of work')),
  isDone: async (_team, device) => (await filesOn(device)).length > 0,
  prove: async (team) => {
    // A repeat may have left more than one file, and each needs its full contents. Missing
    // contents read as empty text, which fails the comparison.
    for (const { fileId } of await filesOn(desk(team))) {
      const contents = await Files(desk(team).person.personal).getFileContents(fileId);
      assert.equal(Buffer.from(contents ?? []).toString(), 'years of work');
    }
  },
};

/** The keychain has the new one already. Whatever the old one had sealed opens with it in the end. */
export const replacingTheKey: Action = {
  by: desk,
  isLocal: true,
  // Gives the old key something to have sealed, which prove then opens with the new one.
  prepare: (team) => settingAVariable.act(team, desk(team)),
  act: (_team, device) => device.rotate(),
  // Compared as objects: the device is done once it holds the very identity that its human has
  // now.
  isDone: async (_team, { human, identity }) => identity === human.identity,
  prove: async (team) => {
    // The person's other devices have to catch up with the new key before they are asked.
    await team.comeToRest();
    for (const device of team.humans[0]!.devices) {
      const row = await PersistentVars(device.person.personal).findOne({ name: 'token' });
      const sealed = String(row?.value.value);
      assert.equal(decryptData(sealed, device.identity.keys.secretKey), 'secret', device.name);
    }
    // Asks the whole team, not just this person's devices, as the founder's role has to hold for
    // the others too.
    for (const device of team.devices) {
      const role = await team.roleOf(device, team.humans[0]!);
      assert.equal(role, GroupMemberRole.Founder, device.name);
    }
  },
};

export const settingAVariable: Action = {
  by: desk,
  act: (_team, device) => {
    const form = { persistentVarId: '', name: 'token', scope: 'user', isSecret: true } as const;
    const variables = PersistentVars(device.person.personal);
    // Stored sealed because it is secret, and replacingTheKey relies on that.
    return device.run(() => variables.save({ ...form, value: { value: 'secret' } }));
  },
  isDone: async (_team, device) =>
    !!(await PersistentVars(device.person.personal).findOne({ name: 'token' })),
};

/** "Delete Local Database". The other device fills it again. */
export const deletingADatabase: Action = {
  by: desk,
  isLocal: true,
  // Brought to rest before the deletion, so that the laptop has the variable and the file and can
  // give them back.
  prepare: async (team) => {
    await settingAVariable.act(team, desk(team));
    await savingAFile.act(team, desk(team));
    await team.comeToRest();
  },
  act: ({ humans: [human] }, device) => {
    // The second of the person's devices, named as the peer that holds the data, so this action
    // needs a person with two.
    const laptop = human!.devices[1]!;
    return device.run(() =>
      device.personal.sync.deleteLocalDatabase([laptop.personal.asPeerOf(device.personal)]),
    );
  },
  isDone: async () => true, // it shows nowhere
  // Since isDone is true in any case, play does not repeat the act, and it is repeated here.
  // Afterwards both devices must have everything exactly once: one file, one group and the
  // person's own profile with its anchor.
  prove: async (team) => {
    await team.comeToRest();
    await deletingADatabase.act(team, desk(team)); // refused if a change would be lost
    await team.comeToRest();
    for (const device of team.humans[0]!.devices) {
      assert.ok(await settingAVariable.isDone(team, device), device.name);
      assert.equal((await filesOn(device)).length, 1, device.name);
      assert.equal((await listed(device)).length, 1, device.name);
      const me = await device.person.userContext.getMe();
      assert.deepEqual([me?.name, me?.anchors?.length], ['Ann', 1], device.name);
    }
  },
};

/**
 * Leaves out the groups that were put away, which is how puttingAGroupAway and restoringAGroup
 * tell whether they are done.
 */
function listed({ person: { personal } }: Device) {
  return Groups(personal).list({ disabled: { $ne: true } });
}

/**
 * Looks by the name that savingAFile uses, so other files do not count.
 */
function filesOn({ person: { personal } }: Device) {
  return Files(personal).list({ name: 'thesis' });
}
