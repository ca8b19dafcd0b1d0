/** The folder for the sources of packages, unless the user names another. */
export const packagesRootDir = '~/orvel/packages';
