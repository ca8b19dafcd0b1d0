export * from './package-loader';
export * from './runnable';
