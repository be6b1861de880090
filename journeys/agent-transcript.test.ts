// The agent has a recording written down, by a recogniser that really listens. An endpoint on this machine plays the model.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { AgentActionRecord } from '../config/contracts/agents/run-records.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { installListener } from '../stand-ins/listeners/listening-installation.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, isCalled, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { takeShot } from './page-actions.ts';
import { changeCanvas, nodesOf } from './stored-edit.ts';

/**
 * Has a spoken WAV made, imports it as an audio card and lets a scripted tool call transcribe it,
 * then checks the written card and the record of the action. The listener's variables go into
 * process.env before the application is opened, so that what is started from there can inherit
 * them.
 */
const media = createTestMedia({ after });
const listener = installListener();
after(() => listener.remove());
Object.assign(process.env, listener.env);
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page } = await browserCanvas({ after });

test('what is said in a recording stands beside it, and counts as done', async () => {
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await chooseStandIn(page, endpoint);
  // FFmpeg's flite source speaks this sentence, so the words that the recogniser should hear are
  // known beforehand.
  const sentence = "flite=text='hello world this is a test':voice=slt";
  const sourcePath = media.make('hello.wav', '-f', 'lavfi', '-i', sentence);
  // The import is told the id of its card, and the tool call names its source by the same id.
  await setup.edit('/api/assets/import', { kind: 'audio', nodeId: 'hello', sourcePath });
  await openChat(page);
  endpoint.play(
    toolCall('audio.transcribe', { sourceNodeId: 'hello', settings: { language: 'en' } }, 'heard'),
    { pieces: ['It says hello.'] },
  );
  await sayInChat(page, '把这段录音转成文字');
  await seenInChat(page, 'It says hello.');
  await takeShot(page, 'agent-transcript');
  const heard = heardOf(endpoint, 'heard');
  assert.ok(heard.ok, JSON.stringify(heard));
  // The text stands in a card of its own, whose id the tool answers.
  const { nodeId } = JSON.parse(heard.result);
  const written = (await nodesOf(page)).find(({ id }) => id === nodeId);
  assert.match(String(written?.data.text), /this is a test/);
  // Whoever speaks there may be a stranger.
  assert.equal(written?.data.ofOthers, true);
  const actions = await setup.request('/api/agent/runs?projectId=default&kind=agent-action');
  // The record is found by the call id within its identity, not by its place in the list.
  const action = (actions as AgentActionRecord[]).find(({ identity }) => isCalled('heard')(identity));
  assert.deepEqual([action!.status, action!.canonicalState], ['succeeded', 'completed']);
});
