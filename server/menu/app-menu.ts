/*
 * Builds the application menu and hands it to the desktop in one go. Labels and check marks are
 * computed while the menu is built, whereas click handlers do their work, and look up the desktop,
 * when they run. Account and menu bar actions are passed on to other modules; installing the CLI,
 * switching its database access and the About box are handled here through dialogs.
 */
import { installCliCommand, isCliInstalled } from '../cli-installer/installer';
import type { CredentialStore } from '../credentials/credential-store';
import { getDesktop } from '../desktop/current';
import type { CommandItem, Menu, MenuItem, MenuRole } from '../desktop/types';
import { copySecretKey, copyUserId, logout } from './account-actions';
import { toggleMenuBar } from './appearance';
import { confirm } from './boxes';

/** The parts of the host that the menu's items act on. */
export interface AppMenuServices {
  credentialStore: CredentialStore;
  /**
   * Read once per menu setup, for the first state of the check mark.
   */
  isDbAccessEnabled(): boolean;
  /**
   * Called with true only after the user has confirmed, and with false at once.
   */
  setDbAccessEnabled(isEnabled: boolean): void;
}

export function setupAppMenu(services: AppMenuServices): void {
  const { app, menu } = getDesktop();
  const isMac = app.platform === 'darwin';
  const about: MenuItem = { label: 'About Orvel', click: showAbout };
  const file: Menu = { label: 'File', items: fileItems(services, isMac) };
  const menus = [file, editMenu(), viewMenu(isMac), windowMenu(isMac)];
  if (isMac) {
    // On macOS the application's own menu comes first in the bar, so it is put before File. It
    // repeats File's items after About. Elsewhere About goes into a Help menu at the end.
    menus.unshift({ label: app.name, items: [about, 'separator', ...file.items] });
  } else {
    // Disabled because it only shows text and has nothing to do on a click.
    const version = { label: `Version ${app.version}`, isDisabled: true };
    menus.push({ label: 'Help', items: [version, about] });
  }
  menu.set(menus);
}

function fileItems(services: AppMenuServices, isMac: boolean): MenuItem[] {
  const { credentialStore } = services;
  // `isCliInstalled` is asked while this list is built, so the label says what was true then, not
  // what is true when the menu opens.
  return [
    { label: 'Copy User ID', click: () => copyUserId(credentialStore) },
    { label: 'Copy Secret Key', click: () => copySecretKey(credentialStore) },
    'separator',
    { label: `${isCliInstalled() ? 'Reinstall' : 'Install'} CLI Command...`, click: installCli },
    {
      label: 'Enable CLI Database Access',
      isChecked: services.isDbAccessEnabled(),
      // The handler needs the item itself, because it takes the check mark back when the user
      // declines.
      click: (checkbox) => switchDbAccess(checkbox, services),
    },
    'separator',
    { label: 'Logout', click: () => logout(credentialStore) },
    'separator',
    { label: 'Quit', shortcut: isMac ? 'Cmd+Q' : 'Ctrl+Q', click: () => getDesktop().app.quit() },
  ];
}

function editMenu(): Menu {
  const clipboardItems = standard('cut', 'copy', 'paste', 'selectAll');
  return { label: 'Edit', items: [...standard('undo', 'redo'), 'separator', ...clipboardItems] };
}

function viewMenu(isMac: boolean): Menu {
  // Used on Windows and Linux only: on macOS the menu bar belongs to the system, not to a window.
  // The separator is part of the group, so that leaving the group out leaves no double separator.
  const menuBarItems: MenuItem[] = [
    {
      label: 'Toggle Menu Bar',
      shortcut: 'Alt+M',
      click: (_item, window) => toggleMenuBar(window),
    },
    'separator',
  ];
  return {
    label: 'View',
    items: [
      ...standard('reload', 'forceReload', 'toggleDevTools'),
      'separator',
      ...(isMac ? [] : menuBarItems),
      ...standard('resetZoom', 'zoomIn', 'zoomOut'),
      'separator',
      ...standard('toggleFullScreen'),
    ],
  };
}

function windowMenu(isMac: boolean): Menu {
  const items = isMac ? standard('minimize', 'zoom') : standard('minimize', 'zoom', 'close');
  return { label: 'Window', items };
}

/**
 * Turns role names into items without label or handler, so their text and behaviour are left to
 * the desktop.
 */
function standard(...roles: MenuRole[]): MenuItem[] {
  return roles.map((role) => ({ role }));
}

/**
 * Both outcomes end in a box, with the installer's own message as the detail.
 */
async function installCli(): Promise<void> {
  const { success, message: detail } = await installCliCommand();
  await getDesktop().dialog.message(
    success
      ? { type: 'info', title: 'CLI Installation', message: 'CLI Installed', detail }
      : { type: 'error', title: 'CLI Installation Failed', message: 'Installation Failed', detail },
  );
}

/**
 * The mark has already changed when this runs, so `isChecked` is what the user asks for, not what
 * was in force.
 */
async function switchDbAccess(checkbox: CommandItem, services: AppMenuServices): Promise<void> {
  if (checkbox.isChecked) {
    // The answer becomes the mark: "Cancel" unticks the item again and leaves the setting
    // untouched. Turning access off needs no question.
    checkbox.isChecked = await confirm('Enable', {
      title: 'Enable Database Access',
      message: 'Enable CLI Database Access?',
      detail:
        'This allows the CLI to execute read-only SQL queries against your local database. Only enable this if you trust the CLI tools accessing your data.',
    });
    if (checkbox.isChecked) services.setDbAccessEnabled(true);
  } else {
    services.setDbAccessEnabled(false);
  }
}

async function showAbout(): Promise<void> {
  const { app, dialog } = getDesktop();
  const detail = `Version ${app.version}`;
  await dialog.message({ type: 'info', title: 'About Orvel', message: 'Orvel', detail });
}
