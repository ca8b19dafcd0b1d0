/** Where the sources of packages lie unless the user says otherwise. */
export const packagesRootDir = '~/orvel/packages';
