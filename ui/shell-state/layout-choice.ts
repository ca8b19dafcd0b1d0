import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { afterClosingPalette, registerCommand } from './commands';

/** The frames that the window can have. The shell gives each its component. */
export const LAYOUT_CHOICES = [
  {
    id: 'tabs',
    name: 'Tabs',
    description: 'The classic Orvel shell: a tab strip with one app per tab.',
    iconClassName: 'bi-window-stack',
  },
  {
    id: 'tabs-with-console',
    name: 'Tabs + Console',
    description: 'The tab strip with the Operator Console docked alongside as a resizable panel.',
    iconClassName: 'bi-layout-split',
  },
  {
    id: 'fullscreen',
    name: 'Full-screen',
    description: 'One screen at a time, no tabs — navigate with the Cmd/Ctrl+K command palette.',
    iconClassName: 'bi-fullscreen',
  },
] as const;

export const DEFAULT_ROOT_LAYOUT_ID = 'tabs';

/** An id that names no layout is tolerated: the window then shows the default one. */
export const selectedRootLayoutId = deviceVar<string>('rootLayout:selectedId', {
  defaultValue: DEFAULT_ROOT_LAYOUT_ID,
});

export function setRootLayout(id: string): void {
  selectedRootLayoutId(id);
}

export function registerLayoutCommands(): void {
  for (const { id, name, description, iconClassName } of LAYOUT_CHOICES) {
    registerCommand({
      id: `use-root-layout:${id}`,
      label: `Use ${name} Layout`,
      description,
      iconClassName,
      category: 'View',
      action: afterClosingPalette(() => setRootLayout(id)),
    });
  }
}
