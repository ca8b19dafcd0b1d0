// One whole command, from the wrapper's start to its end, against a Node that does nothing.
import { execFileSync } from 'node:child_process';
import { startCliHost } from '../test/support/orvel-cli';
import { race, report } from './measure';

const ROUNDS = 21;

const { orvel, program } = await startCliHost();
const env = { HOME: program.home };
const timing = await race(
  () => execFileSync(orvel.path, ['tools', 'run', 'app-version'], { env }),
  () => execFileSync(process.execPath, ['-e', '0'], { env }),
  ROUNDS,
);
report({ name: 'orvel tools run app-version', ...timing, aim: 3 });
await program.stop();
