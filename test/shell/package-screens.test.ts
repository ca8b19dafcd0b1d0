// Screens that come from packages' bundles, in the real window of a real host.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { startApp } from '../support/app';
import { eventually } from '../support/eventually';
import { reviewScreen } from '../support/page-checks';
import { admit, newUser, startPeer } from '../support/peers';
import { consuming, providedContract, type TestBuild } from '../support/stored-packages';

/**
 * Chromium offers a made-up microphone and grants access to it without asking, so the recording
 * test below meets no prompt.
 */
const fakeMicrophone = '--use-fake-device-for-media-stream --use-fake-ui-for-media-stream';
/**
 * All tests share this window, and its tabs and packages pile up from test to test. Bundle runs
 * are therefore counted by package name.
 */
const app = await startApp({ browserFlags: fakeMicrophone });
after(() => app.stop());

/** A package with one app, whose navigation path is not in the form of a route. */
function newPackage(name: string, route = '{}') {
  // The ids are drawn once for each package, so every build from here keeps the same address and
  // the same view, and an update replaces what an open tab shows.
  const packageId = newid();
  const orvelUIId = newid();
  // The form that the window must derive from the navigation path 'My Notes/List': lower case,
  // with hyphens in place of the space and the slash.
  const path = `package-nav/${packageId}/my-notes-list`;
  // `route` and `ui` are source text, evaluated in the page when the bundle runs. They are spread
  // last, so they can replace any field before them, and an expression that throws makes its
  // bundle fail. The run is noted before exportUIs is called, so a failing run of the UI bundle
  // counts, too.
  const build = (ui: string): TestBuild => ({
    packageId,
    appNavs: [{ name, navigationPath: 'My Notes/List', iconClassName: 'bi-sticky' }],
    routesBundle: `exportRoutes({ routes: [{ packageId: '${packageId}', orvelUIId: '${orvelUIId}', uiCategory: 'screen', path: '${path}', ...${route} }] })`,
    uiBundle: `(window.runs ??= []).push('${name}');
      const h = React.createElement;
      exportUIs({ uis: [{ orvelUIId: '${orvelUIId}', propsSchema: zod.z.object({}), ...${ui} }] })`,
  });
  async function install(ui: string, storeId?: string) {
    return app.host.call('storePackage', build(ui), { name }, storeId);
  }
  // The window learns of a stored package with a delay. Going to the path before its route is
  // known could end on a page that says it is not installed.
  async function open(): Promise<void> {
    await app.until(`getOrvelUIRoutes().some((route) => route.packageId === '${packageId}')`, true);
    await app.goTo(path);
  }
  // Only stores the version and returns its id. The tests decide when, and by which setting, it
  // becomes the active one.
  async function update(ui: string): Promise<string> {
    return (await app.host.call('storeVersion', packageId, build(ui))).packageVersionId;
  }
  return { packageId, orvelUIId, path, build, install, open, update };
}

const showing = (text: string) => `{ content: () => '${text}' }`;
/**
 * The list lives on `window`, so a full reload starts the count again. Before the first run there
 * is no list, and the count is 0.
 */
const runCount = (name: string) => `(window.runs ?? []).filter((run) => run === '${name}').length`;

test('the window publishes exactly the names that packages may use, and its own routes', async () => {
  // The names stand in the order of sort(), which puts capitals before small letters. The
  // comparison is exact, so a name too many fails just like a missing one.
  const names = `ANDROID_LOCAL_NETWORK_HELP Autocomplete CHROME_LOCAL_NETWORK_HELP
    DEFAULT_CONSOLE_PANEL_STATE DEFAULT_ROOT_LAYOUT_ID DataGrid InverseLazyList LayoutPicker
    LocalNetworkHomeCards LocalNetworkRow MarkdownEditor MarkdownEditorInline MarkdownWithMentions
    MentionChip MentionGroupContext OperatorConsolePanel ResponsiveSectionNav RootLayoutHost
    ScreenTabBody SortableList TabContent TabErrorBoundary Tabs TabsLayoutApp TabsLayoutInternal
    Typeahead activeTabId activeTabs closeConsole closeCurrentTab connectOnLocalNetwork
    getConsoleTheme getRootLayout getRootLayouts globalOverlays goToTabPath initializeOperatorConsole
    isDesktop localNetworkAccess localNetworkAndroidNoticeDismissed localNetworkOfferDismissed
    mainContentPath mentionUrlTransform notificationHostControls openConsole openLink openMention
    operatorConsolePanel registerGlobalOverlay selectedRootLayoutId setConsoleDock setConsoleMaximized
    setConsoleSize setLocalNetworkConnectHandler setRootLayout shouldOfferLocalNetwork toggleConsole
    unregisterGlobalOverlay updateActiveTabTitle useFileUrl useMentionPlace useObservable
    useObservableState useOnScreen usePromise useRows useSubscription useTool`.split(/\s+/);
  assert.deepEqual(await app.page.evaluate('Object.keys(OrvelUI).sort()'), names);

  // Asks the router which view it picks for a request, and then looks up the priority of that
  // view's route, taking 0 where none is given. A block's value is that of its last expression,
  // and evaluate returns it.
  const priorityOf = (request: object) =>
    app.page.evaluate(`{
      const { orvelUIId } = UIRouter(${JSON.stringify(request)}).props;
      getOrvelUIRoutes().find((route) => route.orvelUIId === orvelUIId).priority ?? 0;
    }`);
  const prioritiesByPath = { 'console-logs': 0, tools: Number.MIN_SAFE_INTEGER };
  for (const [path, priority] of Object.entries(prioritiesByPath)) {
    assert.equal(await priorityOf({ path, uiCategory: 'screen' }), priority, path);
  }
});

test("a package's app opens from the palette, runs its bundle once, and follows its versions live", async () => {
  const notes = newPackage('Notes');
  await notes.install(showing('First edition'));
  await app.page.keyboard.press('Control+k');
  await app.page.keyboard.type('notes');
  await app.page.getByRole('option', { name: /^Notes/ }).click();
  await app.see('First edition');
  await app.button('Close Notes').click();
  await notes.open();
  await app.see('First edition');
  // The tab was closed and opened again in between, and the bundle must not run a second time for
  // that.
  assert.equal(await app.page.evaluate(runCount('Notes')), 1);

  const second = await notes.update(showing('Second edition'));
  // The second edition is chosen on the package, the third in its preferences. Both must reach the
  // open tab without a reload, and the preference wins where the two differ.
  await app.host.call('changePackage', notes.packageId, { activePackageVersionId: second });
  await app.see('Second edition');
  const third = await notes.update(showing('Third edition'));
  await app.host.call('changePackagePrefs', notes.packageId, { activePackageVersionId: third });
  await app.see('Third edition');

  await app.restart();
  await app.see('Third edition');
  // The restart has cleared the count, so 1 means that only the bundle of the chosen version ran,
  // not those of the two before it.
  assert.equal(await app.page.evaluate(runCount('Notes')), 1);

  // A disabled app is no longer offered in the palette, but a tab that already shows it is left as
  // it is.
  await app.host.call('changePackage', notes.packageId, { disabled: true });
  await app.page.keyboard.press('Control+k');
  await app.page.keyboard.type('notes');
  await app.see('No matching results');
  await app.page.keyboard.press('Escape');
  await app.see('Third edition');
});

test('an app in which somebody has recorded is kept until they open its update, and the others are not', async () => {
  const [radio, studio] = [newPackage('Radio'), newPackage('Studio')];
  await radio.install(showing('Old news'));
  await radio.open();
  await app.see('Old news');
  await studio.install(`{ content: () => h('button', { async onClick() {
    window.recorder = new MediaRecorder(await navigator.mediaDevices.getUserMedia({ audio: true }));
    recorder.start();
  } }, 'Record') }`);
  await studio.open();
  await app.button('Record').click();
  // The recorder exists only once the microphone has been granted, so the check must bear its
  // absence.
  await app.until('window.recorder?.state', 'recording');
  await app.page.evaluate('recorder.stop()'); // the app may still ask under which name to save it

  // Studio is updated first. Once Radio shows its new edition, Studio has had at least as long to
  // change, and its Record button must still be there.
  for (const { packageId, update } of [studio, radio]) {
    const activePackageVersionId = await update(showing('New edition'));
    await app.host.call('changePackage', packageId, { activePackageVersionId });
  }
  await app.see(/^Studio has been updated/);
  // Radio's tab is in the background, so its text is waited for as attached and not as visible. It
  // must also be the only match, which it would not be if Studio had changed as well.
  await app.page.getByText('New edition').waitFor({ state: 'attached' }); // in the other tab
  await app.button('Record').waitFor();
  await app.button('Open it').click();
  await app.see('New edition');
});

test('what somebody types stays while the app waits for another one, and goes on with it', async () => {
  const contract = providedContract('Streets');
  const { packageId: mapId } = await app.host.call('storePackage', { provides: [contract] });
  const tours = newPackage('Tours');
  const ui = `{ content: () => h('input', { 'aria-label': 'Tour' }) }`;
  // Tours uses a contract that the other package provides, so disabling that package stops Tours
  // without touching it.
  const build = { ...tours.build(ui), consumes: [consuming(contract)] };
  await app.host.call('storePackage', build, { name: 'Tours' });
  await tours.open();
  await app.field('Tour').fill('Over the hills');

  // The field keeps its text only in the page. Were the view taken down while its provider is
  // away, the text would be gone when it came back.
  await app.host.call('changePackage', mapId, { disabled: true });
  await app.see(/^Tours has stopped/);
  await app.host.call('changePackage', mapId, { disabled: false });
  await app.page.getByText(/^Tours has stopped/).waitFor({ state: 'detached' });
  assert.equal(await app.field('Tour').inputValue(), 'Over the hills');

  await app.host.call('changePackage', mapId, { disabled: true });
  // Closing the stopped view gives up what was typed, and the tab then shows the waiting card
  // instead.
  await app.button('Close it').click();
  await app.see('Tours is waiting to start');
});

test('an update of an app waits for the end of a stroke that somebody draws', async () => {
  const board = newPackage('Board');
  // The flag is set by the old view's own handler. It can become true only if that view is still
  // there when the mouse button is released.
  await board.install(`{ content: () => h('button', {
    onPointerUp: () => { window.isDrawn = true; },
  }, 'Draw here') }`);
  await board.open();
  await app.button('Draw here').hover();
  await app.page.mouse.down();
  const activePackageVersionId = await board.update(showing('New board'));
  await app.host.call('changePackage', board.packageId, { activePackageVersionId });
  // The second run shows that the new bundle has been loaded while the button is still down. From
  // then on the update waits for nothing but the end of the stroke.
  await app.until(runCount('Board'), 2);
  await app.page.mouse.up();
  await app.until('window.isDrawn', true);
  await app.see('New board');
});

test('an update of an app waits for the end of a drag, and for none that has ended in a frame', async () => {
  const cards = newPackage('Cards');
  // A native drag ends with dragend and not with pointerup, so it has to be watched for separately
  // from a stroke. The second paragraph is a place to drag to, and the frame is a document of its
  // own.
  await cards.install(`{ content: () => h('div', null,
    h('p', { draggable: true, onDragEnd: () => { window.isDropped = true; } }, 'Drag this'),
    h('p', { style: { userSelect: 'none' } }, 'Draw here'),
    h('iframe', { title: 'Frame' }),
  ) }`);
  await cards.open();
  const { mouse } = app.page;
  const place = (text: string) => app.page.getByText(text, { exact: true });
  async function update(ui: string, runs: number): Promise<void> {
    const activePackageVersionId = await cards.update(ui);
    await app.host.call('changePackage', cards.packageId, { activePackageVersionId });
    // Waits until the new bundle has run, so that the mouse steps after it meet an update that is
    // ready to be shown.
    await app.until(runCount('Cards'), runs);
  }
  await place('Drag this').hover();
  await mouse.down();
  // The browser starts a drag only when the mouse moves with its button down, so this hover is
  // what begins it.
  await place('Draw here').hover();
  await update(`{ content: () => h('div', null, h('p', null, 'New cards'), h('iframe')) }`, 2);
  await mouse.up();
  await app.until('window.isDropped', true);

  await place('New cards').hover();
  // The button goes down over the page and comes up over the frame, so the page itself may hear
  // nothing of the release.
  await mouse.down();
  await app.page.locator('iframe').hover();
  await mouse.up();
  await update(showing('Newer cards'), 3);
  // The old view is still found here. This move comes with no button pressed, which shows that the
  // stroke is over and must let the update in.
  await place('New cards').hover();
  await app.see('Newer cards');
});

test('an uninstalled app ends in open tabs at once, and can be installed again', async () => {
  const diary = newPackage('Diary');
  await diary.install(`{ content: () => h('input', { 'aria-label': 'Entry' }) }`);
  await diary.open();
  await app.goTo('');
  // The tab of the app is still open, so the search is limited to list items to find the tile.
  await app.page.getByRole('listitem').getByRole('button', { name: 'Diary' }).press('ContextMenu');
  await app.page.getByRole('menuitem', { name: 'Remove from Personal…' }).click();
  await app.button('Remove').click();
  await app.see(/^Diary was removed, and its tabs are closed\./);
  await reviewScreen(app.page, 'removed-app');
  // Counts hidden elements as well, so the view must be gone from the background tab and not
  // merely out of sight.
  assert.equal(await app.page.getByLabel('Entry').count(), 0);
  await app.goTo(diary.path);
  await app.see('It is not installed here.');

  await app.goTo('');
  await app.button(/^Get apps/).click();
  await app.button('Add Diary').click();
  await app.page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  // Waits for the route to be known again, which shows that the installed app works in the same
  // window, without a reload.
  await diary.open();
  await app.field('Entry').fill('Here again');
  await app.button('Close New Tab').click();
});

test('while an update waits for a contract the running version is shown, and then the new one', async () => {
  const atlas = newPackage('Atlas');
  await atlas.install(showing('Old maps'));
  await atlas.open();
  await app.see('Old maps');

  const contract = providedContract('Places');
  // At the same address, it has another view.
  const update = JSON.stringify(atlas.build(showing('New maps')));
  // As text, the build can have its view id replaced in the routes bundle and the UI bundle at
  // once, so that the two still fit together.
  const { packageVersionId } = await app.host.call('storeVersion', atlas.packageId, {
    ...JSON.parse(update.replaceAll(atlas.orvelUIId, newid())),
    version: '1.1.0',
    consumes: [consuming(contract)],
  });
  await app.host.call('changePackage', atlas.packageId, {
    activePackageVersionId: packageVersionId,
  });
  await app.goTo('packages');
  await app.see('Update waiting');
  // After a reload the old version is no longer just left running: the window has to choose it
  // anew while the update still waits.
  await app.reload();
  await atlas.open();
  await app.see('Old maps');

  // Once the contract is provided, the new version must take over in the open tab by itself,
  // although its view has another id.
  await app.host.call('storePackage', { provides: [contract] });
  await app.see('New maps');
});

test('an app opens from its tile while an update waits that moves its screen, and then at the new place', async () => {
  const globe = newPackage('Globe');
  await globe.install(showing('Old globe'));
  const contract = providedContract('Stars');
  const update = JSON.stringify(globe.build(showing('New globe')));
  // Each replacement changes a single place: the navigation path of the app, and the path of its
  // route. The view id stays as it was, so only the address moves.
  const { packageVersionId } = await app.host.call('storeVersion', globe.packageId, {
    ...JSON.parse(update.replace('My Notes/List', 'Sky').replace('my-notes-list', 'sky')),
    version: '1.1.0',
    consumes: [consuming(contract)],
  });
  await app.host.call('changePackage', globe.packageId, {
    activePackageVersionId: packageVersionId,
  });
  await app.goTo('packages');
  await app.see('Update waiting');
  await app.reload();
  const openFromTile = async () => {
    await app.button('Apps').click();
    await app.page.locator('.orvel-app-tile', { hasText: 'Globe' }).click();
  };
  await openFromTile();
  await app.see('Old globe');

  await app.host.call('storePackage', { provides: [contract] });
  // The tile can lead to the old address for a moment after the contract is there. Each try
  // presses it again and then looks at the address.
  await eventually(async () => {
    await openFromTile();
    assert.match(app.page.url(), /\/sky$/);
  });
  await app.see('New globe');
});

test('a bundle that fails, a view that throws and props that do not fit each show their card', async () => {
  const broken = newPackage('Broken');
  // Until `isMended` is set, evaluating the bundle meets a name that does not exist and throws.
  // The retry must run the bundle again, and not repeat the stored failure.
  await broken.install(`(window.isMended ? ${showing('Mended bundle')} : missingName)`);
  await broken.open();
  await app.see('Bundle Loading Error');
  await app.page.getByText('Error Details').click();
  await app.see('missingName is not defined');
  await reviewScreen(app.page, 'bundle-error');
  await app.page.evaluate('window.isMended = true');
  await app.button('Retry Loading').click();
  await app.see('Mended bundle');

  const throwing = newPackage('Throwing');
  // The function has a name so that the card can show it. Without `window.count` the call of
  // toFixed throws; with 3 it gives '3.0'.
  await throwing.install(
    `{ content: function Counter() { return window.count.toFixed(1) + ' counted'; } }`,
  );
  await throwing.open();
  await app.see('UI Component Error');
  await app.see('Component: Counter');
  await app.page.evaluate('window.count = 3');
  await app.button('Try Again').click();
  await app.see('3.0 counted');

  for (const [ui, expected] of [
    [
      `{ content: () => 'Strict', propsSchema: zod.z.object({}).strict() }`,
      'Props did not match schema',
    ],
    [`{ orvelUIId: 'another' }`, 'Component not found'],
  ] as const) {
    // Both cases replace a field of the exported view. The strict schema refuses the props that
    // the window passes on top of its empty object, and the other id leaves the route pointing to
    // a view that the bundle does not export.
    const other = newPackage('Other');
    await other.install(ui);
    await other.open();
    await app.see(expected);
  }
});

test('a route that throws fails its own tab only', async () => {
  // `window.matches` does not exist at first, so reading its length throws while the route is
  // being matched. With [1] the length is 1, and the route matches.
  const faulty = newPackage('Faulty', `{ isMatch() { return window.matches.length > 0; } }`);
  await faulty.install(showing('Matched'));
  await faulty.open();
  await app.see('Something went wrong in "Faulty"');
  await app.page.evaluate('window.matches = [1]');
  await app.button('Try Again').click();
  await app.see('Matched');
});

test("a package's screen shows a stored file, and embeds the markdown fields", async () => {
  const gallery = newPackage('Gallery');
  // Each render puts the setter and the latest address on `window`, where the test can reach them.
  // Both markdown fields share one text, so what is typed in the editing one must show up in the
  // other.
  await gallery.install(`{ content: function Gallery() {
    const [fileId, setFileId] = React.useState();
    const [text, setText] = React.useState('Some **bold** words');
    const { url, error } = OrvelUI.useFileUrl(fileId);
    Object.assign(window, { setFileId, url });
    const field = (uiEditMode) => h(OrvelSDK.OrvelUI, {
      uiCategory: 'field', uiSubcategory: 'markdown', uiEditMode, props: { value: text, onChange: setText } });
    return h('div', {}, error && 'No such file', h('output', {}, field('view')), field('edit'));
  } }`);
  await gallery.open();
  await app.page.getByRole('textbox').press('End');
  await app.page.keyboard.type(' more');
  await app.page.locator('output').getByText('Some bold words more').waitFor();

  await app.page.evaluate(`OrvelSDK.hostContract(OrvelSDK.SystemFiles).tools
    .save({ name: 'a.txt', mimeType: 'text/plain', bytes: new TextEncoder().encode('hello') })
    .then(({ fileId }) => setFileId(fileId))`);
  // The address is not there at once, so the whole expression is repeated until it yields the
  // file. It also remembers the address for the check at the end.
  await app.until(
    'fetch(window.firstUrl = url).then((r) => r.blob()).then(async (b) => [b.type, await b.text()])',
    ['text/plain', 'hello'],
  );
  await app.page.evaluate(`setFileId('${newid()}')`);
  await app.see('No such file');
  // After the change to another file, the address given out for the first one must no longer work.
  await assert.rejects(app.page.evaluate('fetch(firstUrl)'));
});

test('the window opens while the screens of an app are on their way from another device', async () => {
  const late = newPackage('Late');
  const { version } = await late.install(showing('Here at last'));
  const { packageBundleFileId, routesBundleFileId, uiBundleFileId } = version;
  const fileIds = [packageBundleFileId, routesBundleFileId!, uiBundleFileId!];
  // The package stays known while its three files are missing. The reload must end in a working
  // window all the same, without waiting for them.
  await app.host.call('loseFiles', fileIds);
  await app.reload();
  await app.restart(); // or no file would come for the tests below
});

test('in a group, a bundle that is not the signed one is never run', async () => {
  const groupId = await app.host.call('createGroup', 'Engine Room');
  const forged = newPackage('Forged');
  const { version } = await forged.install(showing('Forged words'), groupId);
  // The changed row is properly signed, but its UI file is now the one with the routes, while the
  // other fields stay as they were. The file no longer fits the stored hash, and that must stop it
  // before it runs.
  await app.page.evaluate(
    `OrvelSDK.PackageVersions(userContext.getDataContext('${groupId}'))
       .signAndSave(${JSON.stringify({ ...version, uiBundleFileId: version.routesBundleFileId })})`,
  );
  await app.reloadBy(() => app.page.evaluate(`userContext.currentlyActiveGroupId('${groupId}')`));
  await forged.open();
  await app.page.getByText('Error Details').click();
  await app.see('Package ui bundle hash does not match the authorized version');
});

test("a package without a screen says why; a member is asked before a group's apps run, and told of their removal", async (t) => {
  // The routes bundle fails on JSON.parse, so no route ever appears and `open` would wait in vain.
  // The app is therefore opened from the palette.
  const broken = newPackage('Broken', `{ ...JSON.parse('no routes') }`);
  // The window is still in the group that the test before switched to, so the package is stored
  // there.
  const activeId = await app.page.evaluate<string>('userContext.currentlyActiveGroupId()');
  await broken.install(showing('Never shown'), activeId);
  await app.page.keyboard.press('Control+k');
  await app.page.keyboard.type('broken');
  await app.page.getByRole('option', { name: /^Broken/ }).click();
  await app.see('Could not open Broken');
  await app.see(/is not valid JSON/);

  // The founder is another user, while the laptop is a second device of the app's own user. The
  // group reaches the window through the laptop first, and the founder connects only after that.
  const [founder, laptop] = await Promise.all([startPeer(t, newUser()), startPeer(t, app.user)]);
  const groupId = await founder.call('createGroup', 'Reading Room');
  await admit(founder, groupId, laptop, GroupMemberRole.Writer);
  await laptop.call('connect', await app.host.call('address'));
  await app.button(/^Current group/).click();
  await app.reloadBy(() => app.button('Reading Room').click());
  await founder.call('connect', await app.host.call('address'));
  const untilRole = (role: GroupMemberRole) =>
    app.until(`OrvelSDK.GroupMembers().roleOf('${app.user.userId}')`, role);
  await untilRole(GroupMemberRole.Writer);
  // Spreading this expression adds nothing to the route but leaves a mark on `window`, so even a
  // run of the routes bundle alone would be noticed.
  const notes = newPackage('Reading Notes', `(window.hasRun = true, {})`);
  const details = { name: 'Reading Notes' };
  await founder.call('storePackage', notes.build(showing('Chapter one')), details, groupId);
  // The package has to arrive from the founder before the palette can offer it.
  await app.until(
    `OrvelSDK.Packages().get('${notes.packageId}').then((row) => row?.name)`,
    'Reading Notes',
  );
  await app.page.keyboard.press('Control+k');
  await app.page.keyboard.type('reading notes');
  await app.page.getByRole('option', { name: /^Reading Notes/ }).click();
  await app.see('Open the apps of Reading Room?');
  await reviewScreen(app.page, 'consent-to-apps');
  // Called without a role, this ends the membership, as the wait for GroupMemberRole.None further
  // down shows. Here it happens while the question is still open, so the question must give way
  // and come back once they are admitted again.
  await founder.call('setRole', groupId, app.user.userId);
  await app.see('You are no longer a member of Reading Room');
  await admit(founder, groupId, laptop, GroupMemberRole.Writer);
  await app.see('Open the apps of Reading Room?');
  // An address under the package that none of its routes has. Opened directly, it must not get
  // round the question either.
  await app.goTo(`package-nav/${notes.packageId}/below-no-app`);
  await app.button('Close New Tab').waitFor();
  await app.reload(); // an open tab runs nothing either
  await app.button('Open apps').waitFor();
  assert.equal(await app.page.evaluate('window.hasRun'), undefined);
  await app.button('Open apps').press('Enter');
  // Only after the consent can the window tell that this address has no screen, since the routes
  // come from the package's own bundle.
  await app.see('It has no screen at this address.');
  await app.button('Close New Tab').click();
  await app.see('Chapter one');
  // The consent must be remembered, so the app shows again after a restart without another
  // question.
  await app.restart();
  await app.see('Chapter one');

  await founder.call('setRole', groupId, app.user.userId);
  await untilRole(GroupMemberRole.None);
  await app.see(/^You are no longer a member of Reading Room\. /);
  await app.see('Chapter one'); // with what they may have typed
  await reviewScreen(app.page, 'app-of-removed-member');
  // Once they are back, they go on in the same views: nobody has updated them.
  const stoppedAt = await app.page.evaluate<number>('globals.packageReloaded()');
  await admit(founder, groupId, laptop, GroupMemberRole.Writer);
  await app.until(`globals.packageReloaded() > ${stoppedAt}`, true);
  assert.equal(await app.page.evaluate(runCount('Reading Notes')), 1);
  await founder.call('setRole', groupId, app.user.userId);
  await untilRole(GroupMemberRole.None);
  // A reload gives up the view that was kept for its typed text, and from then on only the notice
  // is shown in its place.
  await app.reload();
  await app.see('You are no longer a member of Reading Room');
  await reviewScreen(app.page, 'removed-member');
  await app.button('Apps').click();
  await app.see(/^You are no longer a member of Reading Room\. /);
  await reviewScreen(app.page, 'apps-of-removed-member');
});
