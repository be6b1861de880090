/*
 * Runs toolSettingsProblem on settings that still carry a prompt from elsewhere, which must not
 * hold up tools that take no words, and on annotate, which can't do without them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { toolSettingsProblem } from './settings-problem.ts';

test('words that were written for another tool hold up none that has no field for them', () => {
  const prompt = 'make it snow';
  const maskStrokes = [{ mode: 'erase', size: 28, points: [{ x: 50, y: 50 }] }];
  const wordless: [tool: string, settings: JsonObject][] = [
    ['remove-bg', { prompt }],
    ['layers', { prompt }],
    ['layers', { prompt, layerMode: 'foreground-background' }],
    ['panorama-repair', { prompt }],
    ['erase', { prompt, maskStrokes }],
  ];
  for (const each of wordless) assert.equal(toolSettingsProblem(...each), undefined, each[0]);
  // Without annotationMode or a prompt, annotate has to ask for words; the next line adds them and
  // nothing is missing.
  assert.equal(toolSettingsProblem('annotate', {})?.code, 'region_words_missing');
  assert.equal(toolSettingsProblem('annotate', { prompt }), undefined);
});
