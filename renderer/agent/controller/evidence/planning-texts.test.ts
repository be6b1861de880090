/*
 * Checks two helpers for requests whose result is a text: one takes media routing notes out of the
 * execution context, the other picks what the user gets to read. Both go by the artifact of the
 * route, so each test runs the same input under more than one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { answerWithText, planningExecutionContext } from './planning-texts.ts';

const note = '[生成模型路由]\n当前请求已明确为视频操作，不得再次询问媒体类型。';
const confirmed =
  '[已确认生成模型路由]\n视频：m；执行=a/b\n当前请求的媒体类型已经由用户原话确定；不得再次询问图像、视频或音频类别。';

test('a request for a text hears nothing of the media that it might be for', () => {
  const heard = (artifact: string, executionContext: string) =>
    planningExecutionContext({ route: { artifact }, executionContext });
  // Both notes go together with their line breaks, so the neighbours end up on adjoining lines. If
  // nothing else was there, the result is undefined and not an empty string.
  assert.equal(heard('text.planning', `Before\n${note}\n${confirmed}\nAfter`), 'Before\nAfter');
  assert.equal(heard('general', `${note}\n${confirmed}`), undefined);
  // Inside a code fence the same words are quoted content, and have to stay.
  const quoted = `Before\n\`\`\`\n${note}\n\`\`\`\nAfter`;
  assert.equal(heard('general', quoted), quoted);
  assert.equal(heard('canvas.drawing', note), note);
});

test('a text that was asked for reaches the user whole, however short the verdict is', () => {
  // The executor's text lives only in the event of its completed turn; the cast covers the members
  // of a run that are left out.
  const run = (text: string, artifact = 'text.planning', toolResults: object[] = []) =>
    ({
      route: { artifact },
      toolResults,
      events: [{ sequence: 1, at: 0, type: 'provider.turn.completed', stage: 'executor', detail: { text } }],
    }) as unknown as AgentControllerRun;
  const isMutation = (method: string) => method === 'canvas.edit';
  const script = 'Scene 1. Rain on the window.';
  const answer = (given: AgentControllerRun) => answerWithText(given, 'It is fine.', isMutation);
  assert.equal(answer(run(script)), script);
  // A handover in JSON is unwrapped to its summary, so the user doesn't see the object.
  assert.equal(answer(run(JSON.stringify({ kind: 'ready_for_verification', summary: script }))), script);
  assert.equal(answer(run(script, 'general')), 'It is fine.');
  // Once a mutation has succeeded, the text of the verdict is the answer.
  const written = { callId: 'a', method: 'canvas.edit', status: 'succeeded' };
  assert.equal(answer(run(script, 'text.planning', [written])), 'It is fine.');
});
