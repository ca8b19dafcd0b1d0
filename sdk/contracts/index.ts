export * from '../data/contracts';
export * from '../system/tool-catalog-ids';
export * from '../system/tool-catalog-migrations';
export * from './catalog/catalog';
export { describeToolCatalogRow, projectToolCatalogAccess } from './catalog/describe';
export * from './catalog/entry';
export * from './catalog/invoke';
export * from './catalog/queries';
export {
  isCompleteToolRow,
  resolvedCatalogIdentity,
  retainToolCatalogFields,
  toolCatalogTarget,
  validateToolCatalogWrite,
} from './catalog/rules';
export * from './channels';
export {
  type ContractConsumer,
  type ContractShape,
  createContractConsumer,
  type UntypedContract,
} from './consumer/consumer';
export * from './consumer/local';
export * from './consumer/members';
export type { ConsumerObservable } from './consumer/mirrored-observable';
export * from './consumer/remote';
export { contractKey } from './contract-key';
export * from './host-client/host-consumer';
export * from './host-client/host-contract';
export {
  type DataContextIdSupplier,
  type HostContractOptions,
  setDefaultHostDataContextId,
} from './host-client/host-contract-link';
export type { HostObservable } from './host-client/host-observable';
export type { HostSubscribeOptions } from './host-client/host-subscription';
export * from './host-client/host-transport';
export {
  admitToolRun,
  authorizeToolDispatch,
  dispatchAdmissionLevel,
  narrowActionPrincipal,
} from './provider/dispatch-authority';
export * from './provider/endpoint';
export * from './provider/provider';
export { sameUserContractPermissionCheck } from './provider/resolution';
export {
  type ContractResolverOptions,
  getContractResolver,
  registerContractResolver,
} from './provider/resolvers';
export * from './provider/retired-endpoint-error';
export * from './provider/system-provider';
export * from './provider/tool-arguments';
export {
  carriedDefinition,
  type DefinitionLookup,
  validateAlsoImplements,
} from './registry/also-implements';
export * from './registry/definition-schema';
export * from './registry/frozen-contracts';
export * from './registry/persistent-registry';
export * from './registry/registry';
export * from './registry/satisfies-contract';
export { contractShapeChanges, validateImmutability } from './registry/shape-changes';
export * from './router/local';
export * from './router/remote';
export { authorizeRemoteContractCall, isLocalOnlyContractId } from './router/remote-authorization';
export { isSelfTrustedContractCaller, verifyRemoteContractIdentity } from './router/remote-caller';
export * from './router/remote-endpoint';
export * from './router/router';
export * from './system';
export * from './system-contracts';
export * from './transports';
export * from './types';
