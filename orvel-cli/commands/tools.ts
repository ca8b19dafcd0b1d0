import { text } from 'node:stream/consumers';
import type { Command } from 'commander';
import type { ToolCatalogEntry } from '../../sdk/contracts/catalog/entry';
import type { PackagesTools } from '../../sdk/contracts/system/packages-shape';
import type { ToolCatalogContract } from '../../sdk/contracts/system/tool-catalog';
import type { Field } from '../../sdk/orm/types';
import {
  deviceOperationsToolIds,
  identityToolIds,
  packagesContractId,
  queryDatabaseToolId,
  toolCatalogContractId,
} from '../../sdk/system/ids';
import { errorMessage, resultOr } from '../../sdk/util/errors';
import { isPlainObject } from '../../sdk/util/plain-object';
import { CLI_AUTH_PATH, DB_ACCESS_IS_OFF } from '../../shared/cli-files';
import { addCommand, withHost, withSession } from '../command';
import { type HostConnection, readHomeFile } from '../host-connection';
import { fitToTerminal, printJson, printList, printWarning } from '../output';
import { readPlainTexts } from '../plain-arguments';
import { type GlobalOptions, identityOf, NOBODY_IS_SIGNED_IN, Session } from '../session';

const MOST_LISTED = 500;
const MOST_LISTED_BY_A_DEVICE = 100;
const MOST_SUGGESTED = 8;
/** The id, whether it runs, and the gaps between the columns. */
const FIXED_COLUMNS_WIDTH = 36;
const QUERY_TOOL_IDS: readonly string[] = [
  queryDatabaseToolId,
  deviceOperationsToolIds.queryDatabase,
  deviceOperationsToolIds.runTool, // which runs the other two, and what else "orvel tools run" does
];

export function addToolsCommands(program: Command): void {
  const tools = addCommand(program, 'tools', 'find and run tools', 'orvel tools list group');
  addCommand(
    tools,
    'list [words...]',
    'list the tools, or those that match; --json also shows their arguments',
    'orvel tools list create-group --json',
  ).action(withSession(list));
  addCommand(
    tools,
    'run <nameOrId> [json]',
    'run a tool and print its result as JSON; with - it takes the arguments from standard input',
    `orvel tools run create-group '{"name":"Team"}'`,
  ).action(
    withHost(async (host, options, nameOrId: string, json?: string) => {
      const session = await Session.beginIfSignedIn(host, options);
      await (session ? run(session, nameOrId, json) : runSignedOut(host, options, nameOrId, json));
    }),
  );
}

async function list(session: Session, words: string[]): Promise<void> {
  const { tools: found, isComplete } = await listTools(session, words.join(' '));
  // Every earlier version of an app's contract has left its tools in the catalog.
  const runnableNames = new Set(found.filter(isRunnable).map(({ name }) => name));
  const tools = found.filter((tool) => isRunnable(tool) || !runnableNames.has(tool.name));
  tools.sort((a, b) => a.name.localeCompare(b.name));
  const labelOf = await labelling(session);
  const usedWidth = FIXED_COLUMNS_WIDTH + Math.max(...tools.map((tool) => labelOf(tool).length));
  printList(
    session,
    tools,
    {
      ID: ({ toolId }) => toolId,
      NAME: labelOf,
      RUNS: (tool) => (isRunnable(tool) ? 'yes' : 'no'),
      DESCRIPTION: ({ usageDescription }) => fitToTerminal(usageDescription, usedWidth),
    },
    'No tool matches.',
  );
  if (isComplete) return;
  printWarning(
    session.deviceId
      ? `Another device lists at most ${MOST_LISTED_BY_A_DEVICE} tools. It still runs the others by name or id.`
      : `Only the first ${MOST_LISTED} tools are listed. Give a query to find the others.`,
  );
}

async function run(session: Session, nameOrId: string, json?: string): Promise<void> {
  const given = await readArguments(json);
  const { toolId, inputSchema } = await findExactTool(session, nameOrId);
  assertKnowsAny(inputSchema.fields, Object.keys(given));
  const args = readPlainTexts(inputSchema.fields, given);
  // The menu's switch speaks of this command, and the host cannot tell its tool runs from the window's.
  if (QUERY_TOOL_IDS.includes(toolId) && !readHomeFile(CLI_AUTH_PATH).dbAccessEnabled) {
    throw new Error(DB_ACCESS_IS_OFF);
  }
  const result = session.deviceId
    ? await session.runOnDevice(session.deviceId, toolId, args)
    : (await catalogOf(session).invokeTool({ toolId, args })).result;
  printResult(session, result);
}

/**
 * Refuses arguments that are all mistyped: a tool sees none of them, and would purge all removed groups, say, and not
 * the one named. Some are let through, since one tool takes what another has printed.
 */
function assertKnowsAny(fields: readonly Field[], given: readonly string[]): void {
  const names = fields.map(({ name }) => name);
  if (names.length === 0 || given.length === 0 || given.some((name) => names.includes(name)))
    return;
  throw new Error(`The tool takes no "${given.join('", "')}". Its arguments: ${names.join(', ')}.`);
}

function printResult(options: GlobalOptions, result: unknown): void {
  printJson(options, result);
  if (!isPlainObject(result)) return;
  if (typeof result.warning === 'string' && result.warning) printWarning(result.warning);
  if (tellsOfFailure(result)) process.exitCode = 1;
}

/** Whether something failed, be it only one part: what was refused, or one of several results. */
function tellsOfFailure({ success, refused, results }: Record<string, unknown>): boolean {
  if (success === false || (Array.isArray(refused) && refused.length > 0)) return true;
  return Array.isArray(results) && results.some((each) => isPlainObject(each) && each.ok === false);
}

/** Runs one of the tools to sign in, pair this device or recover a lost key. */
async function runSignedOut(
  host: HostConnection,
  options: GlobalOptions,
  nameOrId: string,
  json?: string,
): Promise<void> {
  const tool = Object.entries(identityToolIds).find((names) => names.includes(nameOrId));
  if (!tool || options.device !== undefined) throw new Error(NOBODY_IS_SIGNED_IN);
  printResult(options, await identityOf(host).tool(tool[0])(await readArguments(json)));
}

/** Reads the arguments, for "-" from standard input, which has more room and hides a secret. */
async function readArguments(json = '{}'): Promise<Record<string, unknown>> {
  const given = json === '-' ? await text(process.stdin) : json;
  // The reader's own message quotes the text, which may hold a secret.
  const args: unknown = resultOr(undefined, () => JSON.parse(given));
  if (!isPlainObject(args)) {
    throw new Error(
      `The arguments must be one JSON object, such as '{"name":"Team"}', and JSON has no NaN.`,
    );
  }
  // It also takes the nearest number that it can hold.
  const numbers = given.replace(/\\./g, '').replace(/"[^"]*"/g, '');
  for (const digits of numbers.match(/(?<![\d.])\d{16,}(?![\d.e])/gi) ?? []) {
    if (String(Number(digits)) === digits) continue;
    throw new Error(`${digits} has too many digits for a number. Make it a text.`);
  }
  return args;
}

/** The catalog falls back to a text search. What that finds is suggested, and never run. */
async function findExactTool(session: Session, nameOrId: string): Promise<ToolCatalogEntry> {
  const found = await getTool(session, nameOrId).catch((error) => {
    // We can name the matches better than by their ids, but not from a device's partial list.
    if (session.deviceId || !errorMessage(error).startsWith('Ambiguous tool')) throw error;
  });
  if (found && isExactly(found, nameOrId) && isRunnable(found)) return found;
  const { tools } = await listTools(session, nameOrId);
  const others = tools.filter(({ toolId }) => toolId !== found?.toolId);
  const labelOf = await labelling(session);
  throw new Error(whyNotRun(nameOrId, found ? [found, ...others] : others, labelOf));
}

type ToolLabel = (tool: ToolCatalogEntry) => string;

/** Names the app behind a tool, too: every app begins with the tool of the template. */
async function labelling(session: Session): Promise<ToolLabel> {
  const { packages } = await session.tools<PackagesTools>(packagesContractId).listPackages();
  const appNames = new Map(packages.map(({ packageId, name }) => [packageId, name]));
  return ({ name, provider }) => {
    const appName = appNames.get(provider?.activePackageId ?? '');
    return appName ? `${name} (${appName})` : name;
  };
}

function whyNotRun(nameOrId: string, matches: ToolCatalogEntry[], labelOf: ToolLabel): string {
  const named = matches.filter((tool) => isExactly(tool, nameOrId));
  const runnable = named.filter(isRunnable);
  if (runnable.length > 0) {
    return `Several tools are named "${nameOrId}". Run one by its id:${suggest(runnable, labelOf)}`;
  }
  const availability = named[0]?.availability;
  if (availability?.dispatch === 'unavailable') {
    return `The tool "${nameOrId}" cannot run. ${availability.message}`;
  }
  const similar = matches.filter(isRunnable);
  const hint =
    similar.length > 0 ? `Did you mean:${suggest(similar, labelOf)}` : 'See "orvel tools list".';
  return `There is no tool "${nameOrId}". ${hint}`;
}

function suggest(tools: ToolCatalogEntry[], labelOf: ToolLabel): string {
  return tools
    .slice(0, MOST_SUGGESTED)
    .map((tool) => `\n  ${tool.toolId}  ${labelOf(tool)}: ${tool.usageDescription}`)
    .join('');
}

async function getTool(session: Session, toolIdOrName: string) {
  const { host, deviceId, groupId } = session;
  const { tool }: { tool?: ToolCatalogEntry } = deviceId
    ? await host.call('remoteGetTool', deviceId, toolIdOrName, groupId)
    : await catalogOf(session).getTool({ toolIdOrName, runnableOnly: true });
  return tool;
}

async function listTools(session: Session, query = '') {
  type Listing = { tools: ToolCatalogEntry[] };
  const { host, deviceId, groupId } = session;
  if (!deviceId) {
    const { tools } = await catalogOf(session).listTools({ query, limit: MOST_LISTED });
    return { tools, isComplete: tools.length < MOST_LISTED };
  }
  const limit = MOST_LISTED_BY_A_DEVICE;
  const { tools } = await host.call<Listing>('remoteListTools', deviceId, limit, groupId);
  const words = query.toLowerCase().split(/\s+/);
  const isMatch = ({ toolId, name, usageDescription }: ToolCatalogEntry) =>
    words.every((word) => `${toolId} ${name} ${usageDescription}`.toLowerCase().includes(word));
  return { tools: tools.filter(isMatch), isComplete: tools.length < limit };
}

function catalogOf(session: Session) {
  return session.tools<ToolCatalogContract['tools']>(toolCatalogContractId);
}

function isExactly({ toolId, name }: ToolCatalogEntry, nameOrId: string): boolean {
  return toolId === nameOrId || name === nameOrId;
}

function isRunnable({ availability }: ToolCatalogEntry): boolean {
  return availability.dispatch === 'contract';
}
