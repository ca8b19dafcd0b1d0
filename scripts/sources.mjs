import { readdirSync } from 'node:fs';
import { posix, sep } from 'node:path';

/** They are an author's tests, and run in a package that is made from the template. */
const TEMPLATE_TESTS = 'packages/template/test/';

/** Our own files whose path matches, with forward slashes on every platform. */
export function sourceFiles(pattern) {
  return sourceFolders()
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true }).map((name) =>
        posix.join(folder, ...name.split(sep)),
      ),
    )
    .filter((file) => pattern.test(file) && !file.startsWith(TEMPLATE_TESTS))
    .sort();
}

export function sourceFolders() {
  return readdirSync('.', { withFileTypes: true })
    .filter(
      (entry) => entry.isDirectory() && !/^(\.|node_modules$|dist$|release$)/.test(entry.name),
    )
    .map(({ name }) => name);
}

/** As `sourceFiles`, narrowed to the paths that contain one of the command line's arguments. */
export function chosenFiles(pattern) {
  const wanted = process.argv.slice(2).filter((word) => !word.startsWith('--'));
  const files = sourceFiles(pattern).filter(
    (file) => wanted.length === 0 || wanted.some((text) => file.includes(text)),
  );
  if (files.length > 0) return files;
  console.error(`No file matches ${wanted.join(' or ')}.`);
  process.exit(1);
}
