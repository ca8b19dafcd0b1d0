import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';
import { z } from 'zod';
import type { AuthorSignedPayload } from '../../../sdk/data/packages/author';
import { packageVersionSchema } from '../../../sdk/data/packages/versions';
import { BUNDLE_FILE_NAMES, type PackageBundles } from '../bundle-files';
import { readTar, writeTar } from './tar';

export type SignedPayload = AuthorSignedPayload & { packageAuthorSignature: string };

export interface OrvelTarball extends PackageBundles {
  payload: SignedPayload;
}

const PAYLOAD_FILE_NAME = 'pv-payload.json';
/** A few kilobytes of gzip can stand for gigabytes. */
const MAX_UNPACKED_BYTES = 128 * 1024 * 1024;
/** Parsed, a hundred megabytes of nothing but "{}" would hold up the host for minutes. */
const MAX_PAYLOAD_LENGTH = 64 * 1024;

const payloadSchema = packageVersionSchema
  .pick({
    packageId: true,
    packageVersionId: true,
    version: true,
    packageBundleFileHash: true,
    routesBundleFileHash: true,
    uiBundleFileHash: true,
    appNavs: true,
    createdBy: true,
    createdAt: true,
  })
  .partial({ createdBy: true, createdAt: true })
  .extend({
    versionTag: z.string().default(''),
    // A release that lacks one of these two fails the check of its signature later.
    publicKey: z.string().default(''),
    packageAuthorSignature: z.string().default(''),
  });

export function packOrvelTarball(contents: OrvelTarball): Promise<Uint8Array> {
  const members = new Map([
    [PAYLOAD_FILE_NAME, JSON.stringify(contents.payload)],
    [BUNDLE_FILE_NAMES.package, contents.packageBundle],
    [BUNDLE_FILE_NAMES.routes, contents.routesBundle ?? ''],
    [BUNDLE_FILE_NAMES.ui, contents.uiBundle ?? ''],
  ]);
  return promisify(gzip)(writeTar(new Map([...members].filter(([, text]) => text))));
}

/** Reads the archive and checks no hash or signature. */
export async function unpackOrvelTarball(bytes: Uint8Array): Promise<OrvelTarball> {
  const members = readTar(await promisify(gunzip)(bytes, { maxOutputLength: MAX_UNPACKED_BYTES }));
  const required = (name: string) => {
    const text = members.get(name);
    if (text === undefined) throw new Error(`Invalid orvel tarball: missing ${name}`);
    return text;
  };
  const [payloadText, packageBundle] = [
    required(PAYLOAD_FILE_NAME),
    required(BUNDLE_FILE_NAMES.package),
  ];
  if (payloadText.length > MAX_PAYLOAD_LENGTH)
    throw new Error(`Invalid orvel tarball: ${PAYLOAD_FILE_NAME} is too long`);
  const { data: payload, error } = payloadSchema.safeParse(JSON.parse(payloadText));
  if (!payload) {
    const [{ path = [], message = '' } = {}] = error?.issues ?? []; // all of them could fill the log
    throw new Error(`Invalid orvel tarball: ${PAYLOAD_FILE_NAME}: ${path.join('.')}: ${message}`);
  }
  return {
    payload,
    packageBundle,
    routesBundle: members.get(BUNDLE_FILE_NAMES.routes),
    uiBundle: members.get(BUNDLE_FILE_NAMES.ui),
  };
}
