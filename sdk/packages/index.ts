export * from './package-loader';
