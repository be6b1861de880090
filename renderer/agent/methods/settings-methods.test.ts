/*
 * Checks when a settings change must be asked about here, and how a new language is shown. Both
 * run on stub calls, without reading or writing real settings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MethodCall } from './agent-method.ts';
import { SETTINGS_METHODS } from './settings-methods.ts';

test('where others may have asked for it, nobody gets his questions in another language without his word', async () => {
  const update = SETTINGS_METHODS.find(({ declaration }) => declaration.method === 'settings.update')!;
  for (const [patch, isLed, isAsked] of [
    [{ language: 'zh' }, true, true],
    [{ language: 'zh' }, false, false],
    [{ theme: 'dark' }, true, false],
  ] as const) {
    // isAskedHere needs nothing else of the call, and the theme patch never gets as far as asking
    // it.
    const call = { hasReadOthers: async () => isLed } as unknown as MethodCall;
    assert.equal(await update.isAskedHere!({ patch }, call), isAsked);
  }
  const { targets } = await update.preview!({ patch: { language: 'zh' } }, {} as MethodCall);
  assert.deepEqual(targets, [{ id: 'language', title: '中文' }]);
});
