// What packages' screens find as `OrvelUI`. Everything else here is the window's own.
export { isDesktop } from './globals';
export * from './hooks/use-observable';
export * from './hooks/use-on-screen';
export * from './hooks/use-promise';
export * from './hooks/use-rows';
export * from './hooks/use-subscription';
export * from './hooks/use-tool';
export { RootLayoutHost, RootLayoutHost as TabsLayoutApp } from './shell/root-layout-host';
