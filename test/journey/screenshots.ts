import type { Program } from '../support/program';
import type { JourneyCommands } from './host';

type App = Program<JourneyCommands>;
type Theme = 'light' | 'dark';

const SETTLED = `document.fonts.ready
  .then(() => new Promise(requestAnimationFrame))
  .then(() => new Promise(requestAnimationFrame))
  .then(() => document.getAnimations().filter((each) => each instanceof CSSTransition))
  .then((transitions) => Promise.allSettled(transitions.map(({ finished }) => finished)))
  .then(() => document.documentElement.scrollWidth <= innerWidth)`;

/** Writes the screen to `.screenshots/` in both themes and both widths, and leaves it as it was. */
export async function photograph(app: App, name: string, showTheme = chooseTheme): Promise<void> {
  for (const theme of ['light', 'dark'] as const) {
    await showTheme(app, theme);
    for (const width of [390, 1280]) {
      await app.call('resize', width, 780);
      const fits = await app.call('run', SETTLED);
      await app.call('screenshot', `${name}-${theme}-${width}`);
      if (!fits) throw new Error(`"${name}" is wider than a window of ${width} pixels`);
    }
  }
}

/** Past the button, which a dialog may cover. */
async function chooseTheme(app: App, theme: Theme): Promise<void> {
  await app.call(
    'run',
    `{ const preference = OrvelSDK.deviceVar('colorModePreference');
       preference('${theme}');
       preference.loadingPromise.then(() => {}) }`,
  );
}

/** For the first run: without a store there is no setting that could choose the light theme. */
export async function paintTheme(app: App, theme: Theme): Promise<void> {
  await app.call('run', paintThemeScript(theme));
}

export function paintThemeScript(theme: Theme): string {
  return `OrvelSDK.deviceVar('colorMode')('${theme}');
    document.documentElement.dataset.bsTheme = '${theme}';
    document.body.style.backgroundColor = '${theme === 'dark' ? '#212529' : ''}'`;
}
