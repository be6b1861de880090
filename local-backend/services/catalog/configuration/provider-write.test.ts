/*
 * Drives providerWrite with settings held in memory and looks at what was saved. A cli provider
 * can't be turned into another kind, and that refusal comes before anything is stored, while an
 * editable field such as the reasoning effort goes through with one save.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { providerWrite } from './provider-write.ts';

test('a program that speaks for a model becomes no other kind of provider', async () => {
  const program = { id: 'codex-cli', kind: 'cli', command: 'codex', model: 'm', enabledModels: ['m'] };
  const before = { defaultProvider: 'codex-cli', providers: [program] };
  const saved: unknown[] = [];
  const settings = {
    publicState: () => before,
    save: (provider: object) => saved.push(provider),
    remove() {},
  };
  const written = (change: object) =>
    providerWrite(settings, { ...before, providers: [{ ...program, ...change }] }, before);
  await assert.rejects(written({ kind: 'local-http' }), { code: 'AGENT_PROVIDER_CHANGE_UNSUPPORTED' });
  assert.equal(saved.length, 0);
  await written({ reasoningEffort: 'high' });
  assert.equal(saved.length, 1);
});
