import { readdirSync } from 'node:fs';
import { posix, sep } from 'node:path';

/** Our own files whose path matches, with forward slashes on every platform. */
export function sourceFiles(pattern) {
  return readdirSync('.', { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !/^(\.|node_modules$|dist$)/.test(entry.name))
    .flatMap(({ name: folder }) =>
      readdirSync(folder, { recursive: true }).map((name) =>
        posix.join(folder, ...name.split(sep)),
      ),
    )
    .filter((file) => pattern.test(file))
    .sort();
}

/** As `sourceFiles`, narrowed to the paths that contain one of the command line's arguments. */
export function chosenFiles(pattern) {
  const wanted = process.argv.slice(2);
  const files = sourceFiles(pattern).filter(
    (file) => wanted.length === 0 || wanted.some((text) => file.includes(text)),
  );
  if (files.length > 0) return files;
  console.error(`No file matches ${wanted.join(' or ')}.`);
  process.exit(1);
}
