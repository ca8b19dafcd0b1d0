import { readdir } from 'node:fs/promises';

/** The folder's path, then a line for each entry. What cannot be read is left out. */
export async function describeDirectory(path: string, maxDepth: number): Promise<string> {
  const lines = [path];

  async function describe(folder: string, depth: number): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const indent = '  '.repeat(depth + 1);
    // A link to a folder counts as a file, so no link can lead in a circle.
    for (const entry of entries) if (!entry.isDirectory()) lines.push(indent + entry.name);
    for (const { name } of entries.filter((entry) => entry.isDirectory())) {
      lines.push(`${indent}${name}/`);
      if (depth < maxDepth) await describe(`${folder}/${name}`, depth + 1);
    }
  }

  await describe(path, 0);
  return lines.join('\n');
}
