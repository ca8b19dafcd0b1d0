/*
 * Checks the reading, writing and validating of isolated package artifacts, and the look-ups on
 * the contracts that validation returns. The tests start from one valid artifact, and artifactWith
 * copies it and puts single values in at given paths, so that a refusal can be traced to the value
 * put in. The table of rules pairs such a path and value with the exact message expected.
 * assertRefused compares the two, both for a rule broken alone and for two neighbouring rules
 * broken together. The table's order therefore matters: it states which of two faults validation
 * reports first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Untyped } from '../../../test/support/guest-packages';
import { newid } from '../../util/ids';
import {
  findProvidedContractObservable,
  isolatedContractToDefinition,
  ISOLATED_PACKAGE_MAGIC as MAGIC,
  packageProvidesEvent,
  packageProvidesTool,
  parseIsolatedPackageArtifact,
  readIsolatedPackageEnvelope,
  serializeIsolatedPackageArtifact,
  validateIsolatedPackageArtifact,
} from '.';

/**
 * Made anew on each run, so expected messages have to be built from these constants and can't
 * contain a literal id.
 */
const [packageId, contractId, otherId] = [newid(), newid(), newid()];
const idField = { name: 'id', type: 'id' };
const textField = { name: 'text', type: 'string' };
/**
 * titleField has to name a string field of the table: "text" is accepted here, while the rules
 * below show "id" refused.
 */
const mentions = { kind: 'memo', label: 'Memo', titleField: 'text', route: 'memo?id={id}' };
/**
 * The primary key must be among the fields and have the type id. The order of the fields matters
 * too, since the rules below change "text" as fields[1].
 */
const table = { name: 'notes', primaryKeyName: 'id', fields: [idField, textField], mentions };
/**
 * The timeout is the highest that is accepted; the rules below go one over it, with 120001.
 */
const tool = { name: 'find', usageDescription: '', inputFields: [textField], timeoutMs: 120_000 };
/**
 * Kept without its persistent variable, because this is the form in which a contract's definition
 * shows the observable. The contract below adds the variable.
 */
const observable = { name: 'size', description: '', valueType: 'number', writable: true };
/**
 * The default has to fit the observable's valueType: the number 1 passes, the string "1" is
 * refused. Scope and name together identify the variable, as "user:size" in the message about
 * exposing it twice.
 */
const persistentVar = { scope: 'user', name: 'size', defaultValue: 1 };
const event = { name: 'saved', description: '' };
const credential = { ref: 'api', secretVar: 'api:key', header: 'X-Key', format: 'Key {secret}' };
/**
 * Its version must equal the one that alsoImplements declares for it, which is 1; a rule below
 * sets 2 here and is refused.
 */
const definition = {
  contractId: otherId,
  version: 1,
  name: 'Other',
  description: '',
  tables: [],
  tools: [],
  observables: [],
};
/**
 * Tables are given by name alone and refer to the manifest's own. The second tool is private, so
 * that the last test can tell what a definition leaves out from what a look-up still finds.
 */
const contract = {
  contractId,
  version: 2,
  name: 'Notes',
  tools: [tool, { name: 'tidy', usageDescription: '', private: true }],
  tables: [{ name: 'notes' }],
  observables: [{ ...observable, persistentVar }],
  events: [event],
  alsoImplements: [{ contractId: otherId, version: 1, definition }],
};
/**
 * Everything in here has to survive JSON, since artifactWith copies it that way. It also has to
 * stay valid as a whole: one fault in it could be reported in place of the one that a rule puts
 * in.
 */
const sound = {
  providerSource: 'code',
  manifest: {
    packageId,
    version: '1.0.0',
    guestApi: 3,
    provides: [contract],
    consumes: [{ contractId: otherId, version: 1 }],
    tables: [table],
    appNavs: [{ name: 'Notes', iconClassName: '', navigationPath: '' }],
    network: { allowedHosts: ['api.example'], credentials: [credential] },
  },
};

/** The sound artifact with values put in, each at a path inside the manifest as messages write it. */
function artifactWith(valuesByPath: Record<string, unknown> = {}): Untyped {
  // A fresh copy for each call, so that no change reaches the shared constants or another test.
  const artifact = JSON.parse(JSON.stringify(sound));
  for (const [path, value] of Object.entries(valuesByPath)) {
    // "manifest.tables[0].fields[1].type" becomes the keys tables, 0, fields, 1 and type. The
    // first four lead to the owner, on which the last is set, so every step but the last must
    // already exist.
    const keys = path.replace(/^manifest\./, '').match(/\w+/g)!;
    // Cloned in a way that keeps undefined and Date, which JSON would drop or turn into a string;
    // some rules depend on receiving exactly those. An undefined value leaves its key present.
    keys.slice(0, -1).reduce((owner, key) => owner[key], artifact.manifest)[keys.at(-1)!] =
      structuredClone(value);
  }
  return artifact;
}

/**
 * Gives exactly as many levels as asked for, the innermost having no fields of its own. Depth 16
 * is the deepest accepted; at 17 the message points at the fields of the sixteenth level.
 */
const nestedFields = (depth: number): object[] => [
  { name: 'a', type: 'object', ...(depth > 1 && { fields: nestedFields(depth - 1) }) },
];

test('an artifact is written normalised, and read back whatever surrounds it', () => {
  // Mixes what is kept with what is dropped: optional goes because 1 is not true, and future
  // because it is unknown, while isArray and enumValues stay.
  const given = { ...textField, optional: 1, isArray: true, future: true, enumValues: ['a'] };
  const text = serializeIsolatedPackageArtifact(
    artifactWith({
      'provides[0].tools[0].inputFields': [given, ...nestedFields(16)],
      'appNavs[0].color': 5,
      'tables[0].mentions.future': 1,
      'network.credentials': undefined,
    }),
  );
  // The marker is written out rather than taken from MAGIC, so that changing the constant fails
  // here. The dot matches no line break, which holds the JSON to a single line.
  assert.match(text, /^ORVEL_ISOLATED_PACKAGE_V1\n\{.*\}\n$/);
  // Only the first line break is replaced, the one that ends the marker line. Reading has to cope
  // with blanks before the marker and a CRLF after it. Strict mode passing also shows that writing
  // has already dropped the unknown settings.
  const { manifest } = parseIsolatedPackageArtifact(` \n${text.replace('\n', '\r\n ')}`, {
    strict: true,
  });
  // The comparison is strict, so a dropped setting must be absent altogether and not merely
  // undefined.
  assert.deepEqual(manifest.provides[0]!.tools[0]!.inputFields[0], {
    ...textField,
    isArray: true,
    enumValues: ['a'],
  });
  // A table without a version number gets 1, and the unknown mention setting is gone.
  assert.deepEqual(manifest.tables, [{ ...table, versionNumber: 1 }]);
  assert.deepEqual(manifest.appNavs, sound.manifest.appNavs);
  assert.deepEqual(manifest.network?.credentials, []);

  // A package may provide no contract and leave its tables undefined; these then come back as an
  // empty list.
  const screensOnly = { ...artifactWith({ provides: [], tables: undefined }), providerSource: '' };
  assert.deepEqual(validateIsolatedPackageArtifact(screensOnly).tables, []);
});

test('a text that is no artifact is refused', () => {
  // A blank between the marker and its line break is enough for the text not to count as an
  // artifact.
  assert.throws(
    () => readIsolatedPackageEnvelope(`${MAGIC} \n{}`),
    /Bundle is not an isolated package artifact/,
  );
  assert.throws(() => readIsolatedPackageEnvelope(`\n${MAGIC}`), /is missing its JSON envelope/);
  // The final dot asks for at least one character of the JSON parser's own message, whose wording
  // depends on the engine.
  assert.throws(() => readIsolatedPackageEnvelope(`${MAGIC}\n{`), /artifact JSON is invalid: ./);
  // Whole messages are compared here. The second case lacks a manifest as well, so it also shows
  // that an unknown key is reported before a missing one.
  const refusals: [unknown, string][] = [
    [[], 'Package artifact must be an object'],
    [{ extra: 1 }, 'artifact.extra is not supported by isolated package artifacts'],
    [{}, 'Package artifact.manifest is required'],
    [
      { ...artifactWith({ provides: [] }), providerSource: ' ' },
      'Package artifact.providerSource must be a non-empty string',
    ],
  ];
  for (const [artifact, message] of refusals)
    assert.throws(() => validateIsolatedPackageArtifact(artifact), { message });
});

test('another guest interface is named before anything else that is wrong', () => {
  // Returns a function for assert.throws to call. The unknown setting "future" would be refused by
  // itself, which proves that the guest interface is checked first.
  const validate = (guestApi: unknown, packageName?: string) => () =>
    validateIsolatedPackageArtifact(artifactWith({ guestApi, future: 1 }), {
      requireCurrentGuestApi: true,
      packageName,
    });
  assert.throws(validate(4, 'Notes'), {
    message: `Package 'Notes' (${packageId}) needs a newer version of Orvel; update Orvel to use it.`,
  });
  // An older number, none at all and a string are treated alike. No package name is passed, so the
  // message has the id only.
  for (const guestApi of [2, undefined, '3']) {
    assert.throws(validate(guestApi), RegExp(`Package ${packageId} has an unsupported guest API`));
  }
  // Without requireCurrentGuestApi the older interface 2 is still valid, so the option alone makes
  // the difference.
  validateIsolatedPackageArtifact(artifactWith({ guestApi: 2 }));
});

const UNSUPPORTED = '@ is not supported by isolated package artifacts';
/**
 * Each path is spelled as its message spells it, some with "manifest." and some without;
 * artifactWith accepts both.
 */
const [T, C, N] = ['manifest.tables[0]', 'provides[0]', 'manifest.network'];
const [F, TOOL, O, A] = [
  `${T}.fields[1]`,
  `${C}.tools[0]`,
  `${C}.observables[0]`,
  `${C}.alsoImplements[0]`,
];
/**
 * The same id and version as the contract above, for the rules on a contract that exposes,
 * implements or repeats itself.
 */
const ownVersion = { contractId, version: 2 };

/** In the order in which the rules apply. "@" in a message stands for the path. */
const RULES: [path: string, value: unknown, message: string][] = [
  ['manifest.future', 1, UNSUPPORTED],
  ['manifest.executionMode', 'root', '@ must be "sandbox" or "privileged"'],
  ['manifest.guestApi', 4, '@ must be 2 or 3 when set'],
  ['packageId', 'x', '@ must be a valid 25-character peer id, got "x"'],
  ['version', ' ', 'package version is required'],
  ['provides', {}, 'package must provide at least one contract'],
  ['consumes', undefined, 'package.consumes must be an array'],
  ['manifest.tables', null, '@ must be an array'],
  [T, [], '@ must be an object'],
  [`${T}.packageId`, packageId, `${T} must not declare packageId`],
  [`${T}.future`, 1, UNSUPPORTED],
  [`${T}.name`, '', '@ is required'],
  [`${T}.description`, 1, '@ must be a string'],
  [`${T}.localOnly`, 1, '@ must be a boolean'],
  [`${T}.primaryKeyName`, '', '@ is required'],
  [`${T}.fields`, [], '@ must not be empty'],
  [`${F}.name`, undefined, '@ is required'],
  [`${F}.type`, 'text', '@ must be a FieldType'],
  [`${F}.enumValues`, [], '@ must be a non-empty array'],
  [`${F}.enumValues`, [1], '@ must all be string values'],
  [F, { ...idField, enumValues: [packageId] }, '@.enumValues must all be id values'],
  [
    F,
    { name: 'a', type: 'any', enumValues: [1, 'a', null] },
    '@.enumValues must all be strings, numbers, or booleans',
  ],
  [`${F}.fields`, [], '@ is only allowed on object fields'],
  [F, nestedFields(17)[0], `@${'.fields[0]'.repeat(15)}.fields nests more than 16 levels deep`],
  [`${T}.primaryKeyName`, 'key', '@ "key" is not present in fields'],
  [`${T}.primaryKeyName`, 'text', '@ must refer to a field of type id'],
  [`${T}.versionNumber`, 0, '@ must be a positive integer'],
  [
    `${T}.indexes`,
    [{ fields: ['text'], unique: true }],
    '@[0] can be unique only on a local-only table',
  ],
  [`${T}.signedKey`, [], '@ needs signedBy'],
  [`${T}.mentions.titleField`, 'id', '@ "id" must be a string field'],
  ['manifest.tables[1]', table, 'manifest declares duplicate table "notes"'],
  [
    'manifest.tables[1]',
    { ...table, name: 'more' },
    'manifest declares mention kind "memo" on two tables',
  ],
  [`${C}.future`, 1, UNSUPPORTED],
  [`${C}.version`, 1.5, '@ must be a positive integer, got 1.5'],
  [`${C}.name`, '', '@ is required'],
  [`${C}.tools`, undefined, '@ must be an array'],
  [`${TOOL}.code`, '', UNSUPPORTED],
  [`${TOOL}.usageDescription`, undefined, '@ is required'],
  [`${TOOL}.outputFields`, {}, '@ must be an array'],
  [`${TOOL}.authorityPropagation`, 'raise', '@ must be cap or preserve'],
  [`${TOOL}.private`, 1, '@ must be a boolean'],
  [`${TOOL}.suggestedAccessLevel`, 101, '@ must be an integer 0–100'],
  [`${TOOL}.remoteAccessLevel`, -1, '@ must be an integer 0–100'],
  [`${TOOL}.timeoutMs`, 120_001, '@ must be an integer from 1 to 120000'],
  [`${C}.tools[1]`, tool, `${C} declares duplicate tool "find"`],
  [`${C}.tables[0]`, table, '@ must contain only a package table name'],
  [`${C}.tables[0]`, { name: 'lost' }, '@ references undeclared package table "lost"'],
  [`${O}.valueType`, 'Date', '@ must be a JSON-compatible FieldType'],
  [`${O}.value`, {}, '@.type must be a FieldType'],
  [`${O}.writable`, undefined, '@ must be a boolean'],
  [`${O}.persistentVar.scope`, 'world', '@ is invalid'],
  [`${O}.persistentVar.defaultValue`, undefined, '@ is required'],
  [`${O}.persistentVar.defaultValue`, [new Date()], '@ must be JSON-compatible'],
  [`${O}.persistentVar.defaultValue`, '1', '@ must match observable valueType number'],
  [
    `${C}.observables[1]`,
    { ...observable, name: 'b', persistentVar },
    `${C} exposes persistent variable "user:size" more than once`,
  ],
  [`${C}.events[0].description`, 1, '@ is required'],
  [`${C}.events[1]`, event, `${C} declares duplicate event "saved"`],
  [C, { ...ownVersion, name: 'Empty', tools: [] }, '@ must declare at least one contract member'],
  [`${A}.version`, { from: 1, to: 2 }, `${A}.definition needs a single version`],
  [`${A}.definition.tools`, [{ inputFields: [{}] }], '@[0].inputFields[0].name is required'],
  [`${A}.definition.name`, '', `${A}.definition is invalid: `],
  [`${A}.definition.version`, 2, `${A}.definition must be the declared contract version`],
  [A, { contractId, version: '1' }, '@.version must be an integer or inclusive range'],
  [A, { contractId, version: { from: 2, to: 1 } }, '@.version.from must not exceed .to'],
  [`${C}.exposes`, [ownVersion], "@[0]: a contract can't expose itself"],
  [
    `${C}.exposes`,
    Array(2).fill({ contractId, version: 1 }),
    `@[1]: ${contractId}@1 is exposed twice`,
  ],
  ['provides[1]', contract, `Duplicate provided contract ${contractId}@2`],
  [A, ownVersion, `${C} also implements ${contractId}@2, which the package provides explicitly`],
  [
    `${C}.exposes`,
    [{ contractId, version: 1 }],
    `${C} exposes ${contractId}@1, which the package doesn't provide`,
  ],
  ['consumes[0].optional', 'yes', '@ must be a boolean'],
  ['consumes[0].providerPackageIds', [1], '@[0] must be a valid 25-character peer id, got "1"'],
  ['manifest.appNavs[0].navigationPath', undefined, '@ is required'],
  [`${N}.allowedHosts`, [], '@ must be a non-empty array'],
  ...[
    'Api.example',
    'a.example:1',
    'https://a.example',
    '-a.example',
    'a.example\n',
    'a'.repeat(64),
  ].map((host): (typeof RULES)[number] => [
    `${N}.allowedHosts[0]`,
    host,
    '@ must be a lowercase hostname with no scheme, port, or path',
  ]),
  [`${N}.allowedHosts[0]`, '10.0.0.1', '@ must be a hostname, not an IP address'],
  [`${N}.allowedHosts[1]`, 'api.example', `${N} declares duplicate host "api.example"`],
  [`${N}.credentials[0].ref`, '1a', '@ must be a short identifier'],
  [`${N}.credentials[0].secretVar`, 'a b', '@ must be a logical persistent-variable name'],
  [`${N}.credentials[0].scope`, 'group', '@ must be "user" or "device"'],
  [`${N}.credentials[0].header`, 'X: y', '@ must be an HTTP header name'],
  [`${N}.credentials[0].format`, 'Key', '@ must contain {secret}'],
  [`${N}.credentials[1]`, credential, `${N} declares duplicate credential ref "api"`],
];

function assertRefused(
  artifact: unknown,
  [path, , message]: (typeof RULES)[number],
  strict = false,
) {
  // Only a leading "@" is replaced: "@ is required" at manifest.tables[0].name becomes
  // "manifest.tables[0].name is required". Messages that name another place are given in full.
  const expected = message.replace(/^@/, path);
  assert.throws(
    () => validateIsolatedPackageArtifact(artifact, { strict }),
    (error: Error) => {
      // Cuts off whatever follows "is invalid: ", even over several lines, so that a rule can end
      // there and leave the nested reason open.
      assert.equal(error.message.replace(/(is invalid: ).*/s, '$1'), expected);
      return true;
    },
    expected,
  );
}

// Comparing each rule with its successor pins the order step by step. A new rule therefore has to
// go where validation applies it, not at the end of the table.
test('every rule has its own text, and the first one that is broken is told', () => {
  for (const [position, rule] of RULES.entries()) {
    const [path, value] = rule;
    assertRefused(artifactWith({ [path]: value }), rule);
    // The last rule has no successor and is paired with itself, which the next check then skips.
    const [laterPath, laterValue] = RULES[position + 1] ?? rule;
    // Two rules can't be broken together if one path lies within the other: with tools set to
    // undefined, for instance, there is no tools[0] left to change.
    const isApart = !laterPath.includes(path) && !path.includes(laterPath);
    // With packageId "x" and version " " both put in, the message must be the one about packageId,
    // the earlier rule.
    if (isApart) assertRefused(artifactWith({ [laterPath]: laterValue, [path]: value }), rule);
  }
});

test('strict mode refuses what a reader drops', () => {
  const rules: typeof RULES = [
    [`${F}.future`, 1, UNSUPPORTED],
    [`${O}.value`, { name: 'a', type: 'number' }, UNSUPPORTED.replace('@', '@.name')],
    [`${T}.mentions.future`, 1, '@ is not a mention source setting'],
    ['manifest.appNavs[0].future', 1, UNSUPPORTED],
    ['manifest.appNavs[0].color', 1, '@ must be a string'],
  ];
  for (const rule of rules) {
    // Must not throw: the same value that strict mode refuses on the next line is merely dropped
    // by default.
    validateIsolatedPackageArtifact(artifactWith({ [rule[0]]: rule[1] }));
    assertRefused(artifactWith({ [rule[0]]: rule[1] }), rule, true);
  }
});

test("a contract's definition tells nothing of how it is served, and the look-ups find the rest", () => {
  // Zero is put in because it is a real access level that must not be lost as if it were unset.
  const { provides, tables } = validateIsolatedPackageArtifact(
    artifactWith({ [`${TOOL}.remoteAccessLevel`]: 0 }),
  );
  // The table's name is expanded into its fields, without mentions or version number. The private
  // tool, the timeout, the persistent variable and alsoImplements are left out, and missing
  // descriptions and payload fields are filled in as empty.
  assert.deepEqual(isolatedContractToDefinition(provides[0]!, tables), {
    ...ownVersion,
    name: 'Notes',
    description: '',
    tables: [{ name: 'notes', description: '', primaryKeyName: 'id', fields: table.fields }],
    tools: [
      {
        name: 'find',
        usageDescription: '',
        inputFields: [textField],
        outputFields: [],
        remoteAccessLevel: 0,
      },
    ],
    observables: [observable],
    events: [{ ...event, payloadFields: [] }],
  });
  // Fields come from the tables passed in, so a contract can't be turned into a definition without
  // its package's own tables.
  assert.throws(
    () => isolatedContractToDefinition(provides[0]!, []),
    /undeclared package table "notes"/,
  );
  // The look-up finds the private tool, though the definition above doesn't list it.
  assert.equal(packageProvidesTool(provides, contractId, 2, 'tidy'), true);
  // The version has to match exactly: the event exists, but in version 2 of the contract and not
  // in version 1.
  assert.equal(packageProvidesEvent(provides, contractId, 1, 'saved'), false);
  assert.deepEqual(
    findProvidedContractObservable(provides, contractId, 2, 'size')?.persistentVar,
    persistentVar,
  );
});
