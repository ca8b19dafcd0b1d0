/*
 * Provides the starting files of a new package and writes its name and ids into them. The default
 * template comes from a cached clone, which is brought up to date before a copy and used as it is
 * when that fails, with a warning handed to the caller; another repository is cloned directly.
 * copyTemplate has to run before fillPlaceholders, which edits the copied files in place and skips
 * those that do not exist.
 */
import { errorMessage } from '../../../sdk/util/errors';
import { KeyedQueue } from '../../../sdk/util/keyed-queue';
import type { IPackageInstallerDeps } from '../installer-deps';
import { makeFolder } from './make-folder';

export type TemplateRefreshFailure = 'offline' | 'could-not-refresh';

export interface TemplateCache {
  cachePath: string;
  /** Why the cache could not be brought up to date, and is used as it was. */
  refreshFailure?: TemplateRefreshFailure;
  warning?: string;
}

export interface PlaceholderValues {
  name: string;
  packageId: string;
  contractId: string;
  appScreenId: string;
}

const CACHE_FOLDER = '.orvel-package-template';
const FILES_WITH_PLACEHOLDERS = ['src/ids.json', 'src/consts.ts', 'README.md'];
const MAX_DETAIL_LENGTH = 240;

const OFFLINE_SIGNS =
  /unable to access|could not resolve host|failed to connect|connection (refused|timed out|reset)|network is unreachable|enotfound|etimedout|eai_again|offline|ssl connect error|could not fetch/i;

const WARNINGS_BY_FAILURE: Record<TemplateRefreshFailure, string> = {
  offline:
    'This package was created from a cached template because the template repository could not be reached (offline or network error). It may not match the latest isolate package scaffold.',
  'could-not-refresh': `This package was created from a cached template because git pull could not update ~/orvel/packages/${CACHE_FOLDER}. It may be a stale version. Local changes in that cache directory are the usual cause.`,
};

/** One creation must not copy the cache while another is still cloning it. */
const cacheTurns = new KeyedQueue();

/** Fills a new folder from the template, without its history. Answers a stale cache's warning. */
export async function copyTemplate(
  deps: IPackageInstallerDeps,
  folder: string,
  repository = deps.defaultTemplateRepo,
): Promise<string | undefined> {
  let warning: string | undefined;
  if (repository === deps.defaultTemplateRepo) {
    warning = await cacheTurns.run(deps.packagesRootDir, async () => {
      const cache = await ensureTemplateCache(deps, repository);
      await deps.fs.copyFolder(cache.cachePath, folder);
      return cache.warning;
    });
  } else {
    await deps.shell.exec('git', ['clone', '--', repository, folder]);
  }
  // Both ways can leave a .git in the folder, with which the new package would carry the
  // template's commits and origin.
  await deps.fs.remove(deps.resolvePath(folder, '.git'));
  return warning;
}

export async function ensureTemplateCache(
  deps: IPackageInstallerDeps,
  repository: string,
): Promise<TemplateCache> {
  const { shell, resolvePath, packagesRootDir } = deps;
  const cachePath = resolvePath(packagesRootDir, CACHE_FOLDER);
  // Every release has a history of its own, which only a rebase can follow.
  const isNew = await makeFolder(deps, cachePath, (folder) =>
    shell.exec('git', ['clone', '-c', 'pull.rebase=true', '--', repository, folder]),
  );
  // A clone made just now needs no pull. A failed first clone is not caught here, since there is
  // no older copy to fall back on.
  if (isNew) return { cachePath };
  // Named, or a cache that has lost its own would lead git to a repository around it.
  const git = (...args: string[]) =>
    shell.exec('git', ['--git-dir=.git', ...args], { cwd: cachePath });
  try {
    await git('remote', 'set-url', '--', 'origin', repository); // the application may have moved
    await git('pull');
    return { cachePath };
  } catch (error) {
    const refreshFailure = classifyTemplatePullFailure(error);
    // Keeps the first line of the error, cut to 240 characters including the dots.
    const line = failureText(error).trim().split('\n', 1).join('').trim();
    const detail =
      line.length > MAX_DETAIL_LENGTH ? `${line.slice(0, MAX_DETAIL_LENGTH - 3)}...` : line;
    const warning = `${WARNINGS_BY_FAILURE[refreshFailure]} ${detail}`.trim();
    return { cachePath, refreshFailure, warning };
  }
}

export function classifyTemplatePullFailure(error: unknown): TemplateRefreshFailure {
  return OFFLINE_SIGNS.test(failureText(error)) ? 'offline' : 'could-not-refresh';
}

export async function fillPlaceholders(
  { fs, resolvePath }: IPackageInstallerDeps,
  folder: string,
  { name, packageId, contractId, appScreenId }: PlaceholderValues,
): Promise<void> {
  for (const file of FILES_WITH_PLACEHOLDERS) {
    const path = resolvePath(folder, file);
    if (!(await fs.exists(path))) continue;
    const valuesByPlaceholder: Record<string, string> = {
      '"<package-name>"': quoteFor(file, name),
      '<package-name>': name,
      '<package-id>': packageId,
      '<app-screen-id>': appScreenId,
      '<contract-id>': contractId,
    };
    // The quoted form is listed first, so it is taken together with its quotes. Because the text
    // is replaced in one pass, a package named <package-id> keeps that name, and the replacing
    // function keeps $& in a name from being read as a pattern.
    const placeholders = new RegExp(Object.keys(valuesByPlaceholder).join('|'), 'g');
    const text = await fs.readFile(path);
    await fs.writeFile(
      path,
      text.replace(placeholders, (found) => valuesByPlaceholder[found] ?? found),
    );
  }
}

function quoteFor(file: string, name: string): string {
  if (file.endsWith('.json')) return JSON.stringify(name);
  return file.endsWith('.ts') ? toScriptLiteral(name) : `"${name}"`;
}

export function toScriptLiteral(text: string): string {
  // The sandbox refuses a source with these sequences, even inside a string.
  if (/<!--|-->|\b(import|eval)\s*(\(|\/\/|\/\*)/.test(text)) {
    const escaped = JSON.stringify(text).replace(/[<>()/]/g, toUnicodeEscape);
    return `String(JSON.parse(${toScriptLiteral(escaped)}))`;
  }
  const json = JSON.stringify(text).replace(/[\u2028\u2029]/g, toUnicodeEscape);
  // Picks the quote that needs fewer escapes, double on a tie: it's "x" has two double and one
  // single, so it gets single quotes.
  if (text.split('"').length <= text.split("'").length) return json;
  return `'${json.slice(1, -1).replaceAll('\\"', '"').replaceAll("'", "\\'")}'`;
}

function toUnicodeEscape(character: string): string {
  return `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;
}

function failureText(error: unknown): string {
  // Object() lets even a thrown null be asked for stderr without failing.
  return [errorMessage(error), Object(error).stderr].filter(Boolean).join('\n');
}
