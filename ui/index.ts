// What packages' screens find as `OrvelUI`. Everything else here is the window's own.

export * from './base/hooks/use-observable';
export * from './base/hooks/use-on-screen';
export * from './base/hooks/use-promise';
export * from './base/hooks/use-rows';
export * from './base/hooks/use-subscription';
export * from './base/hooks/use-tool';
export { isDesktop } from './base/window-size';
export { RootLayoutHost, RootLayoutHost as TabsLayoutApp } from './shell/root-layout-host';
