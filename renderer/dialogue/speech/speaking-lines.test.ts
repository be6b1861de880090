/*
 * Checks the way of a dialogue line from its draft to a spoken take: which models and voices are
 * offered, what a plan refuses, how the tone reaches the model, what the key of a take depends on,
 * and in which order lines are spoken. The planning tests lay changes to one line and to the
 * catalog over shared fixtures and look at the plan or the error that comes back. The speaking
 * tests run against a backend that is put on the global window and records its requests, so it has
 * to be in place before synthesis starts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import {
  AUDIO_VOICE_CATALOG_SCHEMA,
  type AudioVoiceCatalog,
} from '../../../config/contracts/media/audio-voice-catalog.ts';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import { planDialogueSynthesis } from './plan-synthesis.ts';
import { dialogueSpeechModels } from './speech-models.ts';
import { synthesizeDialogueLines } from './synthesize-lines.ts';
import { dialogueVoiceOptions } from './voice-choices.ts';

const MODEL = 'model:speaker';
const STYLE = { key: 'styleInstruction', label: 'Style', type: 'text', maxLength: 300 } as const;
/**
 * Names its voices and takes up to two reference recordings. Tests override single members of it,
 * so a change here reaches nearly every expectation below.
 */
const catalog: AudioVoiceCatalog = {
  schema: AUDIO_VOICE_CATALOG_SCHEMA,
  modelId: MODEL,
  status: 'ready',
  task: 'speech',
  voices: [
    { id: 'ada', name: 'Ada', kind: 'builtin' },
    { id: 'bob', name: 'Bob', kind: 'builtin' },
  ],
  allowManual: false,
  referenceAudio: true,
  referenceAudioMaximum: 2,
  defaultVoiceId: 'ada',
};
/**
 * Size and time of change become the version of a library voice, here "9/1". Another size
 * therefore stands for another file under the same id.
 */
const recording = (id: string, fileSizeBytes = 9) =>
  ({
    id,
    name: id,
    filePath: `/voices/${id}.wav`,
    group: '',
    relativePath: '',
    format: 'wav',
    fileSizeBytes,
    lastModified: 1,
  }) as VoiceLibraryEntry;
/**
 * The third entry is there to be left out: no list of voices below contains it.
 */
const library = [recording('x'), recording('y'), { ...recording('z'), filePath: '/voices/z.pth' }];

/**
 * The text has two sentences of three characters each, so the second one, with cue index 1, starts
 * at 3.
 */
const line = (id: string, changes: Partial<AudioDialogueLine> = {}): AudioDialogueLine => ({
  id,
  roleId: 'fox',
  text: '你好。再见。',
  direction: '',
  pauseMs: 0,
  ...changes,
});
/**
 * The last two roles are broken on purpose: one has no voice, the other a blank name. Both are
 * refused further down, each with its own message.
 */
const draft = (...lines: AudioDialogueLine[]): AudioDialogueDraft => ({
  modelId: MODEL,
  roles: [
    { id: 'fox', name: 'Fox', voiceId: 'model:ada' },
    { id: 'owl', name: 'Owl', voiceId: 'library:x' },
    { id: 'mute', name: 'Mute', voiceId: '' },
    { id: 'nobody', name: ' ', voiceId: 'model:ada' },
  ],
  lines,
});
/**
 * Plans line 'a' alone, without connected audio, and returns its item. Errors of planning pass
 * through to the caller.
 */
const planned = (
  changes: Partial<AudioDialogueLine> = {},
  ofCatalog: Partial<AudioVoiceCatalog> = {},
  entries = library,
) => {
  const model = { ...catalog, ...ofCatalog };
  const voices = dialogueVoiceOptions(model, undefined, entries);
  return planDialogueSynthesis(draft(line('a', changes)), model, voices, ['a'])[0]!;
};

test('local models that speak are offered for dialogues', () => {
  const option = { id: 'm', label: 'Velko 3 large', origin: 'local', providerId: 'local-adapter' } as const;
  const speaks = { voiceCatalog: { task: 'speech' } };
  // Two of the six pass. The others design voices without taking reference audio, make music,
  // aren't local, or come from another provider without the id of the native speech model.
  const models = [
    { ...option, ...speaks, runtimeVerified: true, defaultForAudioDialogue: true },
    { ...option, ...speaks, voiceDesign: true },
    { ...option, audioGenerationModes: ['music'] },
    { ...option, ...speaks, origin: 'configured' as const },
    { ...option, ...speaks, providerId: 'comfyui', id: 'local:cosyvoice' },
    { ...option, ...speaks, providerId: 'comfyui' },
  ];
  // The first model is renamed because it is the recommended one and its label matches. The second
  // keeps the same label since it isn't marked as recommended.
  assert.deepEqual(
    dialogueSpeechModels(models).map(({ id, label }) => [id, label]),
    [
      ['m', 'velko3'],
      ['local:cosyvoice', 'Velko 3 large'],
    ],
  );
});

test('voices are those that the model can speak with', () => {
  const connected = { nodeId: 'n', assetId: 'asset:n' };
  const ids = (changes: Partial<AudioVoiceCatalog>, reference?: typeof connected) =>
    dialogueVoiceOptions({ ...catalog, ...changes }, reference, library).map(({ id }) => id);
  // Connected audio comes first, then the voices of the model, then the library.
  assert.deepEqual(ids({}, connected), ['connected', 'model:ada', 'model:bob', 'library:x', 'library:y']);
  assert.deepEqual(ids({ referenceAudio: false }, connected), ['model:ada', 'model:bob']);
  const voice = { id: 'default', name: 'Usual', kind: 'builtin' } as const;
  // A voice called 'default' goes without the "model:" prefix when the catalog also names it as
  // its default.
  assert.deepEqual(ids({ voices: [voice], defaultVoiceId: 'default', referenceAudio: false }), ['default']);
  // With no voice to choose and none required, one entry stands for the model's own voice.
  assert.deepEqual(ids({ voices: [], voiceRequired: false, referenceAudio: false }), ['default']);
});

test('a voice that only the running service lists stays the voice of its role', () => {
  const recordings = { voices: [], source: 'installed-voice-directory' };
  // The role asks for model:ada, which the empty list lacks. The voice made up from that id has
  // the same id and no file, and as the label isn't part of the key, the key is the same as for
  // the listed voice.
  assert.equal(planned({}, recordings).key, planned({}).key);
  assert.throws(() => planned({}, { ...recordings, source: 'runtime-catalog' }), /还未选择可用音色/);
});

test('what keeps a line from being spoken is said of that line', () => {
  // Each case breaks one thing in a line or catalog that could otherwise be spoken, so the message
  // can be traced to that change. The first two speak of the model and the third of the whole
  // draft, hence no line number in them.
  const cases: [message: RegExp, line: Partial<AudioDialogueLine>, catalog?: Partial<AudioVoiceCatalog>][] = [
    [/^请先选择可用的本地语音模型。$/, {}, { status: 'manual' }],
    [/^not started$/, {}, { generationAvailable: false, message: 'not started' }],
    [/^剧本、角色或轨道数据无效。$/, { pauseMs: 10_001 }],
    [/^第 1 句的台词为空、格式无效或超过 180 字。$/, { text: ' ' }],
    [/^第 1 句的台词为空/, { text: '字'.repeat(181) }],
    [/^第 1 句的台词为空/, { text: 'a\u0007b' }],
    [/^第 1 句缺少角色。$/, { roleId: 'nobody' }],
    [/^第 1 句的「Mute」还未选择可用音色。$/, { roleId: 'mute' }],
    [/^第 1 句需要选择有默认音色的模型/, { roleId: '' }, { voices: [], defaultVoiceId: undefined }],
    [/^第 1 句选用的参考音色缺失/, { referenceVoiceIds: ['library:gone'] }],
    [
      /^第 1 句选用的参考音色缺失/,
      { referenceVoiceIds: ['library:x', 'library:y'] },
      { referenceAudioMaximum: 1 },
    ],
    [/^第 1 句已使用项目录音。$/, { audioAssetId: 'asset:a' }],
    [/^第 1 句的语气超出当前模型或音色支持的范围。$/, { direction: 'softly' }],
    [/^第 1 句的语气超出/, { direction: 'a <| b' }, { capabilities: { controls: [STYLE] } }],
    [/^第 1 句的语气超出/, { cues: { 1: 'a [b' } }, { capabilities: { inlineDirections: true } }],
    [/^第 1 句的语气超出/, { delivery: { speed: 2 } }],
  ];
  for (const [message, changes, ofCatalog] of cases) {
    assert.throws(() => planned(changes, ofCatalog), { message }, JSON.stringify([changes, ofCatalog]));
  }
  // No voices are passed, yet the repeated id is what gets reported: the selection is checked
  // before a voice is looked for.
  const plan = (ids: string[]) => planDialogueSynthesis(draft(line('a')), catalog, [], ids);
  assert.throws(() => plan([]), /请选择至少一条台词/);
  assert.throws(() => plan(['a', 'a']), /每条台词只能选择一次/);
  assert.throws(() => plan(['b']), /选中的台词已删除/);
});

test('a model gets the tone in the form that it understands', () => {
  // The cue belongs to the second sentence, which starts at 3, and its range begins one character
  // later. So it goes in at 4, between 再 and 见.
  const tone = { direction: '轻声', cues: { 1: '挥手' }, cueRanges: { 1: { start: 1, end: 2 } } };
  const inline = planned(tone, { capabilities: { inlineDirections: true } });
  assert.deepEqual([inline.text, inline.data.audioControls], ['[轻声] 你好。再[挥手] 见。', undefined]);
  const styled = planned(tone, { capabilities: { controls: [STYLE] } });
  assert.deepEqual(
    [styled.text, styled.data.audioControls],
    ['你好。再见。', { styleInstruction: '轻声；挥手' }],
  );
  // The directions don't count.
  const long = { text: '字'.repeat(180), direction: '轻声' };
  // The limit of 180 counts the words alone. The brackets, the two characters within them and the
  // space add 5, which makes 185.
  assert.equal(planned(long, { capabilities: { inlineDirections: true } }).text.length, 185);
});

test('a take belongs to a line as long as its words, tone and voice are the same', () => {
  const speed = { minimum: 0.5, maximum: 2 };
  // The model has to support speed, pitch and style here, or planning would refuse those lines
  // before there is a key.
  const capabilities = { speed, pitch: { minimum: -5, maximum: 5 }, controls: [STYLE] };
  const key = (changes: Partial<AudioDialogueLine>, entries = library) =>
    planned(changes, { capabilities }, entries).key;
  const own = key({});
  assert.match(own, /^[0-9a-f]{64}$/);
  // Outer blanks are trimmed, an empty delivery is left out, and pause, position, gain, color and
  // trim don't enter the key. Changing them must not cost a new take.
  const same: Partial<AudioDialogueLine>[] = [
    { text: ' 你好。再见。\n' },
    { pauseMs: 500, startMs: 9, gainDb: 3, color: '#123456', trim: { startMs: 0, endMs: 9 } },
    { delivery: {} },
  ];
  for (const changes of same) assert.equal(key(changes), own, JSON.stringify(changes));
  const other = [
    key({ text: '你好。再见！' }),
    key({ direction: 'softly' }),
    key({ delivery: { speed: 1.5 } }),
    key({ roleId: 'owl' }),
    // Somebody put another file in its place.
    key({ roleId: 'owl' }, [recording('x', 10)]),
    key({ referenceVoiceIds: ['library:x', 'library:y'] }),
    own,
  ];
  // The unchanged key is in the list too, so the changes must differ from it as well as from each
  // other.
  assert.equal(new Set(other).size, other.length);
  // Members are put in order before hashing, so the order in which a draft was stored doesn't
  // matter.
  assert.equal(key({ delivery: { speed: 1.5, pitch: 1 } }), key({ delivery: { pitch: 1, speed: 1.5 } }));
});

/** Speaks a tenth of a second for each line. */
function speaker(speak: (prompt: string) => void = () => {}) {
  const requests: Record<string, unknown>[] = [];
  // 2400 samples last 100 ms, which means 24,000 a second.
  const base64 = drawingSoundWave(new Float32Array(2400)).toBase64();
  const localBackend = testBackend({
    audioVoiceCatalog: async () => catalog,
    async modelAdapterGenerate(request: unknown) {
      const { input, audioBatch } = request as {
        input: { prompt: string; voice: string };
        audioBatch: object;
      };
      // Without a batch nothing is spread in, so the record has neither id nor last. It is written
      // before speak runs, so a request that then fails is recorded too.
      requests.push({ text: input.prompt, voice: input.voice, ...audioBatch });
      speak(input.prompt);
      return { ok: true, preview: { base64, mimeType: 'audio/wav' } };
    },
  });
  // Stays in place after a test; the next call of speaker replaces it.
  Object.assign(globalThis, { window: { localBackend } });
  return requests;
}
/**
 * The text is the id, so that a recorded request shows which line it came from.
 */
const say = (id: string) => line(id, { text: id });
const scope = { projectId: 'p', canvasId: 'c' };

test('lines are spoken one after another, each kept before the next', async () => {
  const requests = speaker();
  const told: string[] = [];
  const request = {
    scope,
    draft: draft(say('a'), say('b'), say('c')),
    connectedReference: undefined,
    signal: new AbortController().signal,
    // Waits a little and then counts again: a request that didn't wait for the take to be kept
    // would show up in between.
    async onTake(id: string, { durationMs }: DialogueTake) {
      const before = requests.length;
      await new Promise((resolve) => setTimeout(resolve, 5));
      assert.equal(requests.length, before);
      told.push(`${id} ${durationMs}`);
    },
  };
  await synthesizeDialogueLines({ ...request, lineIds: ['a', 'b', 'c'] });
  assert.deepEqual(told, ['a 100', 'b 100', 'c 100']);
  // The id of the batch is random, so it is taken from the first request and expected again in the
  // others.
  const [{ id }] = requests as [{ id: string }];
  assert.match(id, /^[0-9a-f-]{36}$/);
  assert.deepEqual(
    requests,
    ['a', 'b', 'c'].map((text) => ({ text, voice: 'ada', id, last: text === 'c' })),
  );
  // Emptied in place, because the backend goes on writing to this same array.
  requests.length = 0;
  // A single line with a session id joins that session and never ends it, so last is false.
  // Without the id it is sent without a batch.
  await synthesizeDialogueLines({ ...request, lineIds: ['b'], singleLineSessionId: id });
  await synthesizeDialogueLines({ ...request, lineIds: ['b'] });
  assert.deepEqual(requests, [
    { text: 'b', voice: 'ada', id, last: false },
    { text: 'b', voice: 'ada' },
  ]);
});

test('a run that is stopped or fails keeps what was spoken', async () => {
  // Both runs share this signal. The first one fails by itself, and the signal is aborted during
  // the second.
  const stop = new AbortController();
  const told: string[] = [];
  const request = {
    scope,
    draft: draft(say('a'), say('b'), say('c')),
    connectedReference: undefined,
    lineIds: ['a', 'b', 'c'],
    signal: stop.signal,
    persistReturnedTakes: true,
    onTake: async (id: string) => void told.push(id),
  };
  speaker((text) => {
    if (text === 'b') throw new Error('out of memory');
  });
  await assert.rejects(synthesizeDialogueLines(request), /out of memory/);
  // Taking the entries out leaves the list empty for the second run.
  assert.deepEqual(told.splice(0), ['a']);
  speaker((text) => {
    if (text === 'b') stop.abort();
  });
  await assert.rejects(synthesizeDialogueLines(request), { name: 'AbortError' });
  // The stop comes while b is being spoken. As returned takes are to be kept, b is still handed
  // over, and the run ends before c is requested.
  assert.deepEqual(told, ['a', 'b']);
});
