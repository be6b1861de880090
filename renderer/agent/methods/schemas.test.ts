/*
 * Runs arguments through the schemas of the agent's catalogue, by the same `validateArguments` for
 * each case. A valid film and a valid script are the starting points, and each refused case
 * departs from one of them in a single respect, so a failure points to one rule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateArguments } from '../../../config/contracts/agents/tool-arguments.ts';
import { AGENT_CATALOG } from './agent-methods.ts';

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
  // `own` adds to the one line or overrides it; `roles` can be emptied to leave the script without
  // any.
  const script = (own: object, roles: object[] = [role]) => ({
    sourceNodeId: 'a',
    expectedBasis: 'a'.repeat(64),
    document: { modelId: 'm', roles, lines: [{ ...line, ...own }] },
  });
  const cases: [method: string, params: object, isValid: boolean][] = [
    ['video.render_motion', film, true],
    ['video.render_motion', { ...film, width: 65 }, false],
    ['video.render_motion', { ...film, duration: 0.05 }, false],
    ['video.render_motion', { ...film, source: 'x'.repeat(60_001) }, false],
    ['audio.dialogue.save', script({}), true],
    ['audio.dialogue.save', script({ pauseMs: 10_001 }), false],
    ['audio.dialogue.save', script({ referenceVoiceIds: ['connected', 'connected'] }), false],
    ['audio.dialogue.save', script({ referenceVoiceIds: ['library:'] }), false],
    ['audio.dialogue.save', script({}, []), false],
  ];
  for (const [name, params, isValid] of cases) {
    const { inputSchema } = AGENT_CATALOG.find(({ method }) => method === name)!;
    const check = () => validateArguments(inputSchema, params);
    // The message is cut for refused cases, since one of them holds a source of 60,001 characters.
    if (isValid) assert.doesNotThrow(check, JSON.stringify(params));
    else assert.throws(check, Error, JSON.stringify(params).slice(0, 200));
  }
});
