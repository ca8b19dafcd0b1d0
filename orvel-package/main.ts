// `orvel-package`: the build tool of packages. It works in the current folder and needs no host.
import { watch } from 'node:fs';
import { join, resolve } from 'node:path';
import { Command } from 'commander';
import { keyOfContract } from '../sdk/contracts/contract-key';
import { coalesce } from '../sdk/util/coalesce';
import { errorMessage } from '../sdk/util/errors';
import { sleep } from '../sdk/util/timers';
import { buildPackage } from './build/build-package';
import { addContract } from './contracts/add-contract';
import { freezePackageContracts } from './contracts/frozen-file';
import { runTests } from './testing/run-tests';

/** An editor's save is several events. */
const WATCH_SETTLE_MS = 50;

/**
 * Taken once at the start; the commands all work on this folder.
 */
const folder = process.cwd();
const program = new Command('orvel-package').description(
  'Builds and tests the Orvel package in this folder.',
);

program
  .command('build')
  .description('write the manifest and the bundles to dist/')
  .option('-w, --watch', 'build again whenever a file in src/ changes')
  .action((options) => (options.watch ? buildOnEveryChange() : buildOnce()));
program
  .command('test')
  .description('build, then run test/**/*.test.ts against the build')
  .action(buildAndTest);
const contract = program.command('contract').description('work with contracts');
contract
  .command('freeze')
  .description('record the provided contract versions, whose shapes can then no longer change')
  .action(freeze);
contract
  .command('add')
  .description('write a declaration of a contract into src/contracts/')
  .argument('<file>', 'the saved result of `orvel tools run getContractDefinition`')
  .action((file: string) => console.log(`Wrote ${addContract(folder, resolve(file))}`));

// Errors of the commands end here as a message without a stack.
await program.parseAsync().catch(report);
// Without an argument it exits with `process.exitCode`, so a 1 set by `report` or by failed tests
// is kept.
process.exit(); // a declaration may have started a timer

async function buildOnce(): Promise<void> {
  const { packageId, version } = await buildPackage(folder);
  console.log(`Built version ${version}. Load it with: orvel packages reload ${packageId}`);
}

async function buildOnEveryChange(): Promise<void> {
  // The wait comes before the build, so that the files of one save are in place when it reads
  // them. The `catch` inside keeps a failed build from ending the watch: the mistake is printed,
  // and the next change builds again.
  const rebuild = coalesce(() => sleep(WATCH_SETTLE_MS).then(buildOnce).catch(report));
  // Watching begins before the first build, so a change made during that build is noticed too.
  const watcher = watch(join(folder, 'src'), { recursive: true }, () => void rebuild());
  await rebuild();
  // Never resolves, which keeps the command from reaching `process.exit()` after the first build.
  // An error of the watcher rejects it and ends the command through `report`.
  await new Promise((_, reject) => watcher.on('error', reject));
}

async function buildAndTest(): Promise<void> {
  await buildPackage(folder);
  // Failed tests set the exit code without a further message, while a failed build throws and is
  // reported.
  if (!(await runTests(folder))) process.exitCode = 1;
}

async function freeze(): Promise<void> {
  const added = await freezePackageContracts(folder);
  for (const frozen of added) console.log(`Froze ${frozen.name} (${keyOfContract(frozen)})`);
  // Tells an unchanged record apart from a command that did nothing.
  if (added.length === 0) console.log('Every provided contract version is frozen already.');
}

function report(error: unknown): void {
  console.error(errorMessage(error));
  process.exitCode = 1;
}
