import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { finding } from '../failure.ts';
import { sentenceByEnding } from './endings.ts';
import { hasMessage } from './message-for.ts';

const ROOT = join(import.meta.dirname, '../../..');
const ROOMS = 'config,renderer,local-backend,server,desktop,window-bridge';
/** `failure('project_not_found')`, `new Error('ASSET_RECOVERY_UNAVAILABLE')`. */
const THROWN = /\b(?:failure|finding|thrown|refusal|Error)\(\s*'([A-Za-z][A-Za-z0-9]*(?:_[A-Za-z0-9]+)+)'/g;
/** The form that reads this text says itself what is wrong with it. */
const OF_ITS_FORM = /^provider_json_/;
/** A model reads these, and tells people of them in its own words. */
const FOR_MODELS = /^renderer\/(?:agent|plugins)\//;

test('a code that reaches people has a sentence in config/contracts/messages', () => {
  const files = globSync(`{${ROOMS}}/**/*.{ts,tsx}`, { cwd: ROOT }).map((file) => file.replaceAll('\\', '/'));
  const own = files.filter((file) => !/\.test\.ts$|\/test-[^/]*$/.test(file) && !FOR_MODELS.test(file));
  const wordless = own.flatMap((file) => {
    const codes = [...readFileSync(join(ROOT, file), 'utf8').matchAll(THROWN)].map(([, code]) => code!);
    // What the page finds wrong by itself is told to whoever looks at it. Of services, an ending may do.
    const isTold = (code: string) =>
      OF_ITS_FORM.test(code) ||
      hasMessage(finding(code)) ||
      (!file.startsWith('renderer/') && sentenceByEnding(code) !== undefined);
    return codes.filter((code) => !isTold(code)).map((code) => `${code} (${file})`);
  });
  assert.deepEqual([...new Set(wordless)], []);
});

/** `fail('AGENT_ROLE_STEP_LIMIT')`, and what a model is given another try for. */
const ENDED = /\b(?:fail|retry|again)\(\s*'([A-Z]+(?:_[A-Z]+)+)'/g;
/** Told in the words of whoever has failed. */
const IN_OTHER_WORDS = ['AGENT_SEND_FAILED', 'CANVAS_OPERATIONS_INVALID'];

test('why the agent has given up a request is said in a sentence', () => {
  const files = globSync('renderer/agent/controller/*.ts', { cwd: ROOT, exclude: ['**/*.test.ts'] });
  const codes = files.flatMap((file) =>
    [...readFileSync(join(ROOT, file), 'utf8').matchAll(ENDED)].map(([, code]) => code!),
  );
  assert.ok(codes.length > 5);
  const wordless = codes.filter((code) => !IN_OTHER_WORDS.includes(code) && !hasMessage(finding(code)));
  assert.deepEqual([...new Set(wordless)], []);
});
