/** The version of this library, against which a package's declared SDK version is compared. */
export const SDK_VERSION = '0.33.13';
