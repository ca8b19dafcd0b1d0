// The names and limits that the host and the guest must agree on.

export const ISOLATED_PACKAGE_MAGIC = 'ORVEL_ISOLATED_PACKAGE_V1';
export const ISOLATED_GUEST_API_VERSION = 3;
export const ISOLATED_TOOL_TIMEOUT_MAX_MS = 120_000;
export const ISOLATED_MAX_FIELD_DEPTH = 16;

export const ISOLATED_CONSUME_HOST_MEMBER = 'contract.consume';
export const ISOLATED_TABLE_HOST_MEMBER = 'package.table';
export const ISOLATED_PERSISTENT_VAR_HOST_MEMBER = 'package.pvar';
export const ISOLATED_EVENT_HOST_MEMBER = 'contract.emit';
export const ISOLATED_OBSERVABLE_HOST_MEMBER = 'package.observable';
export const ISOLATED_CONNECT_HOST_MEMBER = 'device.connect';

/** Stands in for code that has not been read yet, so that a stored manifest can be validated. */
export const DEFERRED_PROVIDER_SOURCE = '/* provider source is read when the worker starts */';

export * from '../../define/handler-names';
