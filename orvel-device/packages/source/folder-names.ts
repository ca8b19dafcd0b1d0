/*
 * Derives folder names: one from a package's display name, one from the last segment of a
 * repository address.
 */
import { textToBytes } from '../../../sdk/crypto/utf8';
import { newid } from '../../../sdk/util/ids';
import { simpleHash } from '../../../sdk/util/simple-hash';
import { camelCaseToHyphens } from '../../../sdk/util/text';

/** File systems allow 255 bytes for a name. */
const MAX_FOLDER_NAME_BYTES = 240;
const SHORTENED_LENGTH = 50;

/** "My List" gives "my-list". */
export function nameToFolderSlug(name: string): string {
  // Letters and digits of other scripts count only if the name has no ASCII ones.
  const words =
    name.replace(/[^a-zA-Z0-9]+/g, ' ').trim() ||
    name.replace(/[^\p{Alphabetic}\p{N}]+/gu, ' ').trim();
  if (!words) return `package-${newid()}`;
  const slug = camelCaseToHyphens(words);
  if (textToBytes(slug).length <= MAX_FOLDER_NAME_BYTES) return slug;
  // Spreading cuts between code points, never inside a surrogate pair. The hash covers the whole
  // name, so long names with the same start differ.
  return `${[...slug].slice(0, SHORTENED_LENGTH).join('')}-${simpleHash(name).toString(36)}`;
}

export function deriveRepoSlug(address: string): string {
  return address.slice(address.lastIndexOf('/') + 1).replace(/\.git$/, '');
}
