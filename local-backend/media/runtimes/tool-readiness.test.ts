/*
 * Asks for the readiness of several tools while the stubbed runtimes refuse whatever they are
 * asked. Each stub throws a fixed code, and the table pairs an action and its settings with the
 * code that should come out, renamed or as thrown. Where the table expects undefined, the check
 * can't have asked a stub at all, since its refusal would show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failure } from '../../../config/contracts/failure.ts';
import type { MediaRuntimes } from './media-runtimes.ts';
import { createToolReadiness } from './tool-readiness.ts';

test('a tool says what it lacks in its own words, and only where it needs that', async () => {
  const lacks = (code: string) => async () => {
    throw failure(code);
  };
  // The cast hides that some runtimes have no stub, so a row for audio.voice-isolate or
  // video.track-composite would need one here first.
  const runtimes = {
    subtitleTranscriber: { resolveRemoval: lacks('subtitle_removal_unconfigured') },
    audioTranscriber: { resolveRuntime: lacks('whisper_missing') },
    videoSuperResolver: { resolveRuntime: lacks('VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE') },
  } as unknown as Required<MediaRuntimes>;
  const { check } = createToolReadiness({
    runtimes,
    getModelIndex: async () => [],
    resourceRoot: '/nowhere',
  });
  for (const [actionId, settings, expected] of [
    ['video.erase-subtitle', { eraseMode: 'subtitle' }, 'subtitle_removal_not_installed'],
    ['video.erase-subtitle', { eraseMode: 'inpaint' }, 'film_repair_unconfigured'],
    ['video.erase-subtitle', { eraseMode: 'inpaint', repairEngine: 'model' }, undefined],
    ['video.erase-subtitle', { eraseMode: 'track' }, undefined],
    ['video.subtitle-generate', { language: 'en' }, 'whisper_missing'],
    ['video.subtitle-generate', { subtitleAssetId: 'asset:words' }, undefined],
    ['video.nimbra-upscale', {}, 'VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE'],
    ['video.nimbra-upscale', { processingEngine: 'node-model' }, undefined],
    ['image.avatar-workbench', {}, 'avatar_tool_missing'],
    ['video.frame', {}, undefined],
  ] as const) {
    // A lacking tool doesn't make check reject, so the code is read from its result.
    const { problem } = await check({ actionId, settings });
    assert.equal(problem?.code, expected, `${actionId} ${JSON.stringify(settings)}`);
  }
});
