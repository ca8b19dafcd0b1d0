/*
 * Bundles the window without writing it out and follows its import statements from the entry
 * points, to check that the late modules are in the bundle but not among what those statements
 * reach.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { build } from 'esbuild';

test('the window starts without evaluating the editor, the markdown renderer or the QR decoder', async () => {
  const { metafile } = await build({
    entryPoints: ['ui/main.tsx', 'ui/components/qr/qr-scanner.tsx'],
    bundle: true,
    outdir: 'unused',
    loader: { '.css': 'empty' },
    write: false,
    metafile: true,
  });
  const evaluated = new Set(['ui/main.tsx', 'ui/components/qr/qr-scanner.tsx']);
  // A Set's loop also visits entries added meanwhile, so this walks the whole static graph.
  for (const file of evaluated) {
    for (const { path, kind } of metafile.inputs[file]?.imports ?? []) {
      if (kind === 'import-statement') evaluated.add(path);
    }
  }
  const isLate = (file: string) => /node_modules\/(@?lexical\/|micromark|qr\/decode)/.test(file);
  // Otherwise the next check could pass because the pattern matches nothing.
  assert.ok(Object.keys(metafile.inputs).some(isLate));
  assert.deepEqual([...evaluated].filter(isLate), []);
});
