export * from '../system/tool-catalog-ids';
export * from '../system/tool-catalog-migrations';
export {
  carriedDefinition,
  type DefinitionLookup,
  validateAlsoImplements,
} from './also-implements';
export * from './catalog';
export {
  isCompleteToolRow,
  resolvedCatalogIdentity,
  retainToolCatalogFields,
  toolCatalogTarget,
  validateToolCatalogWrite,
} from './catalog-rules';
export * from './channels';
export {
  type ContractConsumer,
  type ContractShape,
  createContractConsumer,
  type UntypedContract,
} from './consumer';
export * from './consumer-local';
export * from './consumer-members';
export * from './consumer-remote';
export { contractKey } from './contract-key';
export * from './definition-schema';
export {
  admitToolRun,
  authorizeToolDispatch,
  dispatchAdmissionLevel,
  narrowActionPrincipal,
} from './dispatch-authority';
export * from './frozen-contracts';
export * from './host-consumer';
export * from './host-contract';
export {
  type DataContextIdSupplier,
  type HostContractOptions,
  setDefaultHostDataContextId,
} from './host-contract-link';
export type { HostObservable } from './host-observable';
export type { HostSubscribeOptions } from './host-subscription';
export * from './host-transport';
export type { ConsumerObservable } from './mirrored-observable';
export * from './provider';
export * from './provider-endpoint';
export * from './registry';
export { authorizeRemoteContractCall, isLocalOnlyContractId } from './remote-authorization';
export { isSelfTrustedContractCaller, verifyRemoteContractIdentity } from './remote-caller';
export * from './remote-endpoint';
export { sameUserContractPermissionCheck } from './resolution';
export {
  type ContractResolverOptions,
  getContractResolver,
  registerContractResolver,
} from './resolvers';
export * from './retired-endpoint-error';
export * from './router';
export * from './router-local';
export * from './router-remote';
export * from './satisfies-contract';
export { contractShapeChanges, validateImmutability } from './shape-changes';
export * from './system';
export * from './system-contracts';
export * from './tool-arguments';
export * from './transports';
export * from './types';
