import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Session } from '../session';
import { RemoteRepository } from './remote-repository';

test("whatever package answers for a group, it writes no line of its own into Git's protocol", async () => {
  const commit = 'a'.repeat(40);
  const refs = {
    'refs/heads/main': commit,
    'refs/heads/x\n\nlock /home/ann/the only copy': commit,
    'refs/heads/y': `${commit} z\n\nlock /home/ann/the only copy`,
  };
  const session = {
    tools: () => ({ 'git-read-repository': async () => ({ refs, bundles: [] }) }),
    contract: () => ({ table: () => ({}) }),
  } as unknown as Session;
  const repository = await RemoteRepository.open(session, 'any');
  assert.deepEqual(repository.refs, { 'refs/heads/main': commit });
});
