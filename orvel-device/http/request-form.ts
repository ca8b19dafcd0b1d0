/*
 * Turns a package's request into the method, headers and body bytes to send. `encodeRequest`
 * validates the form, removes the headers that belong to the transport, and then builds the body
 * from multipart parts or from the plain fields. The multipart path writes its content type into
 * the same headers, so it runs after they are filled. The limits on size and method come last, as
 * they need the finished bytes.
 */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { HTTP_MAX_BODY_BYTES, type HttpRequest } from '../../sdk/contracts/system/http';

/** A package's request, checked and ready to be sent. */
export interface EncodedRequest {
  method: HttpRequest['method'];
  url: string;
  headers: Headers;
  body?: Buffer<ArrayBuffer>;
  responseType: NonNullable<HttpRequest['responseType']>;
}

const partSchema = z.object({
  name: z.string(),
  bodyBase64: z.string(),
  filename: z.string().optional(),
  contentType: z
    .string()
    .regex(/^[\x20-\x7e]+$/)
    .optional(),
});

/**
 * Zod drops the keys that are not listed here. The URL and the plain body are therefore read from
 * the input itself, and `sendRequest` checks the URL.
 */
const formSchema = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD']),
  headers: z.record(z.string()).default({}),
  multipart: z.array(partSchema).optional(),
  responseType: z.enum(['json', 'text', 'base64']).default('json'),
});

/** Headers that a package may not set. "host" would reach another site; the rest frame the message. */
const TRANSPORT_HEADERS = ['host', 'content-length', 'transfer-encoding', 'connection', 'upgrade'];

export function encodeRequest(input: HttpRequest): EncodedRequest {
  const { data: form, error } = formSchema.safeParse(input);
  if (!form) {
    const problems = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
    throw new Error(`Invalid request: ${problems.join('; ')}`);
  }
  const { method, multipart, responseType } = form;
  const headers = new Headers(form.headers);
  for (const name of TRANSPORT_HEADERS) headers.delete(name);
  // Parts win over a plain body when both are given. An empty list of parts still counts as
  // multipart and yields just the closing boundary.
  const body = multipart ? multipartBody(multipart, headers) : plainBody(input);
  if (body && body.length > HTTP_MAX_BODY_BYTES) {
    throw new Error(`The request's body is over the limit of ${HTTP_MAX_BODY_BYTES} bytes`);
  }
  if (body?.length && (method === 'GET' || method === 'HEAD')) {
    throw new Error(`A ${method} request cannot have a body`);
  }
  // An empty body becomes none: `fetch` refuses a GET with any body, even the empty text, which
  // the check above lets pass.
  return { method, url: input.url, headers, body: body?.length ? body : undefined, responseType };
}

function plainBody({ body, bodyBase64 }: HttpRequest): Buffer<ArrayBuffer> | undefined {
  if (bodyBase64 !== undefined) return Buffer.from(bodyBase64, 'base64');
  return body === undefined ? undefined : Buffer.from(body);
}

/** Sets the content type too, which names the boundary. */
function multipartBody(parts: z.infer<typeof partSchema>[], headers: Headers): Buffer<ArrayBuffer> {
  // 16 random bytes give 32 hex digits, so the contents need not be searched for a clash with the
  // boundary.
  const boundary = `orvel-${randomBytes(16).toString('hex')}`;
  headers.set('content-type', `multipart/form-data; boundary=${boundary}`);
  const pieces = parts.flatMap(({ name, filename, contentType, bodyBase64 }) => {
    const file = filename === undefined ? '' : `; filename=${quoted(filename)}`;
    const type = contentType ? `Content-Type: ${contentType}\r\n` : '';
    // The type brings its own line break, so that without one the blank line that ends a part's
    // headers still follows directly.
    const head = `--${boundary}\r\nContent-Disposition: form-data; name=${quoted(name)}${file}\r\n${type}\r\n`;
    return [Buffer.from(head), Buffer.from(bodyBase64, 'base64'), Buffer.from('\r\n')];
  });
  return Buffer.concat([...pieces, Buffer.from(`--${boundary}--\r\n`)]);
}

/** Quotes the name of a form's field as a browser does. */
function quoted(name: string): string {
  // A quote or line break would end the name early: `a"b` becomes `"a%22b"`.
  return `"${name.replace(/["\r\n]/g, encodeURIComponent)}"`;
}
