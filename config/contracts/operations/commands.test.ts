import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LOCAL_BACKEND_COMMANDS } from './commands.ts';

test('clients see 92 methods, domain by domain', () => {
  assert.equal(LOCAL_BACKEND_COMMANDS.length, 92);
  const runs = LOCAL_BACKEND_COMMANDS.reduce<[string, number][]>((found, { domain }) => {
    if (found.at(-1)?.[0] === domain) found.at(-1)![1] += 1;
    else found.push([domain, 1]);
    return found;
  }, []);
  assert.deepEqual(runs, [
    ['project', 26],
    ['canvas', 18],
    ['asset', 14],
    ['generation', 6],
    ['agent', 10],
    ['plugin', 6],
    ['comfy', 7],
    ['skill', 2],
    ['plugin', 3],
  ]);
});
