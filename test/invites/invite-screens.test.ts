// Ann and Bob at their windows, in order: each test goes on where the last ended.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { GroupMemberRole, TrustLevel } from '../../sdk/system/levels';
import { type App, startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { FakeCamera } from '../support/fake-camera';
import { freePort } from '../support/free-port';
import { contactInviteFrom } from '../support/invite-tokens';
import { answerMessageBox } from '../support/message-boxes';
import { reviewScreen } from '../support/page-checks';
import { invitesOn, newUser, startPeer } from '../support/peers';
import { newIdentity } from '../support/people';
import type { InvitesHost } from './host';

type Person = App<InvitesHost>;

const entry = 'test/invites/host.ts';
/**
 * Picked beforehand, because Ann's host and the peers of later tests have to dial Bob.
 */
const port = await freePort();
const bobsAddress = `http://127.0.0.1:${port}`;
const camera = new FakeCamera();
/**
 * All tests share these two apps. Contacts, groups and trust levels left by one test are expected
 * by the next, so a test cannot be run alone or moved.
 */
const [ann, bob] = await Promise.all([
  startApp<InvitesHost>({ name: 'Ann Archer', entry }),
  startApp<InvitesHost>({
    name: 'Bob Baker',
    entry,
    env: { SOCKET_SERVER_PORT: String(port) },
    browserFlags: camera.browserFlags,
  }),
]);
after(() => Promise.all([ann.stop(), bob.stop()]));

/**
 * Looks for the button only in the row that contains the title, since several rows can offer the
 * same one.
 */
const rowButton = ({ page }: Person, title: string, name: string) =>
  page.getByRole('listitem').filter({ hasText: title }).getByRole('button', { name });

/**
 * Goes to Activity by address first, so it works from whatever page is open, and each call gets a
 * new preview.
 */
async function paste(person: Person, text: string): Promise<void> {
  await person.goTo('identity/activity');
  await person.link('Use invite').click();
  await person.field('Paste an invite link or code').fill(text);
  await person.button('Continue').click();
}

async function openMembers(person: Person, groupId: string): Promise<void> {
  await person.goTo(`identity/groups/${groupId}`);
  await person.page.getByRole('tab', { name: 'Members' }).click();
}

/**
 * The button's name can end in a count, as in "People 1", so only its beginning is matched. The
 * last line waits for the list to be back before the caller goes on.
 */
async function deletePerson(person: Person, name: RegExp): Promise<void> {
  await person.button(/^People/).click();
  await person.link(name).click();
  await person.button('Toggle Dropdown').click();
  await person.button('Delete').click();
  await answerMessageBox(person.page);
  await person.see('Contacts and people you know through groups');
}

test('a contact link waits for a route, and then connects the two by itself', async () => {
  await ann.goTo('identity');
  await ann.see('No invites need attention.');
  await ann.button('People').click();
  await ann.see('No people yet');
  await ann.link('Add person').click();
  await ann.see(/^Expires .* · single use$/);
  await ann.button('Copy link').click();
  // The label changes to "Copied" and back. Waiting for both keeps the passing label out of the
  // screen review.
  await ann.button('Copied').waitFor();
  await ann.button('Copy link').waitFor();
  await reviewScreen(ann.page, 'invite-share');
  const url = await ann.field('Invite link').inputValue();
  await ann.button('Done').click();
  await ann.see(/^1 pending contact invite$/);

  await paste(bob, 'not an invite');
  await bob.see('Invite is not a valid Orvel invite');
  await reviewScreen(bob.page, 'invite-form');
  await paste(bob, url);
  await bob.see('Connect with Ann Archer');
  await reviewScreen(bob.page, 'invite-preview');
  // Chosen before any route exists. The last line of this test checks that the choice was kept
  // until the contact was made.
  await bob.page
    .getByRole('combobox', { name: 'Trust level for Ann Archer' })
    .selectOption('Known');
  await bob.button('Accept').click();
  await bob.see('Request sent. They will see it and confirm.');
  await bob.see('Waiting for a route; Orvel will retry automatically.');
  await reviewScreen(bob.page, 'invite-result');

  // Until now the request could not be delivered. Nobody presses anything after this, so "Contact
  // added." shows that the retry came by itself.
  await ann.host.call('connect', bobsAddress);
  await bob.see('Contact added.');
  await ann.untilListed(['BB | Bob Baker | Contact | New User']);
  assert.equal((await bob.host.call('contact', ann.user.userId)).trustLevel, TrustLevel.Known);
});

test('another opened link takes the place of the result, and an expired one cannot be accepted', async () => {
  // Goes in through the host, not the form, while Bob's window still shows the result of the
  // previous test.
  await bob.host.call('openUrl', `orvel://i#${contactInviteFrom('Old Friend', -1000)}`);
  await bob.see('Connect with Old Friend');
  await bob.see(/^Expired /);
  assert.ok(await bob.button('Accept').isDisabled());
  await bob.button('Back').click();
  // The opened link must not be left behind in the form.
  assert.equal(await bob.field('Paste an invite link or code').inputValue(), '');
});

test('the drawn profile QR is read by the camera, and regenerating it ends the request', async () => {
  await ann.link('Share my profile').click();
  await ann.see(/ · reusable$/);
  const url = await ann.field('Invite link').inputValue();
  await reviewScreen(ann.page, 'profile-qr');
  await camera.show(ann.page);

  await bob.button('Scan QR').click();
  await bob.see('From Ann Archer (already a contact)');
  // Ann is a contact already, so no trust level is asked for. Counting does not wait, so it comes
  // after the text that shows the preview is there.
  assert.equal(await bob.page.getByRole('combobox').count(), 0);
  await bob.button('Accept').click();
  // The count shows that Bob's request has reached Ann, so there is something for the regeneration
  // to end.
  await ann.button('People 1').waitFor();

  await ann.button('Regenerate (revokes all invites)').click();
  // Cancelling has to leave the link as it was. Only the confirmed second try replaces it and
  // turns Bob's open result into a revoked one.
  await answerMessageBox(ann.page, 'Cancel');
  assert.equal(await ann.field('Invite link').inputValue(), url);
  await ann.button('Regenerate (revokes all invites)').click();
  await answerMessageBox(ann.page);
  await bob.see('This invite was revoked.');
  // The new link may be drawn later than Bob's notice, so the field is read until it differs.
  await eventually(async () => assert.notEqual(await ann.field('Invite link').inputValue(), url));
  await bob.button('Done').click();
});

test('a contact is invited to a group, and declines or accepts under Activity', async () => {
  const { userId } = bob.user;
  const groupId = await ann.host.call('createGroup', 'Choir');
  const title = 'Ann Archer invited you to Choir';
  // A locator is looked up anew at each use, so this one serves both to wait for Bob's entry and
  // to see it go after he declines.
  const member = ann.page.getByLabel('Bob Baker', { exact: true });
  // The role has to be selected on the page beforehand; the parameter is just what Bob's row
  // should say. The count of 1 under Activity expects that the earlier invite has been settled.
  const invite = async (role: string) => {
    await ann.page.getByPlaceholder('Search contacts…').fill('Bob');
    await ann.page.getByRole('option', { name: /^Bob Baker/ }).click();
    await ann.button('Invite contact').click();
    await ann.see('Invited 1. They will appear once they accept.');
    await member.waitFor();
    await bob.button('Activity 1').waitFor();
    await bob.see(`You would join as ${role}.`);
  };

  await openMembers(ann, groupId);
  await ann.page.getByRole('combobox', { name: 'Role', exact: true }).selectOption('Admin');
  await invite('Admin');
  await rowButton(bob, title, 'Decline').click();
  await member.waitFor({ state: 'detached' });
  await bob.see('No invites need attention.');
  await ann.page.getByRole('combobox', { name: 'Role', exact: true }).selectOption('Writer');
  await invite('Writer');
  await rowButton(bob, title, 'Accept').click();
  await bob.see('No invites need attention.');
  // Asked of Bob's own host, so the membership must have arrived there. Writer, not Admin, shows
  // that the declined invite left no role behind.
  assert.equal(await bob.host.call('roleOf', groupId, userId), GroupMemberRole.Writer);
  await bob.button('History').click();
  await bob.see('Declined');
  await reviewScreen(bob.page, 'activity-history');
  await bob.button('People').click();
  // Known is still the level Bob picked in the first test.
  await bob.untilListed(['AA | Ann Archer | Contact · Shared group: Choir | Known']);
});

test("a request by a group's link is approved, and the open page turns into the welcome", async () => {
  const groupId = await ann.host.call('createGroup', 'Book club');
  await openMembers(ann, groupId);
  await ann.button('Share a link').click();
  await ann.button('Create link').click();
  const url = await ann.field('Invite link').inputValue();
  await paste(bob, url);
  await bob.see('Join Book club');
  await bob.see('You would join as Reader · the inviter must approve');
  await bob.button('Join').click();
  await bob.see('Join request sent. You will be added once it is approved.');

  await ann.button('Activity 1').click();
  await ann.see('Requested as Reader. Approve or deny.');
  await reviewScreen(ann.page, 'activity');
  await ann.goTo(`identity/activity?type=group&groupId=${groupId}`);
  await ann.see('Showing invites for this group.');
  // The rows of other invites have to be gone before the next step; a single Revoke button is
  // left, that of this group's link.
  await eventually(async () => assert.equal(await ann.button('Revoke').count(), 1));
  await rowButton(ann, 'Bob Baker wants to join Book club', 'Approve').click();
  await bob.see('You joined Book club.');
  await bob.button('Open group').click();
  await bob.see('Your role: Reader');

  // Until the inviter's device has offered the group, the link could still bring it.
  await eventually(async () => {
    // The whole round is repeated, since a preview drawn too early would not show the membership.
    // The count does not wait; a miss throws and leads to another paste.
    await paste(bob, url);
    await bob.see('Join Book club');
    assert.equal(await bob.page.getByText(/· you are already a member$/).count(), 1);
  });
  assert.ok(await bob.button('Join').isDisabled());
  await rowButton(ann, 'Book club invite link', 'Revoke').click();
  await ann.see('No invites need attention.');
});

test("a contact who is an impostor of a group's founder is deleted under People, and the invite accepted again", async (t) => {
  // The impostor has Cat's user id but keys of their own: the spread brings new ones, and only the
  // id is replaced.
  const user = newUser();
  const [cat, impostor] = await Promise.all([
    startPeer(t, user),
    startPeer(t, { ...newUser(), userId: user.userId }),
  ]);
  await Promise.all([cat.call('rename', 'Cat'), impostor.call('rename', 'Not Cat')]);
  // The impostor has to reach Bob first, so that the wrong key is on record under this id when
  // Cat's invite arrives.
  await impostor.call('connect', bobsAddress);
  // The name can arrive later than the connection, and the refusal below quotes it, so it is
  // awaited before the contact is taken.
  await eventually(async () => assert.ok((await bob.host.call('contact', user.userId)).name));
  await bob.host.call('takeAsContact', user.userId);
  // With the impostor gone, whoever connects under this id from here on is Cat.
  await impostor.program.stop();
  const groupId = await cat.call('createGroup', 'Chess');
  const { url } = (await invitesOn(cat).createGroupInvite({ groupId, mode: 'open' })).invite;

  await paste(bob, url);
  await bob.button('Join').click();
  await bob.see(/on record for "Not Cat".* delete that person under People/);
  await deletePerson(bob, /Not Cat/);
  // The same link is used again, so the refusal must not have spent it.
  await paste(bob, url);
  await bob.button('Join').click();
  await bob.see('Finishing your automatic join to Chess.');
  // Cat connects only now, so the message before it was shown while the join was still waiting for
  // her.
  await cat.call('connect', bobsAddress);
  await bob.see('You joined Chess.');
  await bob.link('Use invite').click();
  assert.equal(await bob.field('Paste an invite link or code').inputValue(), '');
});

test('People merges contacts and members, tells namesakes apart, and heals after a lost link', async () => {
  // Gives the test a hold on the link between Ann's window and her host, to cut it later.
  const hostLink = await ann.takeLink();
  await ann.goTo('identity/people');
  const groupId = await ann.host.call('createGroup', 'Garden');
  // The two names differ only in case, so their rows are told apart by the last six characters of
  // the ids.
  const [contactId = ''] = await ann.host.call('addPeople', ['Dee']);
  const [memberId = ''] = await ann.host.call('addPeople', ['dee'], groupId);
  // Has a saved profile but is neither contact nor member, so none of the expected rows names
  // them.
  const neighbour = newIdentity('Neighbour who has only greeted').user;
  await ann.host.call('saveProfile', ann.user.userId, neighbour);
  // The two groups are Choir and Book club from the earlier tests.
  const bobs = 'BB | Bob Baker | Contact · 2 shared groups | New User';
  const member = `D | dee | …${memberId.slice(-6)} | Shared group: Garden | Shared group`;
  await ann.untilListed([bobs, member, `D | Dee | …${contactId.slice(-6)} | Contact | Unknown`]);
  await reviewScreen(ann.page, 'people');

  const search = ann.page.getByRole('searchbox', { name: 'Search people' });
  // Found by the group's name, Garden, and not by the person's own. The leading space and the
  // capitals must not matter.
  await search.fill(' GARD');
  await ann.untilListed([member]);
  // The group is removed while the window cannot hear of it. Once the link is back, the list has
  // to catch up without a reload.
  await hostLink.cut();
  await ann.host.call('removeGroup', groupId);
  hostLink.restore();
  await ann.see('No matching people');

  // Runs from "Extra 100" to "Extra 199". With three digits throughout, order by name is also
  // order by number, which puts 199 last of them.
  const names = Array.from({ length: 100 }, (_, index) => `Extra ${index + 100}`);
  await ann.host.call('addPeople', names);
  await search.fill('');
  // Rows can be added below the last one as it comes into view, so scrolling is repeated until the
  // final name is there.
  await eventually(async () => {
    await ann.page.locator('a.list-group-item').last().scrollIntoViewIfNeeded();
    assert.equal(await ann.link(/^Extra 199/).count(), 1);
  });
  // This person was known only through the removed group, so their page has nothing to show any
  // more.
  await ann.goTo(`identity/people/${memberId}`);
  await ann.see('Contact not found');
});

test("a contact's name is saved, their key is not, and deleting them ends their trust", async () => {
  const { userId } = bob.user;
  await ann.goTo(`identity/people/${userId}`);
  await ann.field('Name').fill('Bobby');
  await ann.button('Save Changes').click();
  // Bob's name cannot be changed by Ann, while Dee, made by addPeople, can be renamed further
  // down.
  assert.match(await answerMessageBox(ann.page), /^Save failed: Signature verification failed/);
  // The changed name is still in the form, yet the refusal is now about the key, so the key is
  // checked before the signature.
  await ann.field('Public Key:').fill('another key');
  await reviewScreen(ann.page, 'contact-details');
  await ann.button('Save Changes').click();
  assert.match(await answerMessageBox(ann.page), /^Save failed: Key change is not confirmed/);

  await ann.button('People').click();
  await ann.link(/^Dee/).click();
  await ann.field('Name').fill('Dee Dee');
  // The heading field follows the name while it is typed, before anything is saved.
  assert.equal(await ann.field('Contact').inputValue(), 'Dee Dee');
  await ann.button('Save Changes').click();
  await ann.link('Back to people').click();
  await ann.link(/^Dee Dee/).waitFor();

  await deletePerson(ann, /^Bob Baker/);
  // Expects no level at all, which is not the same as TrustLevel.Unknown, the level Dee was given.
  assert.equal((await ann.host.call('contact', userId)).trustLevel, undefined);
});
