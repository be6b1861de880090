/*
 * Runs the check for local sound over small variations of one audio card, some that must pass and
 * some that must be refused with a given message. Each variation changes only what it names: data
 * of the card, members of the context, call parameters, the link to a text card, or whether the
 * backend has a voice catalog. The helper builds a fresh document and backend for each, so the
 * cases share no state but the constants. Accepted cases run first and need only not throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { checkLocalAudioGeneration } from './local-audio-checks.ts';

const route = { source: 'local', providerId: 'local-adapter', modelId: 'reader' } as const;
/**
 * A single voice, no manual entry, speed up to 2 and duration up to 10: the refused cases and the
 * overlong duration of the accepted one are measured against these limits.
 */
const CATALOG = {
  schema: 'fabrio.audio-voice-catalog.v1',
  modelId: 'reader',
  status: 'ready',
  task: 'speech',
  voices: [{ id: 'anna', name: 'Anna', kind: 'builtin' }],
  allowManual: false,
  referenceAudio: false,
  capabilities: {
    speed: { minimum: 0.5, maximum: 2, step: 0.1 },
    duration: { minimum: 1, maximum: 10, step: 1 },
  },
};
const LINK = {
  id: 'link',
  sourceNodeId: 'words',
  sourcePortId: 'canvas-source',
  targetNodeId: 'card',
  targetPortId: 'canvas-target',
} as CanvasEdge;

interface Asked {
  readonly data?: object;
  readonly members?: object;
  readonly params?: JsonObject;
  readonly isLinked?: boolean;
  readonly hasCatalog?: boolean;
}

test('what keeps a text from being spoken is told before anything is made', async () => {
  const check = ({ data, members, params = {}, isLinked, hasCatalog = true }: Asked) => {
    // The case's data is spread after the default voice, so a case that gives an empty
    // `speakerVoice` takes "anna" away again.
    const node: CanvasNode = { ...textNode('card', { speakerVoice: 'anna', ...data }), type: 'audio' };
    const document = {
      ...canvas(node, textNode('words', { text: 'Good night.' })),
      edges: isLinked ? [LINK] : [],
    };
    const context = { node, operation: 'generate', sourceNodeId: 'card', route, ...members } as const;
    // Both are registered, but only the .wav counts as a recording. That is why "friend" passes
    // for a voice change and "weight" is refused just as an unknown id is.
    const entries = [
      { id: 'friend', filePath: '/voices/friend.wav' },
      { id: 'weight', filePath: '/voices/weight.pth' },
    ];
    const backend = testBackend({
      voiceLibraryList: async () => ({ entries, directories: [], updatedAt: 1 }),
      ...(hasCatalog && { audioVoiceCatalog: async () => CATALOG }),
    });
    return checkLocalAudioGeneration(document, context, params, backend);
  };
  const text = { text: 'Good night.' };
  const change = { operation: 'voice-change' };
  // The cloud route passes without any text, since only the local adapter is asked for one. The
  // last card holds 12.3 seconds where the model allows 10, and passes because that is the length
  // of the sound it already has.
  const fine: Asked[] = [
    { data: text },
    { isLinked: true },
    { data: text, hasCatalog: false },
    { members: { route: { ...route, source: 'cloud' } } },
    { members: change, params: { voiceId: 'friend' } },
    { data: { ...text, assetId: 'asset:old', duration: 12.3 } },
  ];
  for (const asked of fine) await check(asked);
  const refused: [asked: Asked, message: RegExp][] = [
    [{ members: change, params: { voiceId: 'weight' } }, /^AUDIO_CONVERSION_VOICE_NOT_REGISTERED$/],
    [{ members: change, params: { voiceId: 'nobody' } }, /^AUDIO_CONVERSION_VOICE_NOT_REGISTERED$/],
    [{}, /^请为音频节点填写口播正文/],
    [
      { data: { ...text, speakerVoicePath: '/voices/friend.wav' }, hasCatalog: false },
      /^音色参考服务不可用。$/,
    ],
    [{ data: { ...text, speakerVoice: '' } }, /^请为当前模型选择音色.*anna/],
    [
      { data: { speakerVoice: '' }, members: { route: { ...route, source: 'cloud' } } },
      /^请为当前模型选择音色.*anna/,
    ],
    [{ data: { ...text, speed: 3 } }, /^语速不在/],
  ];
  for (const [asked, message] of refused) {
    // The case itself is the assertion message, so a failure in the loop shows which variation
    // wasn't refused.
    await assert.rejects(check(asked), { message }, JSON.stringify(asked));
  }
});
