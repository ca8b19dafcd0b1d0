import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { buildHost } from '../../scripts/build-host.mjs';
import { bundlePrograms } from '../../scripts/bundle.mjs';
import { ANSWER_MARK, type Answer, type Commands } from './commands';
import { homeEnvironment, scratchFolder } from './scratch';
import { sharedBuild } from './shared-build';

export interface ProgramOptions {
  /** A fresh scratch folder unless given. Give the same one again to restart on the same data. */
  home?: string;
  env?: Record<string, string | undefined>;
  args?: string[];
  /**
   * Bundled as the application is: with its libraries inside, and without a source map. It starts sooner. Such a
   * program has no `await` outside of functions.
   */
  isShippedBuild?: boolean;
}

const bundlesByEntry = new Map<string, Promise<string[]>>();
const running = new Set<ChildProcess>();
process.prependOnceListener('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

/**
 * Runs a TypeScript file, named from the repository's root, as a process with its own home. A JavaScript file was built
 * earlier, and runs as it is.
 */
export async function startProgram<Served extends Commands = Commands>(
  entry: string,
  { home = scratchFolder(), env, args = [], isShippedBuild = false }: ProgramOptions = {},
): Promise<Program<Served>> {
  const script = await scriptOf(entry, isShippedBuild);
  const child = spawn(process.execPath, [...script, ...args], {
    env: { ...process.env, NODE_TEST_CONTEXT: undefined, ...homeEnvironment(home), ...env },
  });
  return new Program(child, home);
}

function scriptOf(entry: string, isShippedBuild: boolean): string[] | Promise<string[]> {
  if (entry.endsWith('.js')) return [entry];
  return isShippedBuild ? shippedScript(entry) : mappedScript(entry);
}

async function shippedScript(entry: string): Promise<string[]> {
  const folder = await sharedBuild(`shipped ${entry}`, (outdir) => buildHost(entry, outdir));
  return [join(folder, 'main.js')];
}

async function mappedScript(entry: string): Promise<string[]> {
  if (!bundlesByEntry.has(entry)) bundlesByEntry.set(entry, bundlePrograms([entry]));
  return ['--enable-source-maps', ...(await bundlesByEntry.get(entry)!)];
}

/** A started process. `call` reaches the commands that it gave to `serveCommands`. */
export class Program<Served extends Commands = Commands> {
  readonly home: string;
  /** The exit code, or the name of the signal that ended it. */
  readonly exited: Promise<number | string>;
  readonly #child: ChildProcess;
  readonly #settlersById = new Map<number, (answer: Answer) => void>();
  #output = '';
  #lastId = 0;

  constructor(child: ChildProcess, home: string) {
    this.#child = child;
    this.home = home;
    running.add(child);
    createInterface(child.stdout!).on('line', (line) => this.#takeLine(line));
    createInterface(child.stderr!).on('line', (line) => this.#takeLine(line));
    child.stdin!.on('error', () => {}); // a write to a killed process; its calls fail below
    this.exited = new Promise((resolve) => {
      child.once('close', (code, signal) => {
        running.delete(child);
        for (const [id, settle] of this.#settlersById) settle(this.#endedAnswer(id));
        resolve(code ?? signal!);
      });
    });
  }

  /** Everything it has printed so far, answers aside. */
  get output(): string {
    return this.#output;
  }

  call<Name extends keyof Served & string>(
    name: Name,
    ...args: Parameters<Served[Name]>
  ): Promise<Awaited<ReturnType<Served[Name]>>> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const settle = ({ value, error }: Answer) => {
        this.#settlersById.delete(id);
        if (error === undefined) resolve(value as Awaited<ReturnType<Served[Name]>>);
        else reject(new Error(error));
      };
      if (!running.has(this.#child)) return settle(this.#endedAnswer(id));
      this.#settlersById.set(id, settle);
      this.#child.stdin!.write(`${JSON.stringify({ id, name, args })}\n`);
    });
  }

  stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | string> {
    this.#child.kill(signal);
    return this.exited;
  }

  #takeLine(line: string): void {
    if (!line.startsWith(ANSWER_MARK)) {
      this.#output += `${line}\n`;
      return;
    }
    if (!line.endsWith(ANSWER_MARK)) return; // cut short by a kill
    const answer: Answer = JSON.parse(line.slice(ANSWER_MARK.length, -ANSWER_MARK.length));
    this.#settlersById.get(answer.id)?.(answer);
  }

  #endedAnswer(id: number): Answer {
    return { id, error: `The program has ended. It printed:\n${this.#output}` };
  }
}
