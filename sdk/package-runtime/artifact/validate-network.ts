/*
 * Checks a manifest's network declaration: the hosts it lists, then the credentials that name a
 * secret and the header to carry it. Text is tested against the patterns below, and repeated hosts
 * or credential refs are refused. An absent credentials list is written into the declaration as an
 * empty one, while allowedHosts must be given.
 */
import { addOnce, check, defaultedEntriesAt, entriesAt, isOneOf, objectAt } from './checks';

const PATH = 'manifest.network';
/**
 * Allows 253 characters in total and 1 to 63 in each label, with no hyphen at a label's start or
 * end. A single label such as "localhost" passes.
 */
const HOST_NAME =
  /^(?=.{1,253}$)[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?(\.[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?)*$/;
const ONLY_NUMBERS = /^[\d.]+$/;
const CREDENTIAL_KEYS = ['ref', 'secretVar', 'scope', 'header', 'format'];
const CREDENTIAL_REF = /^[A-Za-z][\w-]{0,63}$/;
const VARIABLE_NAME = /^[A-Za-z][\w:-]{0,80}$/;
const HEADER_NAME = /^[A-Za-z0-9-]{1,64}$/;

export function validateNetwork(value: unknown): void {
  const network = objectAt(value, PATH, ['allowedHosts', 'credentials']);
  validateHosts(network.allowedHosts);
  const refs = new Set<string>();
  for (const [credential, path] of defaultedEntriesAt(network, 'credentials', PATH)) {
    const { ref, secretVar, scope, header, format } = objectAt(credential, path, CREDENTIAL_KEYS);
    check(isTextLike(ref, CREDENTIAL_REF), `${path}.ref must be a short identifier`);
    addOnce(refs, ref, `${PATH} declares duplicate credential ref "${ref}"`);
    check(
      isTextLike(secretVar, VARIABLE_NAME),
      `${path}.secretVar must be a logical persistent-variable name`,
    );
    check(
      isOneOf(scope, [undefined, 'user', 'device']),
      `${path}.scope must be "user" or "device"`,
    );
    check(isTextLike(header, HEADER_NAME), `${path}.header must be an HTTP header name`);
    // The placeholder may stand anywhere in the text, as in "Bearer {secret}".
    check(isTextLike(format, /\{secret\}/), `${path}.format must contain {secret}`);
  }
}

function validateHosts(hosts: unknown): void {
  check(Array.isArray(hosts) && hosts.length > 0, `${PATH}.allowedHosts must be a non-empty array`);
  const seen = new Set<string>();
  for (const [host, path] of entriesAt(hosts, `${PATH}.allowedHosts`)) {
    check(
      isTextLike(host, HOST_NAME),
      `${path} must be a lowercase hostname with no scheme, port, or path`,
    );
    check(!ONLY_NUMBERS.test(host), `${path} must be a hostname, not an IP address`);
    // Plain string comparison is enough, since the pattern has already refused uppercase letters.
    addOnce(seen, host, `${PATH} declares duplicate host "${host}"`);
  }
}

function isTextLike(value: unknown, pattern: RegExp): value is string {
  // The type comes first because test turns its argument into text: null would become "null" and
  // match several of these patterns.
  return typeof value === 'string' && pattern.test(value);
}
