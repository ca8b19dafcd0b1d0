/*
 * Turns environment variables into the checked settings object from which the service starts.
 * `readSettings` passes the environment to `parseSettings`, which drops empty variables, validates
 * the rest against a schema, and either returns typed values with defaults filled in or throws one
 * error that covers the faults found. `readSettings` then derives what no single variable states,
 * such as the origin, the TLS pair and the mail limit in bytes. `parseSettings` accepts other
 * schemas too, so further variables can be read by the same rules.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import { appVersionSchema } from '../sdk/services/calls';

export type Environment = Readonly<Record<string, string | undefined>>;
export type Settings = ReturnType<typeof readSettings>;

/** Values with commas between them. */
export function listSetting(item: z.ZodType<string>) {
  // An empty array makes `flatMap` drop blank parts, so "a, ,b" gives ["a", "b"] and an unset
  // variable gives [].
  const split = (text: string) => text.split(',').flatMap((part) => part.trim() || []);
  return z.string().default('').transform(split).pipe(z.array(item).max(8));
}

/**
 * Variables arrive as text, so "200" is coerced to 200, while "0", "1.5" and "abc" fail.
 */
const count = z.coerce.number().int().positive();
const settingsSchema = z
  .object({
    ORVEL_SERVICES_URL: z
      .string()
      .regex(/^https?:\/\//)
      .url()
      .optional(),
    ORVEL_SERVICES_HOST: z.string().optional(),
    ORVEL_SERVICES_PORT: count.max(65_535).default(8080),
    ORVEL_SERVICES_DIR: z.string().default(join(homedir(), '.orvel-services')),
    ORVEL_SERVICES_TLS_KEY: z.string().optional(),
    ORVEL_SERVICES_TLS_CERT: z.string().optional(),
    ORVEL_SERVICES_BEHIND_PROXY: z.enum(['true', 'false']).default('false'),
    ORVEL_SERVICES_MAX_SOCKETS: count.default(10_000),
    ORVEL_SERVICES_MAX_SOCKETS_PER_ADDRESS: count.default(200),
    ORVEL_SERVICES_MAX_RELAYS: count.default(1000),
    ORVEL_SERVICES_MAX_ACCOUNTS: count.default(1_000_000),
    ORVEL_SERVICES_MAX_MAIL_MIB: count.default(1024),
    ORVEL_SERVICES_FEED_DIR: z.string().optional(),
    ORVEL_LATEST_APP_VERSION: appVersionSchema.optional(),
    ORVEL_LOOPBACK_ONLY: z.string().optional(),
    STUN_URL: listSetting(z.string().regex(/^stuns?:\S+$/)),
    TURN_URL: listSetting(z.string().regex(/^turns?:\S+$/)),
    TURN_SECRET: z.string().optional(),
  })
  .refine(
    (values) => !values.ORVEL_SERVICES_TLS_KEY === !values.ORVEL_SERVICES_TLS_CERT,
    'ORVEL_SERVICES_TLS_KEY and ORVEL_SERVICES_TLS_CERT go together',
  );

export function readSettings(environment: Environment) {
  const values = parseSettings(environment, settingsSchema);
  const { ORVEL_SERVICES_TLS_KEY: keyFile, ORVEL_SERVICES_TLS_CERT: certificateFile } = values;
  const { ORVEL_SERVICES_PORT: port, ORVEL_SERVICES_DIR: folder } = values;
  const ownUrl = `${keyFile ? 'https' : 'http'}://localhost:${port}`;
  return {
    /** The address by which devices know the service. What they sign for it names this. */
    origin: new URL(values.ORVEL_SERVICES_URL ?? ownUrl).origin,
    host: values.ORVEL_LOOPBACK_ONLY === 'true' ? '127.0.0.1' : values.ORVEL_SERVICES_HOST,
    port,
    folder,
    tls: keyFile && certificateFile ? { keyFile, certificateFile } : undefined,
    isBehindProxy: values.ORVEL_SERVICES_BEHIND_PROXY === 'true',
    maxSockets: values.ORVEL_SERVICES_MAX_SOCKETS,
    maxSocketsPerAddress: values.ORVEL_SERVICES_MAX_SOCKETS_PER_ADDRESS,
    maxRelays: values.ORVEL_SERVICES_MAX_RELAYS,
    maxAccounts: values.ORVEL_SERVICES_MAX_ACCOUNTS,
    maxMailBytes: values.ORVEL_SERVICES_MAX_MAIL_MIB * 1024 * 1024,
    feedFolder: values.ORVEL_SERVICES_FEED_DIR ?? join(folder, 'packages'),
    latestAppVersion: values.ORVEL_LATEST_APP_VERSION,
    stunUrls: values.STUN_URL,
    turnUrls: values.TURN_URL,
    turnSecret: values.TURN_SECRET,
  };
}

/** An empty variable counts as unset. A failure names the variables, and never quotes a value. */
export function parseSettings<Values>(
  environment: Environment,
  schema: z.ZodType<Values, z.ZodTypeDef, unknown>,
): Values {
  // Without this, an empty port would be coerced to 0 and fail, instead of taking the default
  // 8080.
  const given = Object.fromEntries(Object.entries(environment).filter(([, value]) => value));
  const parsed = schema.safeParse(given);
  if (parsed.success) return parsed.data;
  // For a bad list item the path is the variable and an index, so its first element suffices. The
  // check on the TLS pair has an empty path, so its message, which names both variables, stands
  // in.
  const faults = parsed.error.issues.map(({ path, message }) => path[0] ?? message);
  throw new Error(`Invalid settings: ${faults.join(', ')}`);
}
