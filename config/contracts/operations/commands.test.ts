/*
 * Guards the command list against a method name that occurs twice, in whichever domain, and
 * against a change in the domains or the order they first appear in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LOCAL_BACKEND_COMMANDS } from './commands.ts';

test('clients find each method in one domain', () => {
  const methods = LOCAL_BACKEND_COMMANDS.map(({ method }) => method);
  assert.deepEqual(
    methods.filter((method, index) => methods.indexOf(method) !== index),
    [],
  );
  assert.deepEqual(
    [...new Set(LOCAL_BACKEND_COMMANDS.map(({ domain }) => domain))],
    ['project', 'canvas', 'asset', 'generation', 'agent', 'plugin', 'comfy', 'skill'],
  );
});
