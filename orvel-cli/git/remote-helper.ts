// Git runs `git-remote-orvel` for an address "orvel://<data context>/<repository>", and talks to it
// in lines: a command or a batch of commands, then an answer that ends with an empty line, but for options.
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Command } from 'commander';
import { errorMessage } from '../../sdk/util/errors';
import { CLI_CONFIG_PATH } from '../../shared/cli-files';
import { addCommand } from '../command';
import { HostConnection, readHomeFile } from '../host-connection';
import { Session } from '../session';
import { type PushRequest, RemoteRepository } from './remote-repository';

/**
 * Both ids have exactly 25 letters or digits, in either case, and one slash may follow. An address
 * with a further path part does not match, and `serve` refuses it.
 */
const ADDRESS = /^orvel:\/\/([0-9a-z]{25})\/([0-9a-z]{25})\/?$/i;
const USUAL_BRANCHES = ['refs/heads/main', 'refs/heads/master'];

export function addGitRemoteHelperCommand(program: Command): void {
  const description = 'serve Git for orvel:// remotes (Git runs this itself)';
  const example = 'git remote add origin orvel://<groupId>/$(orvel new-id)';
  addCommand(program, 'git-remote-helper <remote> <url>', description, example).action(serve);
}

async function serve(_remote: string, url: string): Promise<void> {
  const [, dataContextId, repositoryId] = ADDRESS.exec(url) ?? [];
  if (!dataContextId || !repositoryId) {
    throw new Error(`${url} is not of the form orvel://<group id or user id>/<repository id>.`);
  }
  const host = await HostConnection.open();
  try {
    const session = await Session.begin(host, { context: dataContextId });
    // The refs are read once here and serve the whole run. Only an error which says that nothing
    // provides the contract becomes advice on installing; others pass through unchanged.
    const repository = await RemoteRepository.open(session, repositoryId).catch((error) => {
      throw isUnprovided(error) ? notInstalled(dataContextId) : error;
    });
    for await (const commands of batches()) {
      const lines = await answer(commands, repository);
      // An option is answered by one line alone: an empty line after it would be taken for the
      // answer to the next command. A fetch, which has no lines to answer, still needs the empty
      // one.
      const end = commands[0]?.startsWith('option ') ? '' : '\n';
      process.stdout.write(`${lines.map((line) => `${line}\n`).join('')}${end}`);
    }
  } finally {
    host.dispose();
    // Input that is still open can keep the process alive, as when an error ends the loop before
    // Git has closed its side.
    process.stdin.destroy();
  }
}

/**
 * Collects fetch and push lines until an empty line, so "push a:b", "push c:d" and "" give one
 * batch of two. Other commands are batches of their own. An empty line with nothing collected ends
 * the conversation, and a batch that the input breaks off is dropped, so half a push is never
 * carried out.
 */
async function* batches(): AsyncGenerator<string[]> {
  let batch: string[] = [];
  for await (const line of createInterface({ input: process.stdin })) {
    if (/^(fetch|push) /.test(line)) batch.push(line);
    else if (line) yield [line];
    else if (batch.length === 0) return;
    else {
      yield batch;
      batch = [];
    }
  }
}

async function answer(
  commands: readonly string[],
  repository: RemoteRepository,
): Promise<string[]> {
  // The word after each command: "+a:b" for "push +a:b", "for-push" for "list for-push", and empty
  // for a bare "list".
  const operands = commands.map((command) => command.split(' ')[1] ?? '');
  switch (commands[0]?.split(' ')[0]) {
    case 'capabilities':
      return ['option', 'fetch', 'push'];
    case 'option': {
      // With "--force-with-lease", Git names the tip to push over, in quotes if its branch has an umlaut.
      const [, leasedTip] = /^option cas .*:(\w+)"?$/.exec(commands[0] ?? '') ?? [];
      // Options come before the push, so the tip is remembered until `push` judges the ref that
      // still points to it.
      if (leasedTip) repository.leasedTips.add(leasedTip);
      return [leasedTip || operands[0] === 'force-if-includes' ? 'ok' : 'unsupported'];
    }
    case 'list': {
      // A push is compared with the stored refs alone, so nothing is fetched for it.
      if (operands[0] === 'for-push') return listing(repository.refs);
      // Outside a repository, "git ls-remote" only wants to know.
      const refs = process.env.GIT_DIR ? await repository.fetch() : repository.refs;
      return [...listing(refs), ...headOf(repository.refs, refs)];
    }
    case 'fetch':
      return []; // what is listed in a repository is there already
    case 'push': {
      const requests = operands.map(parseRefspec);
      // The batch goes in one call, so that its accepted refs share one pack and are recorded
      // together.
      const refusals = await repository.push(requests);
      // Git reads one status line for each ref. Error messages can span several lines, so their
      // line breaks are folded into spaces.
      return requests.map(({ name }) =>
        refusals.has(name)
          ? `error ${name} ${refusals.get(name)?.replace(/\s+/g, ' ')}`
          : `ok ${name}`,
      );
    }
    default:
      throw new Error(`Git asked for something that this helper does not know: ${commands[0]}`);
  }
}

function listing(refs: RemoteRepository['refs']): string[] {
  return Object.keys(refs)
    .sort()
    .map((name) => `${refs[name]} ${name}`);
}

/** The line that names the main branch. Left out if that is not listed: a clone would take another for it. */
function headOf(refs: RemoteRepository['refs'], listed: RemoteRepository['refs']): string[] {
  const branches = Object.keys(refs)
    .filter((name) => name.startsWith('refs/heads/'))
    .sort();
  // "main" wins over "master", and without either the first by name does: "beta" before "dev".
  // Without branches there is no head, and no line.
  const head = USUAL_BRANCHES.find((name) => branches.includes(name)) ?? branches[0];
  return head && listed[head] ? [`@${head} HEAD`] : [];
}

/**
 * Turns "+refs/heads/a:refs/heads/b" into a forced push of "refs/heads/a" to "refs/heads/b"; the
 * slice starts at 1 to skip the plus. For ":refs/heads/b" the source is empty, which means
 * deletion.
 */
function parseRefspec(refspec: string): PushRequest {
  const isForced = refspec.startsWith('+');
  // A ref name cannot contain a colon, so the last one is the separator whatever the source looks
  // like.
  const colon = refspec.lastIndexOf(':');
  return {
    source: refspec.slice(Number(isForced), colon),
    name: refspec.slice(colon + 1),
    isForced,
  };
}

/**
 * Goes by the wording of the message, so it has to change along with the texts of those errors.
 */
function isUnprovided(error: unknown): boolean {
  return /No contract provider registered|not available locally/.test(errorMessage(error));
}

function notInstalled(dataContextId: string): Error {
  const { resourcesPath } = readHomeFile(CLI_CONFIG_PATH);
  // The configuration may be missing or spoilt, and then the advice shows a placeholder for the
  // folder.
  const resources = typeof resourcesPath === 'string' ? resourcesPath : "<Orvel's folder>";
  const lines = [
    `The Git package is not installed in ${dataContextId}, or does not run on this device. Import it with:`,
    `  orvel packages import "${join(resources, 'packages', 'git')}" -c ${dataContextId}`,
    'For it to run on other devices too, an Admin then releases it with "orvel packages promote".',
  ];
  return new Error(lines.join('\n'));
}
