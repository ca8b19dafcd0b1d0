import ids from './ids.json';

// Other devices know the package, its contract and its screens by these ids: never change one.
// `orvel new-id` prints a new one.
export const { packageId, contractId, appScreenId } = ids;

// biome-ignore format: the placeholder is replaced with its double quotes
export const packageName: string = "<package-name>";
