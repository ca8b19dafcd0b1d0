// An app and its releases on devices that are not always connected: three real hosts with their windows.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { packagesContractId } from '../../sdk/system/ids';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { admitHost } from '../support/orvel-cli';
import { packageRow } from '../support/package-rows';
import { providedContract, type TestBuild } from '../support/stored-packages';
import type { JourneyCommands } from './journey-host';

const entry = 'test/packages/journey-host.ts';
/**
 * Both tests share these two hosts. The first test stops Ann near its end, so nothing after it may
 * count on her, and the hook below then calls stop on a host that has already ended.
 */
const [ann, ben] = await Promise.all([
  startApp<JourneyCommands>({ entry, name: 'Ann' }),
  startApp<JourneyCommands>({ entry, name: 'Ben' }),
]);
after(() => Promise.all([ann.stop(), ben.stop()]));

/** Each release provides another version of its contract, which its screen asks once, as it opens. */
function oracle() {
  // The contract's id and the package's ids are made once per call of oracle, outside the returned
  // function. So build(1) and build(2) are releases of the same package, while a second call of
  // oracle makes another app.
  const { contractId, ...contract } = providedContract('Oracle', [
    { name: 'ask', suggestedAccessLevel: 0 },
  ]);
  const [packageId, orvelUIId] = [newid(), newid()];
  // The number runs through the whole release: build(3) has version 3.0.0, provides version 3 of
  // the contract, and its screen asks for that same version. "Answer 3" therefore needs both the
  // screens and the provider of release 3; a failed call would show its error message instead.
  return (version: number): TestBuild => ({
    packageId,
    version: `${version}.0.0`,
    provides: [{ ...contract, contractId, version }],
    providerSource: `registerContractTool('${contractId}', ${version}, 'ask', () => ({}));`,
    appNavs: [{ name: 'Oracle', navigationPath: 'app', iconClassName: 'bi-eye' }],
    routesBundle: `exportRoutes({ routes: [{ packageId: '${packageId}', orvelUIId: '${orvelUIId}', uiCategory: 'screen', path: 'package-nav/${packageId}' }] })`,
    uiBundle: `exportUIs({ uis: [{ orvelUIId: '${orvelUIId}', propsSchema: zod.z.object({}), content: () => {
      const [text, setText] = React.useState('Asking');
      React.useEffect(() => {
        const { ask } = OrvelSDK.hostContract('${contractId}', ${version}).tools;
        ask({}).then(() => setText('Answer ${version}'), (error) => setText(error.message));
      }, []);
      return text;
    } }] })`,
  });
}

/** By package, in the store that the window shows. */
const RUNNING_VERSIONS = `Object.fromEntries(
  Object.values(OrvelSDK.hostContract('${packagesContractId}', 1).observables.runtimeStates() ?? {})
    .map(({ packageId, running }) => [packageId, running?.version]))`;

test('an open app follows releases after a time apart, and one that was never opened opens offline', async () => {
  const groupId = await ann.host.call('createGroup', 'Home');
  const [founder, joiner] = [ann, ben].map(({ user, host }) => ({ user, program: host }));
  await admitHost(founder!, groupId, joiner!, GroupMemberRole.Writer);
  // Ann's address is asked for anew at each attempt. The result is her device's id, which the loop
  // below needs for disconnecting.
  const meet = async () => ben.host.call('connect', await ann.host.call('address'));
  const annsDeviceId = await eventually(meet);
  await ben.reloadBy(() => ben.page.evaluate(`userContext.currentlyActiveGroupId('${groupId}')`));

  const apps = [oracle(), oracle()];
  const [opened, unopened] = apps.map((build) => build(1).packageId);
  // Ben opens the app before Ann has stored it, so the refusal must give way to the app once it
  // arrives.
  await ben.goTo(`package-nav/${opened}/app`);
  await ben.see('It is not installed here.'); // until it comes from Ann
  await Promise.all(apps.map((build) => ann.host.call('storePackage', build(1), {}, groupId)));
  await ben.button('Open apps').click();
  await ben.see('Answer 1');

  for (const version of [2, 3]) {
    // The connection is cut before either release is stored, so Ben misses both the new version
    // and the change that selects it, and has to catch up after meeting again.
    await ben.host.call('disconnect', annsDeviceId);
    for (const build of apps) {
      const { packageId = '' } = build(version);
      const release = await ann.host.call('storeVersion', packageId, build(version), groupId);
      const { packageVersionId: activePackageVersionId } = release;
      // A stored version is selected here in a separate step, by writing its id into the package's
      // row.
      await ann.host.call('changePackage', packageId, { activePackageVersionId }, groupId);
    }
    await eventually(meet);
    // No goTo comes before this, so the screen that is already open has to move on to the new
    // release.
    await ben.see(`Answer ${version}`);
    // The second app has to follow as well, although Ben has not opened its screen so far.
    await ben.until(RUNNING_VERSIONS, {
      [opened!]: `${version}.0.0`,
      [unopened!]: `${version}.0.0`,
    });
  }

  // Ann's device is itself still fetching the screens of a release, and of an app that is new.
  const added = oracle()(1);
  // These are finished builds, not the build functions of the loop above: release 4 of the opened
  // app, and release 1 of an app that is new to the group.
  for (const build of [apps[0]!(4), added]) {
    const { packageId = '' } = build;
    const next = await ann.host.call('storeVersion', packageId, build, groupId);
    const { packageVersionId: activePackageVersionId, routesBundleFileId, uiBundleFileId } = next;
    // The files are held back before the row selects their version. In the other order Ben could
    // fetch the screens in between, and the waiting state below would not arise.
    await ann.host.call('holdBack', [routesBundleFileId!, uiBundleFileId!], groupId);
    const row = packageRow({ packageId, createdBy: ann.user.userId, activePackageVersionId });
    await ann.host.call('changePackage', packageId, row, groupId);
  }
  // Providers and screens arrive separately: release 4 already runs here, while the next check
  // still finds the screen of release 3.
  await ben.until(RUNNING_VERSIONS, {
    [opened!]: '4.0.0',
    [unopened!]: '3.0.0',
    [added.packageId!]: '1.0.0',
  });
  await ben.see('Answer 3');
  await ben.goTo(`package-nav/${added.packageId}/app`);
  await ben.see('No connected device has all of this app. Connect one that has opened it.');
  // Ben stays on the page that reported the missing app, and it has to show the app by itself once
  // the files may travel.
  await ann.host.call('release', groupId);
  await ben.see('Answer 1');
  await ben.goTo(`package-nav/${opened}/app`);
  await ben.see('Answer 4');

  // With Ann gone, Ben can draw on nothing but his own device. The app that he now opens for the
  // first time must already have its screens of release 3 there.
  await ann.stop();
  await ben.goTo(`package-nav/${unopened}/app`);
  await ben.see('Answer 3');
});

test("a person's apps all come to a new device, and open there with no other device near", async () => {
  const builds = Array.from({ length: 21 }, () => oracle()(1));
  for (const [number, build] of builds.entries()) {
    // The filler is a JavaScript comment, so the screen behaves as before. Build 7 ends in "// 7"
    // and 1,499,999 spaces; the number in front keeps the bundles different from one another.
    const uiBundle = `${build.uiBundle} // ${`${number}`.padEnd(1_500_000)}`; // in two chunks
    await ben.host.call('storePackage', { ...build, uiBundle });
  }
  // The phone belongs to the same user, and the builds above were stored without naming a group.
  const phone = await startApp<JourneyCommands>({ entry, user: ben.user });
  after(() => phone.stop());
  await eventually(async () => phone.host.call('connect', await ben.host.call('address')));
  const all = Object.fromEntries(builds.map(({ packageId }) => [packageId, '1.0.0']));
  await phone.until(RUNNING_VERSIONS, all);
  // A running version does not prove that its screens have arrived, as the test above shows. Ben
  // may stop only when the phone has all files, or an app could be left without them.
  await eventually(async () => assert.ok(await phone.host.call('hasAllFiles')));
  await ben.stop();
  // The first and the last stored app stand for the whole row of 21.
  for (const { packageId } of [builds[0]!, builds.at(-1)!]) {
    await phone.goTo(`package-nav/${packageId}/app`);
    await phone.see('Answer 1');
  }
});
