// Packages written against the guest's interface directly, without the build tool.
import type { ContractVersion } from '../../sdk/contracts/types';
import type { GuestContext, GuestGlobals } from '../../sdk/define/guest-interface';
import type {
  IsolatedPackageArtifact,
  IsolatedPackageManifest,
  IsolatedProvidedContract,
  IsolatedToolDeclaration,
} from '../../sdk/package-runtime/artifact/types';
import { newid } from '../../sdk/util/ids';

// biome-ignore lint/suspicious/noExplicitAny: what crosses into a package has no type
export type Untyped = any;

/** Runs inside the package, as text: it can use its parameters and nothing around it. */
export type GuestTool = (input: Untyped, ctx: GuestContext) => unknown;

export interface GuestPackageOptions {
  /** Ids and manifest members are taken from an earlier version, if one is given. */
  after?: GuestPackage;
  tools?: Record<string, GuestTool>;
  /** By tool name. A tool is open to everybody unless its level is set here. */
  toolSettings?: Record<string, Partial<IsolatedToolDeclaration>>;
  /** Runs inside the package as the tools do, while the source is evaluated. */
  main?: (guest: GuestGlobals, own: ContractVersion) => unknown;
  contract?: Partial<IsolatedProvidedContract>;
  manifest?: Partial<IsolatedPackageManifest>;
}

export interface GuestPackage extends ContractVersion {
  packageId: string;
  artifact: IsolatedPackageArtifact;
}

/** A package that provides one contract. */
export function guestPackage(options: GuestPackageOptions = {}): GuestPackage {
  const { after, tools = { echo: (input) => input }, toolSettings, main = () => {} } = options;
  const contract: IsolatedProvidedContract = {
    contractId: newid(),
    version: 1,
    name: 'Guest',
    tables: [],
    observables: [],
    events: [],
    alsoImplements: [],
    ...after?.artifact.manifest.provides[0],
    tools: Object.keys(tools).map((name) => ({
      name,
      usageDescription: '',
      inputFields: [],
      outputFields: [],
      suggestedAccessLevel: 0,
      ...toolSettings?.[name],
    })),
    ...options.contract,
  };
  const manifest: IsolatedPackageManifest = {
    packageId: newid(),
    version: '1.0.0',
    consumes: [],
    guestApi: 3,
    ...after?.artifact.manifest,
    provides: [contract],
    ...options.manifest,
  };
  const { contractId, version } = contract;
  const providerSource = [
    ...Object.entries(tools).map(
      ([name, tool]) => `registerContractTool('${contractId}', ${version}, '${name}', ${tool});`,
    ),
    `(${main})(globalThis, ${JSON.stringify({ contractId, version })});`,
  ].join('\n');
  return {
    packageId: manifest.packageId,
    contractId,
    version,
    artifact: { manifest, providerSource },
  };
}

/** A tool that calls any function of its context: `{ use: 'getOwnedTableRecord', args: […] }`. */
export const contextTool: GuestTool = ({ use, args }, ctx: Untyped) => ctx[use](...args);

export function withSource(
  { artifact, ...rest }: GuestPackage,
  providerSource: string,
): GuestPackage {
  return { ...rest, artifact: { ...artifact, providerSource } };
}
