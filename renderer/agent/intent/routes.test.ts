import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mediaCleanupCapabilities, mediaCleanupDeclaration } from './media-cleanup.ts';
import { type AgentRoute, decideAgentRoute } from './route-decision.ts';
import { refineRouteCapabilities, skillRequiredCapabilities } from './route-refinement.ts';

const route: AgentRoute = {
  routeKind: 'direct',
  routeOwner: 'direct',
  artifact: 'video.generate',
  requiredCapabilities: ['canvas', 'media', 'comfyui'],
};

test('a new word of the user changes what his request needs', () => {
  const cases: [text: string, capabilities: readonly string[]][] = [
    ['再生成一段视频', ['canvas', 'media', 'comfyui']],
    ['给它加上转场', ['canvas', 'media', 'clip']],
    ['生成视频并剪辑成片', ['canvas', 'media', 'comfyui', 'clip']],
  ];
  for (const [text, capabilities] of cases) {
    assert.deepEqual(refineRouteCapabilities(route, text).requiredCapabilities, capabilities, text);
  }
  assert.equal(refineRouteCapabilities(route, '写一个视频脚本').artifact, 'text.planning');
  // A text card has its own text written.
  const written = decideAgentRoute({ userText: '请根据以下要求生成剧本，再把完整正文写回同一节点。' });
  assert.deepEqual(written.kind === 'owned-route' && written.route.requiredCapabilities, ['canvas']);
  const skilled = refineRouteCapabilities(route, '再来一次', { status: 'selected', skillId: 'clip-studio' });
  assert.ok(skilled.requiredCapabilities.includes('clip'));
  assert.deepEqual(skillRequiredCapabilities('any', '剪辑一下'), ['canvas', 'clip']);
  assert.deepEqual(skillRequiredCapabilities('any', '不要生成视频'), ['canvas']);

  const skill = { status: 'selected', skillId: 'refactoring-ui' } as const;
  const owned = decideAgentRoute({ userText: '生成一张海报', creativeSkill: skill });
  assert.partialDeepStrictEqual(owned, { route: { routeOwner: 'skill-owned', artifact: 'refactoring-ui' } });
  const workflow = { id: 'short-drama' };
  const staged = decideAgentRoute({ userText: '你好', workflow });
  const unclear = decideAgentRoute({ userText: '你好', workflow, creativeSkill: { status: 'conflict' } });
  assert.partialDeepStrictEqual(staged, { kind: 'delegate-router', expectedOwner: 'staged-workflow' });
  assert.partialDeepStrictEqual(unclear, { kind: 'delegate-router', expectedOwner: 'direct' });
});

test('a skill that cleans up says what it needs, or is refused', () => {
  const skill = (cleanup: object) => [{ name: 'clean', title: 'Clean', cleanup }] as never;
  const needed = (requiredCapabilities: readonly string[]) =>
    mediaCleanupCapabilities(skill({ kind: 'image', requiredCapabilities }), 'clean');
  assert.deepEqual(needed(['canvas', 'media']), ['canvas', 'media']);
  for (const wrong of [[], ['canvas', 'canvas'], ['director']]) {
    assert.throws(() => needed(wrong), { message: 'MEDIA_CLEANUP_CAPABILITIES_INVALID:clean' });
  }
  const task = (actionId: string) =>
    mediaCleanupDeclaration(skill({ kind: 'image', tasks: [{ actionId }] }), 'image');
  assert.throws(() => task('video.stabilize'), /MEDIA_CLEANUP_ACTION_INVALID/);
  assert.throws(() => mediaCleanupDeclaration([], 'audio'), /MEDIA_CLEANUP_DECLARATION_MISSING:audio/);
});
