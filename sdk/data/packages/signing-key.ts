import { getUserContext } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import { decryptData } from '../../crypto/boxes';
import { derivePublicBoxKey, hydrateKeys, newKeys } from '../../crypto/keys';
import { AS_FIRST_NOTE, SAME_VERSION } from '../../orm/unasked';
import { deterministicPvarId } from '../../util/ids';
import { isFilledText } from '../../util/text';
import {
  getPersistentVar,
  type PersistentVarRow,
  PersistentVars,
} from '../settings/persistent-vars-table';

export const PACKAGE_SIGNING_KEY_PREFIX = 'packageSigningKey_';

/** Begins the description's line that holds the public key, which is so known without decrypting. */
const KEY_LINE_START = 'orvel-package-signing-key:';

export type UserSecretKeySource = () => string | Promise<string>;

export interface PackageSigningKeyOptions {
  personalContext?: DataContext;
  packageId: string;
  packageName: string;
  /** The key that a package row has pinned. */
  existingPublishPublicKey?: string;
  /** Gives each of the author's devices the same seed, and so the same key, though they have yet to meet. */
  getKeySeed?(): Promise<Uint8Array>;
  /** Turns the stored, encrypted secret into its public key. */
  resolveSigningPublicKey?(storedSecret: string): Promise<string | undefined>;
}

/** Answers the package's public key. Makes one only when there is no trace of any: releases by another are refused. */
export async function ensurePackageSigningKey(options: PackageSigningKeyOptions): Promise<string> {
  const { personalContext, packageId, packageName } = options;
  const pinned = options.existingPublishPublicKey?.trim() ?? '';
  if (!personalContext) return pinned;
  const name = PACKAGE_SIGNING_KEY_PREFIX + packageId;
  const variable = await getPersistentVar(name, personalContext);
  const storedSecret = variable?.value.value;
  const cached = readKeyLine(variable?.description, packageId);
  const derived = isFilledText(storedSecret) && (await derivePublicKey(storedSecret, options));

  const [established, other] = new Set([pinned, cached, derived].filter(isFilledText));
  if (other) {
    throw new Error(
      `Package signing key mismatch for "${packageName}" (${packageId}): Packages.publishPublicKey, cached public key, and stored secret must agree. Refusing to rotate the established key.`,
    );
  }
  const made = storedSecret ? undefined : newKeys(await options.getKeySeed?.());
  // An author who has lost every device makes the pinned key again: it comes from their own.
  if (established && made?.publicKey !== established) {
    const description = withKeyLine(variable?.description, packageId, established);
    if (variable && isUsableKey(established) && description !== variable.description) {
      await PersistentVars(personalContext).save({ ...variable, description }, SAME_VERSION);
    }
    return established;
  }
  if (!made) {
    throw new Error(
      `Package "${packageName}" (${packageId}) has a signing secret pvar but no recoverable publishPublicKey, and the secret could not be hydrated. Restore publishPublicKey or unlock the signing secret before importing.`,
    );
  }

  const { secretKey, publicKey } = made;
  const row = {
    persistentVarId: deterministicPvarId(name),
    name,
    scope: 'user',
    isSecret: true,
    value: { value: secretKey },
    description: withKeyLine(`Signing key for package "${packageName}"`, packageId, publicKey),
  } as const;
  await PersistentVars(personalContext).save(row, AS_FIRST_NOTE);
  return publicKey;
}

/** The package and the public key of a variable that holds a signing key. */
export function describeSigningKey({ name, description }: PersistentVarRow) {
  if (!name.startsWith(PACKAGE_SIGNING_KEY_PREFIX)) return undefined;
  const packageId = name.slice(PACKAGE_SIGNING_KEY_PREFIX.length);
  const publicKey = readKeyLine(description, packageId);
  return publicKey ? { packageId, publicKey } : undefined;
}

/** The package's secret key, if the signed-in user has it. Never fails. */
export async function loadPackageSigningKey(
  packageId: string,
  getUserSecretKey: UserSecretKeySource,
): Promise<string | undefined> {
  try {
    const { userDataContext } = await getUserContext();
    const variable = await getPersistentVar(
      PACKAGE_SIGNING_KEY_PREFIX + packageId,
      userDataContext,
    );
    const stored = variable?.value.value;
    if (!variable?.isSecret || !isFilledText(stored)) return undefined;
    const secretKey = decryptData(stored, await getUserSecretKey());
    return isFilledText(secretKey) ? secretKey : undefined;
  } catch {
    return undefined;
  }
}

async function derivePublicKey(
  storedSecret: string,
  { resolveSigningPublicKey }: PackageSigningKeyOptions,
): Promise<string | undefined> {
  const readAsPlainKey = async () => hydrateKeys(storedSecret).publicKey;
  for (const attempt of [readAsPlainKey, resolveSigningPublicKey]) {
    const publicKey = await attempt?.(storedSecret).catch(() => undefined);
    if (isUsableKey(publicKey)) return publicKey;
  }
  return undefined;
}

function readKeyLine(description: string | undefined, packageId: string): string | undefined {
  const [line, second] = linesOf(description).filter((text) => text.startsWith(KEY_LINE_START));
  const start = keyLine(packageId, '');
  const publicKey = line?.startsWith(start) ? line.slice(start.length) : undefined;
  return second === undefined && isUsableKey(publicKey) ? publicKey : undefined;
}

function withKeyLine(description: string | undefined, packageId: string, publicKey: string) {
  const others = linesOf(description).filter((line) => !line.startsWith(KEY_LINE_START));
  return [others.join('\n'), keyLine(packageId, publicKey)].filter(Boolean).join('\n');
}

function keyLine(packageId: string, publicKey: string): string {
  return `${KEY_LINE_START}v1:${packageId}:${publicKey}`;
}

function linesOf(description = ''): string[] {
  return description.split(/\r?\n/);
}

function isUsableKey(publicKey: string | undefined): publicKey is string {
  return !!publicKey && derivePublicBoxKey(publicKey) !== null;
}
