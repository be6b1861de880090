// The voices of this machine: looked at, made to speak, given to recordings, and kept.
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../journeys/until.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { placeVoicePack } from '../stand-ins/voice-runtimes/voice-pack-file.ts';
import {
  installCosyVoice,
  installRvc,
  placeCosyModel,
  placeSound,
  placeWeight,
  type SpeechRuntime,
} from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { startTestServer, type TestServer } from './test-server.ts';

// In a network of its own, where nobody else has the port of the speech worker.
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['voices.test', '127.0.0.1']] }) };
const WORKER = 'http://127.0.0.1:9000';
const BATCH = '0123abcd-0000-4000-8000-000000000000';

let server: TestServer;
let home: string;
/** Was there before Fabrio first started, so that its user knows it. */
let known: SpeechRuntime;
before(async () => {
  home = mkdtempSync(join(tmpdir(), 'fabrio-voices-'));
  known = await installCosyVoice(join(home, 'known/speech'));
  server = await startTestServer({ TMPDIR: home, FABRIO_MODEL_FOLDER: join(home, 'known') });
});
after(() => {
  server.remove();
  rmSync(home, { recursive: true, force: true });
});

const isListening = () =>
  fetch(WORKER).then(
    () => true,
    () => false,
  );
const voices = (modelId: string, more: object = {}) => server.ask('/api/media/voices', { modelId, ...more });

/** A project and a folder of models, in which nothing is installed yet unless it is named. */
async function setUp(projectId: string, models = join(home, projectId)) {
  mkdirSync(models, { recursive: true });
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  const press = (request: object) =>
    server.ask('/api/model-adapters/generate', { projectId, modelId: 'local:cosyvoice', ...request });
  /** As somebody who agrees to the program that he is asked about. */
  async function generate(request: object) {
    const answer = await press(request);
    if (answer.code !== 'model_program_unread') return answer;
    return press({ ...request, readCode: [answer.values.digest] });
  }
  const speak = (prompt: string, more: object = {}, input: object = {}) =>
    generate({ input: { prompt, ...input }, ...more });
  const canvas = async () => (await server.ask(`/api/projects/${projectId}`)).document.nodes;
  return { projectId, models, press, generate, speak, canvas };
}

test('looking at voices starts nothing, with a runtime or without', options, async () => {
  const { projectId } = await setUp('looked-at');
  const without = await voices('local:cosyvoice');
  assert.deepEqual([without.status, without.code], ['unavailable', 'COSYVOICE_VOICE_CATALOG_UNAVAILABLE']);
  const conversion = await voices(' local:rvc ');
  assert.deepEqual([conversion.modelId, conversion.code], ['local:rvc', 'RVC_RUNTIME_NOT_FOUND']);
  assert.match(conversion.conversionMessage, /（RVC_RUNTIME_NOT_FOUND）$/);

  const models = dirname(known.root);
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  writeFileSync(join(known.root, 'voices/Ben.pt'), 'a voice made ready');
  const { status, voices: found, voicePacks, capabilities } = await voices('local:cosyvoice');
  assert.deepEqual([status, found[0].id, found[0].referenceText], ['ready', 'Anna', 'Good morning.']);
  assert.deepEqual([voicePacks[0].name, capabilities.emotion.options[0].value], ['Ben', 'happy']);
  assert.deepEqual(known.starts(), []);

  const cases: [query: object, answer: object][] = [
    [{ modelId: 'melvoy-2.6' }, { status: 'manual', task: 'music', conversionAvailable: false }],
    [{ modelId: 'tts-1' }, { status: 'ready', source: 'provider-protocol', voiceRequired: true }],
    [{ modelId: 'nobody' }, { status: 'manual', code: 'AUDIO_VOICE_CATALOG_UNDECLARED' }],
    [{ modelId: 'melvoy-2.6', projectId }, { error: 'AUDIO_VOICE_CATALOG_PARAMS_INVALID' }],
    [{ modelId: 'tts-1', voicePath: '/a/Ben.pt' }, { error: 'AUDIO_VOICE_CATALOG_PARAMS_INVALID' }],
  ];
  for (const [query, answer] of cases)
    assert.partialDeepStrictEqual(await server.ask('/api/media/voices', query), answer);
  const kokoro = join(models, 'kokoro/kokoro-v1.0.onnx');
  mkdirSync(join(models, 'kokoro'));
  writeFileSync(kokoro, 'weights');
  placeVoicePack(join(models, 'kokoro/voices-v1.0.bin'), ['bf_emma.npy', 'xx_nobody.npy']);
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const listed: { id: string; filePath: string }[] = (await server.ask('/api/models')).models;
  const packed = await voices(listed.find(({ filePath }) => filePath === kokoro)!.id);
  assert.deepEqual([packed.status, packed.code], ['ready', 'AUDIO_MODEL_RUNTIME_UNAVAILABLE']);
  assert.deepEqual(packed.voices, [
    {
      id: 'bf_emma',
      name: 'bf_emma',
      kind: 'builtin',
      language: 'en-GB',
      accent: 'British',
      gender: 'female',
    },
    { id: 'xx_nobody', name: 'xx_nobody', kind: 'builtin' },
  ]);
  const picked = await server.ask('/api/media/voices?view=node-picker&modelId=local:cosyvoice');
  assert.deepEqual([picked.status, picked.voicePacks], ['ready', undefined]);
  assert.equal((await server.ask('/api/media/voices?modelId=tts-1')).error, 'method_not_allowed');
});

test(
  'a program that came along with a voice starts once its user has read which one it is',
  options,
  async () => {
    const { models, projectId, press } = await setUp('brought');
    const ran = join(home, 'ran');
    const noteRuns = (python: string) => {
      const program = readFileSync(python, 'utf8');
      writeFileSync(python, program.replace('\n', `\necho x >> "${ran}"\n`));
      return python;
    };
    const anna = await installCosyVoice(join(models, 'Anna voice'));
    const python = noteRuns(join(anna.root, '.venv/Scripts/python.exe'));
    writeFileSync(join(anna.root, 'voices/Ben.pt'), 'a voice made ready');
    const singer = installRvc(join(models, 'singer'));
    const singerPython = noteRuns(join(singer.root, 'runtime/python.exe'));
    const look = async () => {
      await server.ask('/api/models');
      await server.ask('/api/model-adapters/preflight', { modelId: 'local:cosyvoice', prepareSpeech: true });
      const speaking = await voices('local:cosyvoice', { ensureRuntime: true });
      const singing = await voices('local:rvc', { voicePath: singer.weight });
      return [
        speaking.status,
        speaking.voices[0]?.id,
        speaking.generationAvailable,
        singing.conversionAvailable,
      ];
    };
    assert.deepEqual(await look(), ['ready', 'Anna', true, true], 'they can be chosen');
    const sourcePath = join(home, 'brought.wav');
    await placeSound(sourcePath);
    const { revision: expectedRevision } = await server.ask(`/api/projects/${projectId}`);
    const item = { projectId, expectedRevision, kind: 'audio', nodeId: 'said', sourcePath };
    const { assetId: sourceAssetId } = await server.ask('/api/assets/import', item);
    const requests: [program: string, request: object][] = [
      [python, { input: { prompt: 'Hello.' } }],
      [
        singerPython,
        {
          modelId: 'local:rvc',
          operation: 'voice-change',
          sourceNodeId: 'said',
          input: { sourceAssetId, voicePath: singer.weight },
        },
      ],
    ];
    const asked = [];
    for (const [program, request] of requests) {
      const { ok, submitted, code, values } = await press(request);
      assert.deepEqual([ok, submitted, code], [false, false, 'model_program_unread']);
      assert.ok(values.code.startsWith(program), values.code);
      asked.push({ ...request, readCode: [values.digest] });
    }
    assert.equal(existsSync(ran), false);
    for (const request of asked) {
      const made = await press(request);
      assert.equal(made.ok, true, JSON.stringify(made));
    }
    assert.equal((await voices('local:cosyvoice')).voicePacks[0].name, 'Ben');

    // It goes on speaking, though another one lies before it now.
    const other = await installCosyVoice(join(models, 'Ada voice'));
    await server.stop();
    await server.start();
    for (const [, request] of requests) assert.equal((await press(request)).ok, true);
    assert.deepEqual(other.starts(), []);
  },
);

test(
  'a sentence is spoken onto the canvas by a worker that is gone afterwards, or stays for the next line',
  options,
  async () => {
    const { models, speak, canvas } = await setUp('spoken');
    const runtime = await installCosyVoice(join(models, 'speech'));
    placeCosyModel(join(models, 'cosy'));
    const answer = await speak('Good evening.');
    assert.equal(answer.ok, true, JSON.stringify(answer));
    assert.deepEqual([answer.backend, answer.providerId], ['native-tts', 'cosyvoice']);
    const [node] = await canvas();
    assert.deepEqual(
      [node.id, node.type, node.data.provenance.source],
      [answer.nodeId, 'audio', 'native-tts'],
    );
    assert.equal(node.data.selectedVoice?.speaker ?? answer.metadata.selectedVoice.speaker, 'Ada');
    const sound = await fetch(server.origin + answer.mediaUrl, {
      headers: { 'X-Quillion-Token': server.token },
    });
    assert.equal(Buffer.from(await sound.arrayBuffer()).toString('latin1', 0, 4), 'RIFF');
    assert.deepEqual([runtime.starts().length, await isListening()], [1, false]);

    const garbled = await speak('garbled', { voiceAdjustment: { pitch: 3 } });
    assert.equal(garbled.status, 'recoverable-output', JSON.stringify(garbled));
    assert.ok(existsSync(garbled.recoverableOutputPath), 'speech whose voice could not be adjusted is kept');

    const reference = join(models, 'anna.mp3');
    await placeSound(reference, 3);
    const styled = { voicePath: reference, voiceText: 'Hello.', emotion: 'happy' };
    for (const [index, last] of [false, false, true].entries()) {
      const line = await speak(`Line ${index}`, { audioBatch: { id: BATCH, last } }, styled);
      assert.equal(line.ok, true, JSON.stringify(line));
    }
    assert.deepEqual([runtime.starts().length, await isListening()], [3, false]);
    assert.partialDeepStrictEqual(runtime.requests().at(-1), {
      text: 'Line 2',
      mode: 'instruct2',
      prompt_audio: reference,
      prompt_text: 'Hello.',
    });
    const preview = await speak('Hm.', { preview: true });
    assert.deepEqual([preview.preview.mimeType, (await canvas()).length], ['audio/wav', 4]);

    const converted = await speak(
      '',
      { operation: 'voice-change', sourceNodeId: answer.nodeId },
      {
        sourceAssetId: answer.assetId,
        voicePath: reference,
      },
    );
    assert.equal(converted.metadata.transformation, 'voice-change', JSON.stringify(converted));
  },
);

test('what can’t be spoken is refused before a worker starts', options, async () => {
  const { models, speak } = await setUp('refused');
  const runtime = await installCosyVoice(join(models, 'speech'));
  const long = join(models, 'long.wav');
  await placeSound(long, 30);
  const cases: [error: string, prompt: string, input?: object][] = [
    [
      'COSYVOICE_REFERENCE_AUDIO_TOO_LONG:参考录音需要短于30秒。',
      'Hello.',
      { voicePath: long, voiceText: 'Hello.' },
    ],
    ['COSYVOICE_REFERENCE_TEXT_REQUIRED', 'Hello.', { voicePath: long }],
    ['COSYVOICE_TEXT_TOO_LONG', 'a'.repeat(12_001)],
    ['MEDIA_PROMPT_REQUIRED', ' '],
    ['COSYVOICE_SPEED_INVALID', 'Hello.', { speed: 0.49 }],
    ['COSYVOICE_EMOTION_UNSUPPORTED', 'Hello.', { emotion: 'hungry' }],
    ['NATIVE_AUDIO_EXTRA_CONTROLS_UNSUPPORTED', 'Hello.', { controls: { styleInstruction: '<|end' } }],
    ['COSYVOICE_VOICE_SELECTION_CONFLICT', 'Hello.', { voice: 'Ada', voicePath: long, voiceText: 'Hello.' }],
  ];
  for (const [message, prompt, input] of cases) {
    assert.partialDeepStrictEqual(await speak(prompt, {}, input), { ok: false, submitted: false, message });
  }
  assert.deepEqual(runtime.starts(), []);

  writeFileSync(join(runtime.root, 'broken'), '');
  const { submitted, message: error } = await speak('Hello.');
  assert.equal(submitted, false, 'nobody has to look for a sound');
  assert.match(error, /^COSYVOICE_RUNTIME_EXITED:1:RuntimeError: no model in \[local-path\]/);
  assert.doesNotMatch(error, /secret/);
});

test(
  'a web server at the address of the speech worker is left alone, and told at once',
  options,
  async (t) => {
    const { models, speak } = await setUp('stranger');
    const runtime = await installCosyVoice(join(models, 'speech'));
    const stranger = createServer((_, response) => response.end('<h1>Welcome</h1>')).listen(
      9000,
      '127.0.0.1',
    );
    t.after(() => stranger.close().closeAllConnections());
    const begin = performance.now();
    assert.equal((await speak('Hello.')).message, 'COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED');
    assert.ok(performance.now() - begin < 30_000);
    assert.deepEqual([runtime.starts(), await isListening()], [[], true]);
  },
);

test(
  'a recording gets the voice of a trained weight, if that lies where the user keeps them',
  options,
  async () => {
    const { projectId, models, generate, speak, canvas } = await setUp('converted');
    const { weight } = installRvc(join(models, 'rvc'));
    const sourcePath = join(home, 'said.wav');
    await placeSound(sourcePath);
    const { revision: expectedRevision } = await server.ask(`/api/projects/${projectId}`);
    const item = { projectId, expectedRevision, kind: 'audio', nodeId: 'said', sourcePath };
    const { assetId } = await server.ask('/api/assets/import', item);
    const convert = (voicePath: string) =>
      generate({
        modelId: 'local:rvc',
        operation: 'voice-change',
        sourceNodeId: 'said',
        input: { sourceAssetId: assetId, voicePath, pitch: 3 },
      });
    const answer = await convert(weight);
    assert.equal(answer.ok, true, JSON.stringify(answer));
    assert.deepEqual([answer.modelId, answer.metadata.selectedVoice.name], ['local:rvc', 'singer']);
    assert.deepEqual(
      (await canvas()).map(({ id }: { id: string }) => id),
      ['said', answer.nodeId],
    );
    const elsewhere = join(home, 'elsewhere/singer.pth');
    placeWeight(elsewhere);
    const exported = join(answer.outputPath, '..');
    assert.equal((await convert(elsewhere)).message, 'RVC_MODEL_OUTSIDE_CONFIGURED_ROOTS');
    assert.deepEqual([readdirSync(join(exported, '../.tts-runs')), readdirSync(exported).length], [[], 1]);
    assert.equal((await voices('local:rvc')).conversionAvailable, true);

    rmSync(exported, { recursive: true });
    writeFileSync(exported, 'in the way');
    await installCosyVoice(join(models, 'speech'));
    for (const make of [() => convert(weight), () => speak('Good evening.')]) {
      const { status, recoverableOutputPath } = await make();
      assert.equal(status, 'recoverable-output');
      assert.ok(existsSync(recoverableOutputPath), 'what can’t be exported stays');
    }
  },
);

/** One channel of silence, as a microphone's page sends it. */
function recording(samples: number, rate = 16_000): string {
  const bytes = Buffer.alloc(44 + samples * 2);
  bytes.write('RIFF\0\0\0\0WAVEfmt ', 'latin1');
  bytes.write('data', 36, 'latin1');
  const numbers: [value: number, at: number][] = [
    ...([
      [bytes.length - 8, 4],
      [16, 16],
      [rate, 24],
      [rate * 2, 28],
      [samples * 2, 40],
    ] as [number, number][]),
  ];
  for (const [value, at] of numbers) bytes.writeUInt32LE(value, at);
  for (const [value, at] of [
    [1, 20],
    [1, 22],
    [2, 32],
    [16, 34],
  ] as const)
    bytes.writeUInt16LE(value, at);
  return bytes.toString('base64');
}

test('a recorded voice is in the library, and leaves nothing in its project', options, async () => {
  const { projectId } = await setUp('recorded');
  const record = (samples: number, name?: string) =>
    server.ask('/api/media/voice-recordings', { projectId, dataBase64: recording(samples), name });
  assert.equal((await record(47_999)).error, 'voice_recording_duration_out_of_range');
  const saved = await record(48_000, 'Me');
  assert.deepEqual([saved.duration, saved.entry?.name], [3, 'Me'], JSON.stringify(saved));
  assert.ok(existsSync(saved.entry.filePath) && !existsSync(saved.entry.originalPath));
  const { entries } = await server.ask('/api/media/voice-library');
  assert.deepEqual([entries.length, entries[0].id], [1, saved.entry.id]);
  const picker = await server.ask('/api/media/voice-library?view=node-picker');
  assert.match(
    picker.entries[0].filePath,
    new RegExp(`^voice-library:${saved.entry.id}/[0-9a-f]{64}\\.wav$`),
  );
  assert.ok(!JSON.stringify(picker).includes(dirname(saved.entry.filePath)), 'no folder of this machine');
});

test(
  'a worker that was made ready speaks next, and ends with the sentence that is cancelled',
  options,
  async () => {
    const { projectId, speak } = await setUp('cancelled', dirname(known.root));
    const ready = await server.ask('/api/model-adapters/preflight', {
      modelId: 'local:cosyvoice',
      prepareSpeech: true,
    });
    assert.equal(ready.ok, true);
    await until(isListening, 'a listening worker');
    const cancelled = speak('slowly, a long sentence');
    await until(() => known.requests().length > 0, 'its first request');
    const activity = await server.ask(`/api/media/local-inference/activity?projectId=${projectId}`);
    const [{ taskId, canCancel, executionTelemetry }] = activity.tasks;
    assert.deepEqual([canCancel, executionTelemetry.phase], [true, 'CosyVoice 合成与解码']);
    await server.ask('/api/media/local-inference/cancel', { taskId });
    assert.equal((await cancelled).error, 'COSYVOICE_GENERATION_CANCELLED');
    assert.deepEqual([known.starts().length, await isListening()], [1, false]);
  },
);

test('quitting while something is spoken ends the worker, and soon', options, async () => {
  const { models, speak } = await setUp('quit');
  const runtime = await installCosyVoice(join(models, 'speech'));
  const lost = speak('slowly, a long sentence').catch(() => 'no answer');
  await until(() => runtime.requests().length > 0, 'its first request');
  const begin = performance.now();
  await server.stop();
  assert.ok(performance.now() - begin < 30_000, `${performance.now() - begin} ms`);
  await lost;
  assert.deepEqual([await isListening(), isProcessAlive(runtime.starts()[0]!)], [false, false]);
});

test('what is finished by the time Fabrio quits still comes onto the canvas', options, async () => {
  await server.start();
  const { projectId, models, generate, speak, canvas } = await setUp('finished');
  await installCosyVoice(join(models, 'speech'));
  const { weight: voicePath } = installRvc(join(models, 'rvc'));
  const isAtWork = async () => {
    const { tasks } = await server.ask(`/api/media/local-inference/activity?projectId=${projectId}`);
    return tasks.length > 0;
  };
  const quitAfter = async (making: Promise<unknown>) => {
    const answer = making.catch(() => 'none');
    while (!(await isAtWork())) await sleep(2);
    while (await isAtWork()) await sleep(2);
    await server.stop();
    await answer;
    await server.start();
  };
  await quitAfter(speak('A long sentence. '.repeat(60), { voiceAdjustment: { pitch: 3 } }));
  const [said, ...others] = await canvas();
  assert.deepEqual([said?.type, others], ['audio', []]);
  const { id: sourceNodeId, assetId: sourceAssetId } = said;
  const input = { sourceAssetId, voicePath };
  await quitAfter(generate({ modelId: 'local:rvc', operation: 'voice-change', sourceNodeId, input }));
  assert.equal((await canvas()).length, 2);
});
