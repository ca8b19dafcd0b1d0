/*
 * Checks how open targets are sorted into links, paths and refusals, including the whitespace
 * around them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyHostOpenTarget } from './host-shell';

test('only web and mail links are links, and what has no scheme is a path', () => {
  // The mixed-case link must come back as written: case is ignored in comparing the scheme, but
  // not changed in the result.
  for (const url of ['HTTPS://Example.org/A', 'http://a', 'mailto:ada@example.org']) {
    assert.deepEqual(classifyHostOpenTarget(` ${url}\n`), { kind: 'browser', url });
  }
  // "my notes: old" is a path because a space can't be part of a scheme.
  for (const path of ['C:\\Users', 'c:/tmp', '~/a:b', './a', '/a', 'my notes: old']) {
    assert.deepEqual(classifyHostOpenTarget(` ${path} `), { kind: 'path', path });
  }
  for (const [target, refusal] of [
    ['C:tmp', /open refuses c: links; only http, https, mailto links or local paths/],
    ['FILE:///etc/passwd', /open refuses file:/],
    ['javascript:alert(1)', /open refuses javascript:/],
    ['  ', /open requires a target/],
    [7, /open requires a target/],
  ] as const) {
    assert.throws(() => classifyHostOpenTarget(target), refusal);
  }
});
