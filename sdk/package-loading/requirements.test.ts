/*
 * Drives the requirement functions with hand-built manifests: a table of consumed entries goes
 * through packageRequirements and missingRequirements against one registered provider, and a short
 * and a huge version range go through providedContracts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notesContract } from '../../test/support/contracts';
import { providedContract } from '../../test/support/stored-packages';
import { ContractRegistry } from '../contracts/registry/registry';
import type { ConsumedContract } from '../contracts/types';
import { missingRequirements, packageRequirements, providedContracts } from './requirements';

test('a requirement is met by the package itself, or by a provider that it accepts', () => {
  const registry = new ContractRegistry();
  const { contractId, definition } = notesContract();
  registry.register('active', definition);
  const own = providedContract('Own');
  own.alsoImplements = [{ contractId, version: { from: 2, to: 3 } }];
  // The package itself covers versions 2 to 3, so version 3 is met without the registry and
  // version 4 by nobody. The entries that stay at version 1 depend on the registered provider
  // "active" and on which providers they accept.
  const cases: [Partial<ConsumedContract>, isMissing: boolean][] = [
    [{}, false],
    [{ version: 3 }, false],
    [{ version: 4 }, true],
    [{ providerPackageIds: ['absent'] }, true],
    [{ providerPackageIds: ['absent', 'active'] }, false],
    [{ providerPackageIds: ['absent'], fallbackToDefaultProvider: true }, false],
  ];
  for (const [entry, isMissing] of cases) {
    const consumes = [{ contractId, version: 1, ...entry }];
    const missing = missingRequirements(
      packageRequirements({ provides: [own], consumes }),
      registry,
    );
    assert.deepEqual(missing, isMissing ? consumes : []);
  }
});

test('provided versions are listed once each, and an endless range does not hang the host', () => {
  const versionsUpTo = (to: number) =>
    providedContracts([
      {
        contractId: 'a',
        version: 2,
        alsoImplements: [{ contractId: 'a', version: { from: 1, to } }],
      },
    ]).map(({ version }) => version);
  // Version 2 keeps its first place although the range 1 to 3 names it again.
  assert.deepEqual(versionsUpTo(3), [2, 1, 3]);
  assert.equal(versionsUpTo(Number.MAX_SAFE_INTEGER).length, 1000);
});
