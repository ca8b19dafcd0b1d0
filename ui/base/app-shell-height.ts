/** The window's height less what the page's host keeps above and below the application. */
export const APP_SHELL_HEIGHT =
  'calc(100dvh - var(--orvel-shell-top, 25px) - var(--orvel-shell-bottom, 0px))';
