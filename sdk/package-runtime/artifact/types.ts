import type {
  AlsoImplements,
  AuthorityPropagation,
  ConsumedContract,
  ContractEvent,
  ContractObservable,
  ContractVersion,
} from '../../contracts/types';
import type { PersistentVarScope } from '../../data/settings/names';
import type { MentionSource } from '../../mentions/sources';
import type { Field, TableIndex } from '../../orm/types';
import type { AppNav } from '../../system/app-nav';

/** A package's provider side: what it declares, and the script that runs in its sandbox. */
export interface IsolatedPackageArtifact {
  manifest: IsolatedPackageManifest;
  /** Blank only for a package that provides no contract and declares no table. */
  providerSource: string;
}

/** Everything that the host must know before any of the package's code runs. */
export interface IsolatedPackageManifest {
  packageId: string;
  version: string;
  provides: IsolatedProvidedContract[];
  consumes: IsolatedConsumedContract[];
  /** Validation writes an empty list when there is none. */
  tables?: IsolatedPackageTable[];
  network?: IsolatedNetworkDeclaration;
  appNavs?: AppNav[];
  /** Absent means "sandbox". */
  executionMode?: IsolatedExecutionMode;
  guestApi?: 2 | 3;
}

export type IsolatedExecutionMode = 'sandbox' | 'privileged';

export type IsolatedFieldDeclaration = Field;

export interface IsolatedPackageTable {
  name: string;
  description?: string;
  primaryKeyName: string;
  fields: IsolatedFieldDeclaration[];
  /** Validation writes 1 when there is none. */
  versionNumber?: number;
  localOnly?: boolean;
  indexes?: TableIndex[];
  signedBy?: string;
  signedKey?: string[];
  mentions?: MentionSource;
}

export interface IsolatedProvidedContract extends ContractVersion {
  name: string;
  description?: string;
  tools: IsolatedToolDeclaration[];
  /** Tables of the manifest that are part of the contract. */
  tables: { name: string }[];
  observables: IsolatedObservableDeclaration[];
  events: IsolatedEventDeclaration[];
  alsoImplements: AlsoImplements[];
  /** Other contracts of the same package that are offered through this one. */
  exposes?: ContractVersion[];
}

export interface IsolatedToolDeclaration {
  name: string;
  usageDescription: string;
  inputFields: IsolatedFieldDeclaration[];
  outputFields: IsolatedFieldDeclaration[];
  /** The level that admits a caller, from 0 to 100. */
  suggestedAccessLevel?: number;
  /** The level that a caller on another device needs. Without it the tool stays local. */
  remoteAccessLevel?: number;
  authorityPropagation?: AuthorityPropagation;
  /** Kept out of the contract's definition. */
  private?: boolean;
  timeoutMs?: number;
}

export interface IsolatedObservableDeclaration extends ContractObservable {
  /** The package's variable that holds the value. */
  persistentVar?: { scope: PersistentVarScope; name: string; defaultValue: unknown };
}

export type IsolatedEventDeclaration = ContractEvent;

export interface IsolatedConsumedContract extends ConsumedContract {
  optional?: boolean;
}

export interface IsolatedNetworkDeclaration {
  /** Lowercase host names, without scheme, port or path. */
  allowedHosts: string[];
  /** Validation writes an empty list when there is none. */
  credentials?: IsolatedCredentialDeclaration[];
}

/** A header that the host adds to a request, so that the package never sees the secret in it. */
export interface IsolatedCredentialDeclaration {
  ref: string;
  secretVar: string;
  scope?: 'user' | 'device';
  header: string;
  /** The header's value, with "{secret}" in it. */
  format: string;
}

export interface ArtifactValidationOptions {
  /** Refuses settings that a reader would drop. Build tools set it. */
  strict?: boolean;
  requireCurrentGuestApi?: boolean;
  /** Names the package when its guest interface is refused. */
  packageName?: string;
}
