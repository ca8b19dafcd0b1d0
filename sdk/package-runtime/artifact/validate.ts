/*
 * Decides whether an unknown value is a usable package artifact, and narrows its type when it is.
 * The outer shape is checked first, then on request the guest API, then the manifest's keys and
 * the provider source. Only after that does validateManifest look into tables, contracts,
 * navigation entries and network. A module-wide WeakSet remembers manifests that passed, so a
 * repeated lenient call skips that last and costly part.
 */
import type { AppNav } from '../../system/app-nav';
import { isFilledText } from '../../util/text';
import {
  check,
  checkKeys,
  checkOptional,
  entriesAt,
  idAt,
  isObject,
  isOneOf,
  nameOf,
  objectAt,
  requiredText,
  type Unchecked,
} from './checks';
import type {
  ArtifactValidationOptions,
  IsolatedPackageArtifact,
  IsolatedPackageManifest,
} from './types';
import { validateConsumedContracts, validateProvidedContracts } from './validate-contracts';
import { validateNetwork } from './validate-network';
import { validatePackageTables } from './validate-tables';
import { ISOLATED_GUEST_API_VERSION } from './vocabulary';

const MANIFEST_KEYS = [
  'packageId',
  'version',
  'provides',
  'consumes',
  'tables',
  'network',
  'appNavs',
  'executionMode',
  'guestApi',
];
/** Manifests that have passed the check, which is slow: loading a package and installing it both ask for it. */
const checkedManifests = new WeakSet<object>();
const APP_NAV_KEYS = ['name', 'displayName', 'iconClassName', 'navigationPath', 'color'];

/** Throws on the first rule that the artifact breaks. Normalises the manifest in place. */
export function validateIsolatedPackageArtifact(
  artifact: unknown,
  options?: ArtifactValidationOptions,
): IsolatedPackageManifest {
  assertIsolatedPackageArtifact(artifact, options);
  return artifact.manifest;
}

/**
 * Strict mode also refuses unknown keys in navigation entries, and it is handed on to the table
 * and contract checks.
 */
export function assertIsolatedPackageArtifact(
  artifact: unknown,
  { strict = false, requireCurrentGuestApi, packageName }: ArtifactValidationOptions = {},
): asserts artifact is IsolatedPackageArtifact {
  check(isObject(artifact), 'Package artifact must be an object');
  checkKeys(artifact, 'artifact', ['manifest', 'providerSource']);
  const { manifest, providerSource } = artifact;
  check(isObject(manifest), 'Package artifact.manifest is required');
  // Checked before the keys: a newer build's manifest is to say "update", not name a key we don't know.
  if (requireCurrentGuestApi) checkCurrentGuestApi(manifest, packageName);
  checkKeys(manifest, 'manifest', MANIFEST_KEYS);
  // Empty text passes only for a manifest that needs no code; a missing source is refused even
  // then.
  check(
    isFilledText(providerSource) || (typeof providerSource === 'string' && needsNoCode(manifest)),
    'Package artifact.providerSource must be a non-empty string',
  );
  // A strict call never takes this exit, because the remembered pass may have been a lenient one.
  // The set goes by object identity: a parsed copy is checked again, while a change made to a
  // remembered manifest goes unnoticed.
  if (!strict && checkedManifests.has(manifest)) return;
  validateManifest(manifest, strict);
  // Reached only when nothing threw, so a refused manifest is checked anew on the next call.
  checkedManifests.add(manifest);
}

function checkCurrentGuestApi({ guestApi, packageId }: Unchecked, packageName?: string): void {
  if (guestApi === ISOLATED_GUEST_API_VERSION) return;
  const name = packageName ? `'${packageName}' (${packageId})` : packageId;
  // With the current version at 3, a guestApi of 4 asks for an update, while 2, a missing value or
  // the text "4" falls through to the rebuild message.
  if (typeof guestApi === 'number' && guestApi > ISOLATED_GUEST_API_VERSION) {
    throw new Error(`Package ${name} needs a newer version of Orvel; update Orvel to use it.`);
  }
  throw new Error(
    `Package ${name} has an unsupported guest API. Rebuild it with orvel-package; guest API 2 and packages without guestApi are no longer supported.`,
  );
}

/**
 * Absent tables count as an empty list, but absent provides does not.
 */
function needsNoCode({ guestApi, provides, tables = [] }: Unchecked): boolean {
  const isEmptyList = (list: unknown) => Array.isArray(list) && list.length === 0;
  return guestApi === ISOLATED_GUEST_API_VERSION && isEmptyList(provides) && isEmptyList(tables);
}

function validateManifest(manifest: Unchecked, strict: boolean): void {
  const { guestApi, provides, consumes, appNavs, network } = manifest;
  check(
    isOneOf(manifest.executionMode, [undefined, 'sandbox', 'privileged']),
    'manifest.executionMode must be "sandbox" or "privileged"',
  );
  check(isOneOf(guestApi, [undefined, 2, 3]), 'manifest.guestApi must be 2 or 3 when set');
  idAt(manifest.packageId, 'packageId');
  check(isFilledText(manifest.version), 'package version is required');
  // Under guest API 3 the list may be empty, yet it must still be a list. Under 2, or with no
  // guestApi, it needs an entry.
  check(
    Array.isArray(provides) && (provides.length > 0 || guestApi === ISOLATED_GUEST_API_VERSION),
    'package must provide at least one contract',
  );
  check(Array.isArray(consumes), 'package.consumes must be an array');
  // The table check is an argument, so it runs first and its names are ready for the contracts.
  validateProvidedContracts(provides, validatePackageTables(manifest, strict), strict);
  validateConsumedContracts(consumes);
  if (appNavs !== undefined) {
    const entries = entriesAt(appNavs, 'manifest.appNavs');
    manifest.appNavs = entries.map(([value, path]) => validateAppNav(value, path, strict));
  }
  if (network !== undefined) validateNetwork(network);
}

function validateAppNav(value: unknown, path: string, strict: boolean): AppNav {
  const appNav = objectAt(value, path, strict ? APP_NAV_KEYS : undefined);
  // A color of 5 is refused here in strict mode; a lenient check leaves it out of the result
  // below.
  if (strict) checkOptional(appNav, 'color', 'string', path);
  const { displayName, color } = appNav;
  return {
    name: nameOf(appNav, path),
    iconClassName: requiredText(appNav, 'iconClassName', path),
    navigationPath: requiredText(appNav, 'navigationPath', path),
    ...(typeof displayName === 'string' && { displayName }),
    ...(typeof color === 'string' && { color }),
  };
}
