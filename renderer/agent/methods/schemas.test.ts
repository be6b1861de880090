import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateArguments } from '../../../config/contracts/agents/tool-arguments.ts';
import {
  AUDIO_DIALOGUE_DOCUMENT_SCHEMA,
  AUDIO_DIALOGUE_LINE_SCHEMA,
  motionRenderInputSchema,
} from './media/media-schemas.ts';

test('what a tool takes is settled by its schema', () => {
  const film = {
    sourceNodeId: 'a',
    runtime: 'script',
    title: 'Dots',
    source: 'x',
    width: 64,
    height: 1080,
    fps: 24,
    duration: 1,
  };
  const line = { id: 'l1', roleId: '', text: 'Hi', direction: '', pauseMs: 0 };
  const role = { id: 'r1', name: 'Ada', voiceId: 'v' };
  const cases: [schema: object, value: object, isValid: boolean][] = [
    [motionRenderInputSchema(['script']), film, true],
    [motionRenderInputSchema(['script']), { ...film, width: 65 }, false],
    [motionRenderInputSchema(['script']), { ...film, duration: 0.05 }, false],
    [motionRenderInputSchema(['script']), { ...film, source: 'x'.repeat(60_001) }, false],
    [AUDIO_DIALOGUE_LINE_SCHEMA, line, true],
    [AUDIO_DIALOGUE_LINE_SCHEMA, { ...line, pauseMs: 10_001 }, false],
    [AUDIO_DIALOGUE_LINE_SCHEMA, { ...line, referenceVoiceIds: ['connected', 'connected'] }, false],
    [AUDIO_DIALOGUE_LINE_SCHEMA, { ...line, referenceVoiceIds: ['library:'] }, false],
    [AUDIO_DIALOGUE_DOCUMENT_SCHEMA, { modelId: 'm', roles: [role], lines: [line] }, true],
    [AUDIO_DIALOGUE_DOCUMENT_SCHEMA, { modelId: 'm', roles: [], lines: [line] }, false],
  ];
  for (const [schema, value, isValid] of cases) {
    const check = () => validateArguments(schema, value);
    if (isValid) assert.doesNotThrow(check, JSON.stringify(value));
    else assert.throws(check, Error, JSON.stringify(value).slice(0, 200));
  }
});
