// `@orvel-app/orvel-package/testing`: what a package's tests import.
export * from './start-package';
