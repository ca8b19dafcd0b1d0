// What the tests of notifications and idleness ask of `host.ts`.
import { StandingPage } from '../../server/desktop/browser/hidden-page';
import { getDesktop } from '../../server/desktop/current';
import { Bus } from '../../server/desktop/system/bus';
import { pagePopups } from '../../server/desktop/system/page-popups';
import { Popups } from '../../server/desktop/system/popups';
import { browserWindow } from '../support/window-commands';

const { power } = getDesktop();
/**
 * Grows in order of arrival and is never emptied, so a test sees all events since the start.
 */
const powerEvents: string[] = [];
for (const name of ['lock', 'unlock', 'suspend', 'resume'] as const) {
  power.on(name, () => powerEvents.push(name));
}
/**
 * The browser is passed as a function, so it is looked up when needed and not while this module
 * loads.
 */
const popups = new Popups([pagePopups(new StandingPage(() => browserWindow().page.browser))]);

export const serviceCommands = {
  /** Answers how it ended. */
  showPagePopup: (title: string) =>
    new Promise<string>((resolve) => {
      // Only the first resolve counts, so a popup that closes after its click still answers
      // "click".
      const popup = popups.show({ title, body: '', urgency: 'critical', isSilent: true });
      popup.on('click', () => resolve('click')).on('close', () => resolve('close'));
    }),
  closePagePopups: () => popups.closeAll(),

  powerEvents: () => powerEvents,
  idleState: (thresholdSeconds: number) => power.getIdleState(thresholdSeconds),
  // Sets the override on the hidden page, found by the end of its address, and not on the visible
  // one. If no such page exists, reading its targetId throws.
  async pretendIdle(state: { isUserActive: boolean; isScreenUnlocked: boolean }) {
    const { pipe } = browserWindow().page.browser;
    const { targetInfos } = await pipe.root.send('Target.getTargets');
    const hidden = targetInfos.find(({ url }) => url.endsWith('/start.html'));
    await (await pipe.attach(hidden!.targetId)).send('Emulation.setIdleOverride', state);
  },
  /** As the system's login manager does, from a connection of its own. */
  async announceSleep() {
    const bus = (await Bus.connect('system'))!;
    const [name, theBus] = ['org.freedesktop.login1', 'org.freedesktop.DBus'];
    const request = { member: 'RequestName', signature: 'su', body: [name, 0] };
    // The connection takes the login manager's name first, so that the signals come from the
    // sender a listener expects. This works only on a bus where the name may be taken.
    await bus.call(theBus, { path: '/', interface: theBus, ...request });
    const signal = { path: '/', interface: `${name}.Manager`, member: 'PrepareForSleep' };
    // True announces the sleep and false the waking, so the order gives suspend and then resume.
    for (const isStarting of [true, false]) {
      bus.broadcast({ ...signal, signature: 'b', body: [isStarting] });
    }
  },
};
