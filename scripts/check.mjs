// Everything that must hold before a change lands. With arguments, only the tests they pick.
import { spawnSync } from 'node:child_process';

const wanted = process.argv.slice(2);
if (wanted.length === 0) {
  for (const script of ['types', 'lint', 'build']) {
    stopOnFailure(spawnSync(`npm run --silent ${script}`, { stdio: 'inherit', shell: true }));
  }
}
stopOnFailure(spawnSync(process.execPath, ['scripts/test.mjs', ...wanted], { stdio: 'inherit' }));

function stopOnFailure({ status }) {
  if (status !== 0) process.exit(status ?? 1);
}
