import type { DataContext } from '../context/data-context';
import type { Field, FieldType } from '../orm/types';

export interface ContractVersion {
  contractId: string;
  version: number;
}

/** A versioned declaration of what a provider offers. */
export interface ContractDefinition extends ContractVersion {
  /** "dev" while the shape may still change; without it the version is stable. */
  devTag?: string;
  name: string;
  description: string;
  tables: ContractTable[];
  tools: ContractTool[];
  observables: ContractObservable[];
  events?: ContractEvent[];
  /** False when the contract can be called before anybody has signed in. */
  requiresUserContext?: boolean;
}

export interface ContractTable {
  name: string;
  description: string;
  primaryKeyName: string;
  fields: Field[];
}

export interface ContractTool {
  name: string;
  usageDescription: string;
  inputFields: Field[];
  outputFields: Field[];
  /** The level that a caller on another user's device needs. Without it, other users may not call. */
  remoteAccessLevel?: number;
  requiresWorkflowRun?: boolean;
}

export interface ContractObservable {
  name: string;
  description: string;
  valueType: FieldType;
  value?: Omit<Field, 'name'>;
  writable: boolean;
}

export interface ContractEvent {
  name: string;
  description: string;
  payloadFields: Field[];
}

/** Other contract versions that a definition satisfies as well. */
export interface AlsoImplements {
  contractId: string;
  /** A range includes both ends. */
  version: number | { from: number; to: number };
  /** The definition of that single version, for a registry that has not seen it. */
  definition?: ContractDefinition;
}

export interface ContractRegistration {
  definition: ContractDefinition;
  alsoImplements?: readonly AlsoImplements[];
  /** Versions offered through this one; the same batch must provide them. */
  exposes?: readonly ContractVersion[];
  /** The package, if its whole batch is a release. That need not agree with builds that only this device has run. */
  releaseOf?: string;
}

export interface ConsumedContract extends ContractVersion {
  /** Ordered by preference. */
  providerPackageIds?: readonly string[];
  fallbackToDefaultProvider?: boolean;
}

export interface ContractValidationError {
  kind: 'contract' | 'table' | 'field' | 'tool' | 'observable' | 'event';
  /** The member, field or contract key concerned. */
  name: string;
  message: string;
}

export interface ContractValidationResult {
  valid: boolean;
  errors: ContractValidationError[];
}

export type ContractTransportHandler = (...args: unknown[]) => unknown;

export interface IContractTransport {
  /** Answers what the peer's handler gave, and fails with an error that holds the peer's text. */
  emit(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Answers the function that removes the handler; only its first call acts. */
  on(channel: string, handler: ContractTransportHandler): () => void;
}

export type ContractMemberKind = 'table' | 'tool' | 'observable' | 'event';

export interface ContractCall extends ContractVersion {
  member: ContractMemberKind;
  name: string;
  /** A table's method name, "run", "get", "set", "subscribe" or "unsubscribe". */
  operation: string;
  args: unknown[];
  dataContextId?: string;
  providerPackageId?: string;
  /** Another device that is to run the call. */
  targetDeviceId?: string;
  subscriptionId?: string;
  /** A table's event; only "dataChanged" exists. */
  event?: string;
}

export interface ContractNotification {
  subscriptionId: string;
  value: unknown;
  contractId: string;
  /** "event:<name>", "observable:<name>" or "table:<name>:<event>". */
  name: string;
}

export type ContractNotify = (notification: ContractNotification) => Promise<unknown>;

/** "cap" bounds the runs that a tool starts by its own level; "preserve" passes the caller's on. */
export type AuthorityPropagation = 'cap' | 'preserve';

/** The authority of one tool run. It travels with every further call that the tool makes. */
export interface ActionPrincipal {
  userId?: string;
  userAccessLevel: number;
  /** The ceiling delegated to this chain of runs. */
  delegateAccessLevel?: number;
  /** Holds all runs of the chain to that ceiling, and to this device and data context. */
  strictActionScope?: boolean;
  /** The admission level of the tool that runs under this principal. */
  callingToolAccessLevel?: number;
  authorityPropagation?: AuthorityPropagation;
}

/** Who is calling, as this process established it. It never comes from the wire. */
export interface ContractCallContext {
  callerUserId?: string;
  callerPublicKey?: string;
  /** The signed-in user of this process. */
  localUserId?: string;
  callerDeviceId?: string;
  dataContext?: DataContext;
  /** Set when a package's provider code is the caller. */
  callerPackageId?: string;
  authority?: ActionPrincipal;
}

/** The user for whom a chain of calls is made, and the authority. Each call of the chain passes them on. */
export type Caller = Pick<ContractCallContext, 'callerUserId' | 'authority'>;

export type GetVariable = (
  variableName: string,
  requestingToolId?: string,
) => Promise<string | undefined>;

export interface ToolContext {
  dataContextId: string;
  getVariable: GetVariable;
}

/** The second argument of a tool whose context is forwarded. */
export interface ToolRunContext extends ToolContext {
  callerPackageId?: string;
  actorUserId?: string;
  /** The context for the calls that the tool makes in turn. */
  callContext: ContractCallContext;
  incomingCallContext: ContractCallContext;
  authority: ActionPrincipal;
}

export interface ContractToolEntry {
  tool: {
    name: string;
    /** Absent means Self, which in a group only the founder has. */
    accessLevel?: number;
    authorityPropagation?: AuthorityPropagation;
    inputSchema?: { fields?: Field[] };
  };
  toolFn(...args: unknown[]): unknown;
}

export interface ContractEventSource {
  subscribe(handler: (value: unknown) => void): { unsubscribe(): unknown };
}

/** Any observable value: read by a call without an argument, written by a call with one. */
export interface ContractObservableSource {
  (): unknown;
  subscribe(handler: (value: unknown) => void): { dispose(): void };
}

export type ContractPermissionCheck = (
  call: ContractCall,
  context: ContractCallContext,
) => boolean | Promise<boolean>;

/** The live members behind one contract version. */
export interface ContractResolution extends ContractVersion {
  tables?: Readonly<Record<string, object>>;
  tools?: Readonly<Record<string, ContractToolEntry>>;
  observables?: Readonly<Record<string, ContractObservableSource>>;
  events?: Readonly<Record<string, ContractEventSource>>;
  observableWritability?: Readonly<Record<string, boolean>>;
  /** Whether this subscriber may receive this value of the event. */
  eventFilter?(
    eventName: string,
    value: unknown,
    context: ContractCallContext,
  ): boolean | Promise<boolean>;
  permissionCheck?: ContractPermissionCheck;
  toolContext?: ToolContext;
  /** Tools get a `ToolRunContext` even without `toolContext`. */
  forwardCallContext?: boolean;
  /** Runs every admitted tool in place of the argument check and `toolFn`. */
  invokeTool?(toolName: string, args: unknown[]): unknown;
}

/** Gives the live members of a contract version in a data context. Before sign-in there is none. */
export type ContractResolver = (scope: {
  dataContext?: DataContext;
}) => ContractResolution | Promise<ContractResolution>;

export interface ContractProviderEndpoint {
  handleCall(call: ContractCall, context?: ContractCallContext): Promise<unknown>;
  dispose(): void;
}

export interface ContractEndpointRequest extends ContractVersion {
  /** The store that the authorisation settled on. */
  dataContextId?: string;
  targetDeviceId?: string;
  /** What the caller asked for, when the router honours such requests. */
  requestedProviderPackageId?: string;
  /** The provider that was chosen. */
  providerPackageId?: string;
  context: ContractCallContext;
  notify: ContractNotify;
}

export interface ContractCallAuthorization {
  /** The contract's version that answers, when that is another one than the caller named. */
  version?: number;
  dataContextId?: string;
  providerPackageId?: string;
  context?: ContractCallContext;
}
