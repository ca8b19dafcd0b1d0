// Ann on two devices and Bob on one, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { Locator } from 'playwright-core';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { type App, startApp } from '../support/app';
import { chooseFrom, openChoice } from '../support/choice-menus';
import { eventually } from '../support/eventually';
import { answerMessageBox, type BoxButton } from '../support/message-boxes';
import { reviewScreen } from '../support/page-checks';
import { newUser } from '../support/peers';
import type { GroupsHost } from './host';

type Person = App<GroupsHost>;

/**
 * Makes a new account unless one is passed. Ann's two devices are one person because both get the
 * same account.
 */
const start = (name: string, user = newUser()) =>
  startApp<GroupsHost>({ name, user, entry: 'test/groups/host.ts' });
const annsAccount = newUser();
const [ann, laptop, bob] = await Promise.all([
  start('Ann Archer', annsAccount),
  start('Ann Archer', annsAccount),
  start('Bob Baker'),
]);
after(() => Promise.all([ann, laptop, bob].map((person) => person.stop())));
const annsAddress = await ann.host.call('address');
await laptop.host.call('connect', annsAddress);

/**
 * Set by the first test and used by the later ones, so none of those can run alone. The default in
 * openGroup is evaluated at each call and therefore sees the value.
 */
let groupId: string;

/**
 * Exact, since Playwright otherwise matches part of a name in any case: 'Role' would also find a
 * button called 'Member role: '.
 */
const find = ({ page }: Person, role: Parameters<Person['page']['getByRole']>[0], name: string) =>
  page.getByRole(role, { name, exact: true });
const memberRow = (person: Person, name: string) => find(person, 'group', name);
/**
 * Not exact on purpose: the name is matched in part, so the button is found whatever follows the
 * label.
 */
const roleOf = (person: Person, name: string) =>
  memberRow(person, name).getByRole('button', { name: 'Member role: ' });
const bobsRole = () => roleOf(ann, 'Bob Baker');
const untilShown = (role: Locator, label: string) =>
  eventually(async () => assert.equal(await role.textContent(), label));

/** Answers the text of the question or alert that the action brings up. */
async function dialogOf({ page }: Person, action: () => Promise<unknown>, button?: BoxButton) {
  // The action has to resolve while the box is still open, because the box is answered only
  // afterwards.
  await action();
  return answerMessageBox(page, button);
}

/**
 * Goes by way of the list and waits for its text, so that a group already on the screen is left
 * and entered again.
 */
async function openGroup(person: Person, tab: string, id = groupId): Promise<void> {
  await person.goTo('identity/groups');
  await person.see('Shared spaces, membership, and access');
  await person.goTo(`identity/groups/${id}`);
  await find(person, 'tab', tab).click();
}

/**
 * Ann makes the change, but the wait is on Bob's host. Steps on his screen can then count on the
 * new role having reached his device.
 */
async function setBobsRole(label: keyof typeof GroupMemberRole): Promise<void> {
  await openGroup(ann, 'Members');
  await chooseFrom(bobsRole(), label);
  await eventually(async () => {
    assert.equal(await bob.host.call('roleOf', groupId, bob.user.userId), GroupMemberRole[label]);
  });
}

async function acceptLink(person: Person, from: Person, button: string): Promise<void> {
  await person.host.call('openUrl', await from.field('Invite link').inputValue());
  await person.button(button).click();
}

test("a new group opens at once, and the founder's other device lists it", async () => {
  // The laptop opens its empty list before the group exists and is not navigated again, so the new
  // row has to arrive by itself.
  await laptop.goTo('identity/groups');
  await laptop.see('No groups yet');
  await ann.goTo('identity');
  await ann.link('Create group').click();
  assert.ok(await ann.button('Create').isDisabled());
  await reviewScreen(ann.page, 'groups-new');
  // The spaces around the name are to be dropped: the lists below show plain 'Choir'. Enter
  // submits the form in place of the button.
  await ann.field('Group name').fill('  Choir ');
  await ann.page.keyboard.press('Enter');

  await ann.see('Your role: Founder');
  await ann.see('No members in this group yet. Invite someone above.');
  // The path is 'identity/groups/' and the id, so splitting it at the slashes puts the id at index
  // 2.
  groupId = (await ann.page.evaluate<string>('OrvelUI.mainContentPath()')).split('/')[2]!;
  await ann.link('Back to groups').click();
  for (const person of [ann, laptop]) {
    await person.untilListed(['Choir | No description yet | 0 members']);
  }
  await ann.goTo(`identity/groups/${newid()}`);
  await ann.see('Group not found');
});

test('a contact is picked and invited, and is listed with the role that was offered', async () => {
  await bob.host.call('connect', annsAddress);
  await ann.link('Add person').click();
  await ann.see(/single use/);
  await acceptLink(bob, ann, 'Accept');
  await bob.see('Contact added.');

  await openGroup(ann, 'Members');
  // Her own name has that letter too.
  await ann.page.getByPlaceholder('Search contacts…').fill('a');
  const contacts = ann.page.getByRole('listbox', { name: 'Results' }).getByRole('option');
  // count() does not wait, so without this line it could see an empty list before the results are
  // drawn.
  await contacts.first().waitFor();
  assert.equal(await contacts.count(), 1);
  await contacts.filter({ hasText: 'Bob Baker' }).click();
  await ann.button('Invite contact').click();
  await ann.see('Invited 1. They will appear once they accept.');
  // A locator is looked up anew at each use, so this one serves both to await the mark and to
  // await its disappearance once Bob accepts.
  const invited = memberRow(ann, 'Bob Baker').getByText('Invited', { exact: true });
  await invited.waitFor();
  await bob.goTo('identity/activity');
  await bob.button('Groups 1').waitFor();
  await bob.button('Accept').click();
  await invited.waitFor({ state: 'detached' });

  await bob.button('Groups').click();
  // Ann chose no role when she invited him, so Writer is what the form offers by itself.
  await bob.untilListed(['Choir | No description yet | 2 members | Writer']);
  await untilShown(bobsRole(), 'Writer');
  await ann.see('Ann Archer (You)');
  const ownRow = memberRow(ann, 'Ann Archer');
  await ownRow.getByText('Founder', { exact: true }).waitFor();
  // Checked after the Founder label has appeared, as a count of zero would also hold for a row not
  // yet drawn. Ann gets no control over her own role or membership.
  assert.equal(await ownRow.getByRole('combobox').or(ownRow.getByRole('button')).count(), 0);
  await reviewScreen(ann.page, 'group-members');
  await memberRow(ann, 'Ann Archer').getByText('View').click();
  await ann.see('Your public identity and account-level services');
  await openGroup(ann, 'Members');
  // Bob matched this search field before he joined. Members are no longer offered, so the same
  // search now finds nobody.
  await ann.page.getByPlaceholder('Search contacts…').fill('bob');
  await ann.see('No results found');
});

test('a link is made with the chosen terms, which the form keeps', async () => {
  await ann.button('Share a link').click();
  await find(ann, 'combobox', 'Approval').selectOption('Anyone with the link joins');
  await find(ann, 'combobox', 'Expires in').selectOption('7 days');
  await reviewScreen(ann.page, 'group-link-form');
  await ann.button('Create link').click();
  await ann.see(/^Anyone with this link joins immediately/);
  await ann.see('1 pending group invite');
  // Bob is in the group already, so opening the link must tell him so rather than let him join
  // again.
  await bob.host.call('openUrl', await ann.field('Invite link').inputValue());
  await bob.see(/· you are already a member$/);
  await laptop.goTo('identity/activity');
  await laptop.see('Open · Reader');
  await laptop.goTo('identity/groups');
  await ann.button('Done').click();
  // The form is back after 'Done' with the earlier choice kept: 7 days × 86,400,000 ms =
  // 604,800,000 ms.
  assert.equal(await find(ann, 'combobox', 'Expires in').inputValue(), '604800000');
});

test('a Writer and a Reader manage nothing, and the host refuses their save', async () => {
  // The order matters: Bob ends as a Reader, which the checks after the loop and the keyboard test
  // that follows start from.
  for (const role of ['Writer', 'Reader'] as const) {
    await setBobsRole(role);
    await openGroup(bob, 'Members');
    await bob.see(`Your role: ${role}`);
    await bob.see(/only admins and owners can manage membership/);
    await bob.link('Founder: Ann Archer').waitFor();
    // These counts do not wait either. They come after the founder's link has shown up, so the
    // list of members is known to be drawn.
    assert.equal(await bob.page.getByRole('combobox').count(), 0);
    assert.equal(await roleOf(bob, 'Bob Baker').count(), 0);

    await bob.field('Group name').fill('Mine');
    // The form lets him type and press the button; the refusal comes from the host's write check,
    // whose message the alert passes on.
    const refusal = await dialogOf(bob, () => bob.button('Save Changes').click());
    assert.match(refusal, /^Save failed: Write not authorized: Groups: /);
    await find(bob, 'tab', 'Files').click();
    await bob.see(/total file size/);
  }
  await openGroup(bob, 'Members');
  await reviewScreen(bob.page, 'group-as-reader');
  await bob.button('Groups').click();
  await bob.untilListed(['Choir | No description yet | 2 members | Reader']);
});

test('somebody goes through the roles by keyboard, and gives only the one that they choose', async () => {
  await openGroup(ann, 'Members');
  const { keyboard } = ann.page;
  // Each press must move the real focus, not just a highlight. The first one opens the menu at
  // 'None', whatever the current role is, and the next ones go down from there.
  const goThrough = async (...names: string[]) => {
    for (const name of names) {
      await keyboard.press('ArrowDown');
      const choice = openChoice(bobsRole(), name);
      assert.ok(await choice.evaluate((element) => element === document.activeElement), name);
    }
  };
  await bobsRole().focus();
  await goThrough('None', 'Reader', 'Writer', 'Admin', 'Owner');
  // Walking over the roles as far as Owner must give none of them: after Escape the role is still
  // Reader. Focus has to return to the button, since the next presses follow without another focus
  // call.
  await keyboard.press('Escape');
  await untilShown(bobsRole(), 'Reader');
  await goThrough('None', 'Reader', 'Writer');
  await keyboard.press('Enter');
  await untilShown(bobsRole(), 'Writer');
});

test('an Admin can give no role above their own, and cannot lower that', async () => {
  await openGroup(bob, 'Members');
  // Bob's Members tab is open before the change, so his choices have to be updated in place.
  await setBobsRole('Admin'); // his open screen follows
  const offered = find(bob, 'combobox', 'Role').getByRole('option');
  // allTextContents() reads what is there at that moment, so it is repeated until the new role has
  // reached the form. The list for invitations stops at Bob's own role.
  await eventually(async () =>
    assert.deepEqual(await offered.allTextContents(), ['Reader', 'Writer', 'Admin']),
  );
  const ownRole = roleOf(bob, 'Bob Baker');
  await ownRole.click();
  // Unlike the invitation form, the menu of a member does show the higher role, but disabled.
  assert.ok(await openChoice(ownRole, 'Owner').isDisabled());
  const refusal = await dialogOf(bob, () => openChoice(ownRole, 'Writer').click());
  assert.match(refusal, /would end your own/);
  await untilShown(ownRole, 'Admin');
  const remove = () => memberRow(bob, 'Bob Baker').getByTitle('Remove member').click();
  // Cancelled, because the tests that follow need Bob as an Admin.
  assert.match(await dialogOf(bob, remove, 'Cancel'), /^Remove yourself from this group\?/);
});

test('those whom an Admin has let in stay when another takes that role away', async () => {
  // Sent through Bob's host, so that it is Bob, then an Admin, who signs Di's membership.
  const [di = ''] = await bob.host.call('addMembers', groupId, ['Di Dean']);
  await openGroup(ann, 'Members');
  await memberRow(ann, 'Di Dean').waitFor();
  await chooseFrom(bobsRole(), 'Writer');
  await eventually(async () => {
    const roles = [bob.user.userId, di].map((id) => ann.host.call('roleOf', groupId, id));
    // Both roles are compared in one attempt: Bob must already be a Writer while Di, whom he let
    // in, is still a Reader.
    assert.deepEqual(await Promise.all(roles), [GroupMemberRole.Writer, GroupMemberRole.Reader]);
  });
  // Puts the group back as it was, with two members and Bob as an Admin, which later lists and
  // edits expect.
  await dialogOf(ann, () => memberRow(ann, 'Di Dean').getByTitle('Remove member').click());
  await setBobsRole('Admin');
});

test("typed edits outlive a visit to another tab, and their save keeps another Admin's edit", async () => {
  await openGroup(bob, 'Info');
  // The editor would write this list in another form.
  await ann.host.call('editGroup', groupId, { description: '* old', iconClassName: 'bi-star' });
  const icon = bob.field('Icon Class Name:');
  // Bob's open form must have taken in Ann's edit before he types, or his save would start from
  // the older row.
  await eventually(async () => assert.equal(await icon.inputValue(), 'bi-star'));
  await ann.goTo('identity/groups');
  await ann.see(/^old$/);
  await openGroup(ann, 'Info');
  // Typed but not saved. The name has to survive the visit to the console logs below and go out
  // with her save after Bob's.
  await ann.field('Name:').fill('Chamber choir');
  await ann.goTo('console-logs');
  await ann.button('Identity').click();

  await bob.field('Description').fill('Sings_on (Mondays)');
  // Undo followed by redo must leave the description as it was typed, which the saved text
  // confirms later.
  for (const item of ['Undo', 'Redo']) {
    await bob.host.call('click', 'Edit');
    await bob.host.call('click', item);
  }
  await icon.fill('bi-music-note-beamed');
  await bob.button('Save Changes').click();
  // Ann may save only once Bob's edit has reached her host. If she saved earlier, nothing of his
  // would be there to overwrite, and the test would prove nothing.
  await eventually(async () => {
    assert.match((await ann.host.call('groupRow', groupId))!.description, /Mondays/);
  });

  await reviewScreen(ann.page, 'group-info');
  await ann.button('Save Changes').click();
  await ann.see('Sings_on (Mondays)');
  await bob.button('Groups').click();
  // One row shows both edits: the name from Ann and the description from Bob. The list drops the
  // marks, turning 'Sings_on (Mondays)' into 'Sings on Mondays'.
  await bob.untilListed(['Chamber choir | Sings on Mondays | 2 members | Admin']);
  assert.equal((await bob.host.call('groupRow', groupId))?.iconClassName, 'bi-music-note-beamed');
});

test('groups are searched by name and description', async () => {
  const allotmentId = await ann.host.call('createGroup', 'Allotment');
  await ann.host.call('editGroup', allotmentId, { description: 'Ask [Bob](orvel://user/1)' });
  await ann.button('Groups').click();
  const choir = 'Chamber choir | Sings on Mondays | 2 members | Founder';
  // The new group sorts before the choir, and of the link in its description only the label
  // remains.
  await ann.untilListed(['Allotment | Ask Bob | 1 member | Founder', choir]);
  await reviewScreen(ann.page, 'groups');
  // ' MONDAY ' finds 'Mondays': spaces around the words are ignored, and so is case, and part of a
  // word is enough.
  await find(ann, 'searchbox', 'Search groups').fill(' MONDAY ');
  await ann.untilListed([choir]);
  await find(ann, 'searchbox', 'Search groups').fill('none such');
  await ann.see('No matching groups');
});

test('a member whom only the contacts know is copied into the group, and is put out on a yes', async () => {
  await openGroup(ann, 'Members');
  // The last argument stores the profile in Ann's personal store alone. Bob can therefore show the
  // name 'Cy Cole' only after it has been copied into the group.
  await ann.host.call('addMembers', groupId, ['Cy Cole'], ann.user.userId);
  await memberRow(ann, 'Cy Cole').getByText('New User').waitFor();
  await openGroup(bob, 'Members');
  await memberRow(bob, 'Cy Cole').waitFor();

  const role = roleOf(ann, 'Cy Cole');
  const chooseNone = () => chooseFrom(role, 'None');
  const remove = () => memberRow(ann, 'Cy Cole').getByTitle('Remove member').click();
  // Choosing None and pressing the remove button ask the same question, and Cancel must leave the
  // role untouched in both cases.
  for (const putOut of [chooseNone, remove]) {
    assert.equal(await dialogOf(ann, putOut, 'Cancel'), 'Remove this member from the group?');
    await untilShown(role, 'Reader');
  }
  await dialogOf(ann, chooseNone);
  // Taking the role away leaves the row in the list, so that it can still be removed in a second
  // step.
  await untilShown(role, 'None');
  await dialogOf(ann, remove);
  await memberRow(bob, 'Cy Cole').waitFor({ state: 'detached' });
});

test('files are listed fifty to a page, and again after a lost link', async () => {
  const link = await ann.takeLink();
  await openGroup(ann, 'Files');
  await ann.see('No files here yet.');
  // The files are saved while the page is cut off. It then has to list them anew once the link is
  // back, without being told to.
  await link.cut();
  // One more than a page holds, so the second page has a single file.
  const names = Array.from({ length: 51 }, (_, index) => `Score ${index}.txt`);
  await ann.host.call('saveFiles', groupId, names);
  link.restore();
  // Each file has 1,536 bytes, which is 1.5 KiB, so 51 of them make 78,336 bytes or 76.5 KiB.
  await ann.see('51 files · 76.5 KiB total file size');
  await ann.see('Retention: 30 days (the default)');
  assert.equal(await ann.page.getByText('1.5 KiB · text/plain').count(), 50);

  await ann.button('Next').click();
  await ann.see('Page 2');
  assert.equal(await ann.page.getByText('1.5 KiB · text/plain').count(), 1);
  assert.ok(await ann.button('Next').isDisabled());
  await reviewScreen(ann.page, 'group-files');
  await ann.button('Refresh').click();
  await ann.see('Page 1');
});

test("a removed group leaves both of the user's devices, stays with the others, and comes back whole", async () => {
  await ann.button(/^Current group/).click();
  // Makes the group the current one first, so that removing it also has to switch the page to
  // another group.
  await ann.reloadBy(() => ann.button('Chamber choir').click());
  await openGroup(ann, 'Info');
  await ann.reloadBy(async () => {
    assert.equal(
      await dialogOf(ann, () => ann.button('Remove group').click()),
      'Remove Chamber choir from your groups on all your devices? Other members keep it, and you can restore it from Groups.',
    );
  });
  await ann.button('Current group: Personal').waitFor();
  // The laptop has stayed on its list since the link test, so the removal has to reach it there.
  for (const device of [ann, laptop]) await device.see('Removed groups (1)');
  await bob.button('Groups').click();
  await bob.untilListed(['Chamber choir | Sings on Mondays | 2 members | Admin']);

  for (const [tab, notice] of [
    ['Members', /^This group is removed/],
    ['Info', /^This group is removed/],
    ['Files', /^This group is disabled/],
  ] as const) {
    await openGroup(ann, tab);
    await ann.see(notice);
  }
  // A read through the page's own SDK, as a screen left open might send it. It must be refused,
  // and the line after it checks that neither this nor the visits to the tabs opened the group
  // again.
  const lateRead = `OrvelSDK.rpcServerCalls.tableMethodCall('${groupId}', 'Users', 'count')`;
  await assert.rejects(ann.page.evaluate(lateRead), /is removed/);
  assert.ok(!(await ann.host.call('groupIds')).includes(groupId), 'Looking has opened it again');

  await ann.button('Groups').click();
  await ann.page.getByText('Removed groups (1)').click();
  await reviewScreen(ann.page, 'groups-removed');
  await ann.button('Restore').click();
  await laptop.untilListed([
    'Allotment | Ask Bob | 1 member | Founder',
    'Chamber choir | Sings on Mondays | 2 members | Founder',
  ]);
  // The count of files is the same as before the removal, so restoring brings back the content and
  // not just the row.
  await openGroup(ann, 'Files');
  await ann.see(/^51 files/);
});

test("another Admin's names and icon neither cover nor widen the window", async () => {
  // Markup, a character that reverses the direction of text (U+202E), and 3,000 wide letters
  // without a place to break the line.
  const name = `<img src=x onerror=alert(1)>\u202e${'W'.repeat(3000)}`;
  // The second class is the one Bootstrap uses for a layer over the whole window. Only the icon
  // class may reach the element.
  const iconClassName = 'bi-bug modal-backdrop';
  await bob.host.call('editGroup', groupId, { name, description: name, iconClassName });
  await bob.host.call('addMembers', groupId, [name.slice(0, 128)]);
  await ann.goTo('identity/groups');
  await ann.page.locator('.list-group .bi-bug').waitFor();
  // Counted after the icon has appeared, so zero means that the second class was dropped and not
  // that the row is still missing.
  assert.equal(await ann.page.locator('.modal-backdrop').count(), 0);

  const screens = {
    groups: () => ann.goTo('identity/groups'),
    members: () => openGroup(ann, 'Members'),
    people: () => ann.goTo('identity/people'),
  };
  for (const [screen, open] of Object.entries(screens)) {
    await open();
    // Finds the list only if the markup is shown as text. Had it become an element, there would be
    // no such text and the measurement would fail.
    const list = ann.page.locator('.list-group:visible', { hasText: '<img' });
    const { width } = (await list.boundingBox())!;
    assert.ok(width < 1000, `The list of ${screen} is ${width} pixels wide`);
    await ann.page.screenshot({ path: `.screenshots/hostile-${screen}.png` });
  }
});
