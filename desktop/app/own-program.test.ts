/*
 * Checks that upToAddress drops every word after the address, and leaves a command line without an
 * address as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { upToAddress } from './own-program.ts';

test('an address that a browser hands over brings no switches along', () => {
  const own = ['node', 'main.js', '--user-data-dir=/mine'];
  const address = 'fabrio://import?kind=text';
  assert.deepEqual(upToAddress([...own, address, '--user-data-dir=//evil/share', '']), [...own, address]);
  assert.deepEqual(upToAddress(own), own);
});
