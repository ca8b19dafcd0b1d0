/*
 * Joins the licence files of the installed libraries that Orvel depends on, directly or through
 * others, into one text with a headed section for each module folder.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readManifest, withDependencies } from './installed-modules';

const LICENCE_FILE = /^(licen[cs]e|copying|notice)/i;
const RULE = '='.repeat(80);

/** The licence texts of all the libraries that Orvel is built with, as each of them asks. */
export function licenceTexts(): string {
  // A set keeps the order of insertion, so the first entry is Orvel's own folder, which is left
  // out.
  const [, ...modules] = withDependencies('.');
  const sections = modules.sort().map((module) => {
    const { name, version, license, licenses } = readManifest(module);
    const kind = license ?? licenses;
    const files = readdirSync(module).filter((file) => LICENCE_FILE.test(file));
    const texts = files.map((file) => readFileSync(join(module, file), 'utf8').trim());
    const heading = `${name} ${version}: ${typeof kind === 'string' ? kind : JSON.stringify(kind)}`;
    return [RULE, heading, ...texts].join('\n\n');
  });
  return `Orvel contains these libraries, each under its own licence.\n\n${sections.join('\n\n')}\n`;
}
