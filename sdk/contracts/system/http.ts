/*
 * Describes how an isolated package has the host make HTTPS requests for it: the limits, the
 * request and response types, and the run-time definition of the three tools. A caller picks a
 * requestId, passes it to request, and can use the same id with cancel while the request is in
 * flight. The interface and the tool list are written separately, so a new field belongs in both.
 */
import { httpContractId, orvelSystemPackageId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, tool } from './declare';

export const HTTP_CONTRACT_VERSION = 1;
/**
 * Applies when timeoutMs is left out. Both timeouts are inserted into the timeoutMs description
 * below, so changing them also changes the text that callers read.
 */
export const HTTP_DEFAULT_TIMEOUT_MS = 30_000;
/**
 * A cap, not a refusal, by the field's description: a timeoutMs of 300000 would count as 120000,
 * two minutes.
 */
export const HTTP_MAX_TIMEOUT_MS = 120_000;
/** Bounds a request's body, and a response's. */
export const HTTP_MAX_BODY_BYTES = 8 * 1024 * 1024;
export const httpProviderPackageId = orvelSystemPackageId;

export interface HttpContract {
  tools: {
    request(input: HttpRequest): Promise<HttpResponse>;
    cancel(input: { requestId: string }): Promise<{ cancelled: boolean }>;
    describePolicy(input: { packageId: string }): Promise<HttpPolicyDescription>;
  };
}

/**
 * The type lets body, bodyBase64 and multipart appear together. The tool's description settles two
 * of those cases: bodyBase64 and multipart are each used instead of body.
 */
export interface HttpRequest {
  requestId: string;
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'HEAD';
  url: string;
  headers?: Record<string, string>;
  body?: string;
  bodyBase64?: string;
  multipart?: { name: string; bodyBase64: string; filename?: string; contentType?: string }[];
  /**
   * Names a credential that the package declared, not the secret itself. Its header overwrites one
   * of the same name in headers.
   */
  credentialRef?: string;
  responseType?: 'json' | 'text' | 'base64';
  timeoutMs?: number;
}

/**
 * A 404 arrives here with ok false and does not reject the promise, so callers have to check ok or
 * status.
 */
export interface HttpResponse {
  status: number;
  ok: boolean;
  contentType: string;
  /**
   * Left unknown because its form depends on responseType: parsed JSON by default, otherwise text
   * or base64. Narrow it before use.
   */
  body: unknown;
}

export interface HttpPolicyDescription {
  allowedHosts: string[];
  /**
   * Lists names only: secretVar is the logical name of a secret, so its value must not be added
   * here.
   */
  credentials: { ref: string; header: string; secretVar: string; scope: 'user' | 'device' }[];
}

export const getHttpContractDefinition = declareSystemContract(
  httpContractId,
  HTTP_CONTRACT_VERSION,
  () => ({
    name: 'System HTTP',
    description:
      'HTTPS made by the host for isolated packages. Hosts must be declared on the package, and credentials are put in by reference.',
    tools: tools(),
  }),
);

/**
 * A function declaration, hoisted, so the definition above can refer to it before this point.
 */
function tools(): ContractTool[] {
  return [
    tool(
      'request',
      'Perform one HTTPS request to a host that the calling package declared. A response outside 2xx is returned, not raised.',
      {
        inputs: {
          'requestId: string': 'Chosen by the caller, and used to cancel.',
          'method: string': '"GET", "POST", "PUT", "PATCH", "DELETE" or "HEAD".',
          'url: string': "An absolute https URL whose host is on the package's allowlist.",
          'headers?: object': 'Request headers; credential headers are overwritten.',
          'body?: string': 'A UTF-8 body.',
          'bodyBase64?: string': 'A base64 body, used instead of body when set.',
          'multipart?: object[]':
            'Parts with name and bodyBase64, and optionally filename and contentType; used instead of body when set.',
          'credentialRef?: string': "A credential ref from the package's network declaration.",
          'responseType?: string': '"json" (the default), "text" or "base64".',
          'timeoutMs?: number': `The deadline in milliseconds: ${HTTP_DEFAULT_TIMEOUT_MS} by default, capped at ${HTTP_MAX_TIMEOUT_MS}.`,
        },
        outputs: {
          'status: number': 'The HTTP status code.',
          'ok: boolean': 'True for a 2xx status.',
          'contentType: string': "The response's content type, or empty.",
          'body: any': 'The decoded body.',
        },
      },
    ),
    tool('cancel', 'Abort one request of this package that is still in flight.', {
      inputs: { 'requestId: string': 'The id given to request.' },
      outputs: { 'cancelled: boolean': 'True when a matching request was aborted.' },
    }),
    tool('describePolicy', 'The host allowlist and the credential refs that a package declared.', {
      inputs: { 'packageId: id': 'The package whose network declaration to read.' },
      outputs: {
        'allowedHosts: string[]': 'The hostnames it may request.',
        'credentials: object[]': 'Credential refs, headers and logical secret names; never values.',
      },
    }),
  ];
}
