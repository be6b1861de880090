/*
 * Runs both functions of the route notes with a reader that finds a video in texts containing
 * "film" and nothing in others. The single test goes through a confirmed route, a preference, a
 * kind without a route and a text that asks for no media.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMediaRouteNotes } from './agent-route-notes.ts';

test('a request for media tells the agent which model it is for', () => {
  const notes = createMediaRouteNotes((text) => (text.includes('film') ? 'video' : undefined));
  const routes = {
    video: { source: 'local', providerId: 'comfyui', modelId: 'm', workflowId: 'w' },
  } as const;
  const said = (...given: Parameters<typeof notes.mediaRouteNoteForPrompt>) =>
    notes.mediaRouteNoteForPrompt(...given).split('\n');

  const [head, line, rest] = said('a film', undefined, routes);
  assert.deepEqual([head, line], ['[已确认生成模型路由]', '视频：m；执行=local/comfyui；workflow=w']);
  assert.equal(
    notes.appendMediaRouteNote(' a film ', undefined, routes),
    `a film\n\n${head}\n${line}\n${rest}`,
  );
  assert.equal(
    said('a film', undefined, routes, 'preference')[2],
    'video：m；执行=local/comfyui；workflow=w',
  );

  assert.match(
    notes.appendMediaRouteNote('a film', undefined),
    /^a film\n\n\[生成模型路由\]\n当前请求已明确为视频操作/,
  );
  assert.equal(notes.appendMediaRouteNote(' hello ', undefined, routes), 'hello');
  // A preference needs a saved route and is empty without one, whereas the confirmed mode would
  // still name the kind.
  assert.equal(notes.mediaRouteNoteForPrompt('a film', undefined, {}, 'preference'), '');
});
