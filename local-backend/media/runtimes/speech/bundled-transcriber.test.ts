import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../../../../journeys/until.ts';
import {
  installRecognisers,
  placeRecogniser,
  RECOGNISER_WEIGHTS,
  WEIGHTS_SHA256,
} from '../../../../stand-ins/listeners/recogniser-package.ts';
import { isProcessAlive } from '../../../processes/process-alive.ts';
import type { Recogniser } from '../recognition.ts';
import { createVideoSubtitleRuntime } from '../whisper-subtitles.ts';
import { createBundledAudioTranscriber } from './bundled-transcriber.ts';

/** With packages of the user's, each in a folder of its name. */
function setUp(t: TestContext, packages: Readonly<Record<string, object>> = { ears: {} }) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-ears-'));
  installRecognisers(root);
  const models = join(root, 'models');
  const index = Object.entries(packages).map(([label, more]) => ({
    filePath: placeRecogniser(models, label, more),
  }));
  const transcriber = createBundledAudioTranscriber({
    resourceRoot: root,
    workerRoot: join(root, 'workers'),
    // Hands out the very array that the set-up returns, so a test can add files to the index after
    // the transcriber exists.
    getModelIndex: async () => index,
    legacy: createVideoSubtitleRuntime(),
    waits: { idleMs: 1000, timeoutMs: 5000 },
  });
  // The worker is stopped first, since it may still be running from files in the folder that is
  // deleted next.
  t.after(async () => {
    await transcriber.dispose();
    rmSync(root, { recursive: true, force: true });
  });
  // Shared by all calls of hear within one test, in the order in which they are told.
  const phases: (string | undefined)[] = [];
  async function hear(name: string, model: Recogniser, signal?: AbortSignal) {
    // The transcript has a fixed file name, so two recordings asked for together need a folder
    // each.
    const workDir = mkdtempSync(join(root, 'work-'));
    const settings = { language: 'en', recognizer: model.engine };
    const { cues } = await transcriber.transcribe({
      audio: join(workDir, name),
      workDir,
      settings,
      model,
      duration: 5,
      signal,
      onExecutionTelemetry: ({ phase }) => void phases.push(phase),
    });
    const [cue] = cues;
    const [pid, language] = cue!.text.split(' ');
    return { pid: Number(pid), language, end: cue!.end };
  }
  const modelOf = async (label: string) => {
    const found = (await transcriber.recognizers()).find((each) => each.label === label);
    return transcriber.modelFor({ language: 'en', recognizer: found!.value });
  };
  return { root, transcriber, hear, modelOf, phases, index };
}

test('a recogniser of the user’s stays loaded for the next recording, and goes when nobody speaks', async (t) => {
  const { transcriber, hear, modelOf, phases } = setUp(t, { ears: {}, others: {} });
  const model = await modelOf('ears');
  await transcriber.resolveRuntime(undefined, model);
  // Asked for together but heard one after the other: the same process id in both shows that the
  // second found the model loaded.
  const [one, two] = await Promise.all([hear('one.wav', model), hear('two.wav', model)]);
  assert.deepEqual([one.pid, one.language, one.end], [two.pid, 'en', 5]);
  const listening = '语音识别 · ears';
  const read = '读取语音识别结果';
  // The first recording tells of loading, listening and reading. The second finds the worker
  // ready, so listening is told twice: once before the recording is handed over and once when the
  // worker takes it.
  assert.deepEqual(phases, ['加载识别模型 · ears', listening, read, listening, listening, read]);
  // Another model needs another worker, and the first process has to be gone by the time the new
  // one has answered.
  const other = await hear('three.wav', await modelOf('others'));
  assert.deepEqual([isProcessAlive(one.pid), isProcessAlive(other.pid)], [false, true]);
  // Nothing more is asked, so the idle time of 1000 ms from the set-up ends the process.
  await until(() => !isProcessAlive(other.pid), 'the end of the other');
});

test('whatever goes wrong ends the worker and says why; the next recording is heard', async (t) => {
  const { root, transcriber, hear, modelOf, phases } = setUp(t);
  const model = await modelOf('ears');
  const cancelled = new AbortController();
  // The slow recording comes twice: with a signal it is cancelled, without one it runs into the
  // 5000 ms limit.
  const cases: [name: string, expected: object, signal?: AbortSignal][] = [
    ['silent.wav', { message: '语音识别失败', code: 'ASR_WORKER_REPORTED_FAILURE' }],
    ['deaf.wav', { message: /^识别进程退出 no ears/, code: 'speech_program_ended' }],
    ['slow.wav', { message: 'MEDIA_TRANSFORM_CANCELLED' }, cancelled.signal],
    ['slow.wav', { message: '语音识别超时' }],
  ];
  let last = 0;
  for (const [name, expected, signal] of cases) {
    // The expectation is attached before anything else is awaited, so the rejection never goes
    // unhandled while the test waits for the phase.
    const failure = assert.rejects(hear(name, model, signal), expected);
    if (signal) {
      // The good recording before this one left the reading phase last, so an old entry can't end
      // this wait early.
      await until(() => phases.at(-1) === '语音识别 · ears', 'the recognition');
      cancelled.abort();
    }
    await failure;
    const { pid } = await hear('good.wav', model);
    // A new process id each time shows that the failure ended the worker instead of leaving it to
    // the next recording.
    assert.notEqual(pid, last);
    last = pid;
  }
  // New content changes the state of the file, so an earlier proof no longer counts and the digest
  // is taken again.
  writeFileSync(join(root, 'models/ears/ears.gguf'), 'something else');
  await assert.rejects(transcriber.resolveRuntime(undefined, model), {
    message: '内置语音模型校验失败：ears.gguf',
    code: 'speech_model_damaged',
  });
});

test('a recording that is given up before its turn is not waited for', async (t) => {
  const { hear, modelOf } = setUp(t);
  const model = await modelOf('ears');
  const [atWork, waiting] = [new AbortController(), new AbortController()];
  const ends: string[] = [];
  const first = hear('slow.wav', model, atWork.signal).catch(() => ends.push('at work'));
  const second = hear('good.wav', model, waiting.signal).catch(({ message }) => ends.push(message));
  const third = hear('good.wav', model);
  // Given up while the first recording still holds the worker. Its rejection must arrive before
  // the first one ends, which the order of the list proves.
  waiting.abort();
  await second;
  atWork.abort();
  await first;
  assert.deepEqual(ends, ['MEDIA_TRANSFORM_CANCELLED', 'at work']);
  // The third has no signal and is still heard after the worker was stopped; its cue ends at 5,
  // the duration given.
  assert.equal((await third).end, 5);
});

test('nobody listens to a recording that is given up while the worker starts', async (t) => {
  const { root, transcriber, modelOf } = setUp(t);
  const givenUp = new AbortController();
  const phases: (string | undefined)[] = [];
  const job = {
    audio: join(root, 'slow.wav'),
    workDir: root,
    duration: 5,
    signal: givenUp.signal,
    settings: { language: 'en' },
    model: await modelOf('ears'),
    onExecutionTelemetry({ phase }: { phase?: string }) {
      phases.push(phase);
      // The first phase is told before the recording is handed to the worker, so the job is given
      // up just in between.
      givenUp.abort();
    },
  };
  await assert.rejects(transcriber.transcribe(job), { message: 'MEDIA_TRANSFORM_CANCELLED' });
  // Loading stays the only phase: listening was never announced.
  assert.deepEqual(phases, ['加载识别模型 · ears']);
});

test('a package that reaches outside its folder, or whose weights nobody has catalogued, is not offered', async (t) => {
  const weights = (file: string) => ({ artifacts: { weights: { file, sha256: WEIGHTS_SHA256 } } });
  const { root, transcriber, index } = setUp(t, {
    english: { selectableLanguages: ['en'] },
    hidden: weights('hidden.bin'),
    outside: weights('link.gguf'),
    broken: { loader: 'by-hand' },
  });
  // The bytes are there, but this file is never added to the index.
  writeFileSync(join(root, 'models/hidden/hidden.bin'), RECOGNISER_WEIGHTS);
  writeFileSync(join(root, 'secret.gguf'), RECOGNISER_WEIGHTS);
  symlinkSync(join(root, 'secret.gguf'), join(root, 'models/outside/link.gguf'));
  // Here the index does know the file, so what remains against it is that the link leads out of
  // the package's folder.
  index.push({ filePath: join(root, 'models/outside/link.gguf') });
  const warnings = t.mock.method(console, 'warn', () => {});
  const [english, ...others] = await transcriber.recognizers();
  assert.deepEqual([english!.label, english!.languages, others], ['english', ['en'], []]);
  assert.equal(warnings.mock.callCount(), 1);
  // The package lists English alone, so asking for Chinese with it fails even though the
  // recogniser exists.
  await assert.rejects(transcriber.modelFor({ language: 'zh', recognizer: english!.value }), {
    message: 'AUDIO_TRANSCRIPTION_LANGUAGE_UNSUPPORTED',
  });
});
