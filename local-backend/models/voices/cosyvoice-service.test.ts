// A speech worker that somebody else has started: used when it proves what it is, and never ended.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { installCosyVoice, placeCosyModel } from '../../../stand-ins/voice-runtimes/voice-runtimes.ts';
import { createLocalInferenceActivity } from '../../inference/local-inference.ts';
import { createRuntimeStateStore } from '../../runtime/runtime-state-store.ts';
import { createCosyVoiceService } from './cosyvoice-service.ts';
import { readCosyVoiceSettings } from './cosyvoice-settings.ts';
import { createRvcVoiceConversionService } from './rvc-service.ts';
import type { SpeechGenerationOptions } from './speech-settlement.ts';

test('a foreign worker speaks only for the runtime that it proves to be', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-foreign-'));
  const runtime = await installCosyVoice(join(home, 'program'));
  placeCosyModel(join(home, 'models/cosy'));
  // What the foreign server says at each address. The steps below replace it as a whole, so they
  // have to run one after another.
  let answers: Record<string, object> = {};
  let isGone = false;
  const foreign = createServer((request, response) => {
    // Looked up before `isGone` is read: a getter among the answers may set it, and then this very
    // request is cut off instead of answered.
    const answer = answers[request.url!];
    if (isGone) return request.socket.destroy();
    response.writeHead(answer ? 200 : 404).end(JSON.stringify(answer ?? {}));
  }).listen(0, '127.0.0.1');
  await once(foreign, 'listening');
  const settings = readCosyVoiceSettings(resolve(import.meta.dirname, '../../../config'));
  const activity = createLocalInferenceActivity();
  const workerRoot = join(home, 'workers');
  const service = createCosyVoiceService({
    workerRoot,
    activity,
    settings: () => settings,
    // Every program counts as read, so no step here stops to ask the user. The short limit of 3000
    // ms is what the last case below has to wait for.
    isKnown: () => true,
    startupTimeoutMs: 3000,
    origin: `http://127.0.0.1:${(foreign.address() as AddressInfo).port}`,
    getModelRoots: async () => [join(home, 'models')],
    // Names no model folder, so the one model below the model roots is taken. `identity` is
    // declared further down, which works because this function is first called after that line has
    // run.
    getRuntimeConfiguration: async () => ({
      status: 'valid',
      sourceDigest: 'a',
      file: '',
      schema: {},
      configuration: { $schema: 'fabrio.cosyvoice.runtime.v1', root: runtime.root, python: identity.python },
    }),
    runtimeStates: createRuntimeStateStore({ archiveDirectory: home, now: Date.now }),
    rvcVoiceService: createRvcVoiceConversionService({ workerRoot, activity, isKnown: () => true }),
    // Only who speaks needs them.
    ...({} as SpeechGenerationOptions),
  });
  // The service lets go first, then the server and its open connections are closed, and the folder
  // goes last, when nobody writes to it any more.
  t.after(async () => {
    await service.dispose();
    foreign.close().closeAllConnections();
    rmSync(home, { recursive: true, force: true });
  });

  // What a worker has to tell to be accepted: the same program, the same Python and the same model
  // folder as the configuration leads to.
  const identity = {
    root: runtime.root,
    python: join(runtime.root, '.venv/Scripts/python.exe'),
    modelDirectory: join(home, 'models/cosy'),
  };
  const health = { ok: true, ready: true };
  // Called without an argument it leaves `runtimeIdentity` undefined, which JSON drops, so the
  // worker tells its schema but not who it is.
  const telling = (runtimeIdentity?: object) => ({ schema: settings.schema, ready: true, runtimeIdentity });
  // An identity that is absent is unverified, one that differs is a mismatch. A missing
  // `modelDirectory` counts as differing too. The last case proves its identity but never becomes
  // ready, and so runs into the time limit.
  const cases: [code: RegExp, answers: Record<string, object>][] = [
    [/^COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED$/, { '/health': health }],
    [
      /^COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED$/,
      { '/health': health, '/v1/audio-capabilities': telling() },
    ],
    [
      /^COSYVOICE_ACTIVE_RUNTIME_CONFIGURATION_MISMATCH$/,
      { '/health': health, '/v1/audio-capabilities': telling({ ...identity, root: home }) },
    ],
    [
      /^COSYVOICE_ACTIVE_RUNTIME_CONFIGURATION_MISMATCH$/,
      { '/health': health, '/v1/audio-capabilities': telling({ ...identity, modelDirectory: undefined }) },
    ],
    // Some other server at that address, which knows no such page.
    [/^COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED$/, { '/health': { ok: false, error: 'no such page' } }],
    [
      /^COSYVOICE_MODEL_STARTUP_FAILED:out of memory/,
      { '/health': { ok: false, ready: false, error: 'out of memory' } },
    ],
    [
      /^COSYVOICE_STARTUP_TIMEOUT:/,
      { '/health': { ...health, ready: false }, '/v1/audio-capabilities': telling(identity) },
    ],
  ];
  for (const [message, given] of cases) {
    answers = given;
    await assert.rejects(service.ensure(), { message });
  }
  // As a server that was killed leaves it behind.
  answers = {
    '/health': { ...health, ready: false },
    '/v1/audio-capabilities': telling(identity),
    // Merely looking up this address turns the health to ready, as if the request had loaded the
    // model.
    get '/v1/load-model'() {
      answers['/health'] = health;
      return {};
    },
  };
  // Preparing is content with a worker that listens: the model stays unloaded, as the next line
  // shows, until `ensure` asks for it.
  await service.prepare();
  assert.equal((await service.health()).ready, false);
  assert.equal((await service.ensure()).ready, true);
  answers = {
    '/health': health,
    '/v1/audio-capabilities': telling(identity),
    '/v1/voices': { builtin: ['Ada'] },
  };
  assert.equal((await service.ensure()).ready, true);
  assert.deepEqual((await service.voiceCatalog()).builtin, ['Ada']);
  answers = {
    '/health': health,
    // The first health question is still answered, then the worker vanishes while it is asked for
    // its identity.
    get '/v1/audio-capabilities'() {
      isGone = true;
      return {};
    },
  };
  // The question fails and nobody answers the health check that follows, so the catalog is read
  // from the files of the installed runtime, which holds one cloned voice.
  const { source, cloned } = await service.voiceCatalog();
  assert.deepEqual([source, cloned?.length], ['installed-voice-directory', 1], 'the worker ended meanwhile');
  // The server answers again, so that `dispose` is tried against a worker that is there.
  isGone = false;
  await service.dispose();
  // The foreign server outlives the service, and the installed runtime was not started once in all
  // these steps.
  assert.ok(foreign.listening);
  assert.deepEqual(runtime.starts(), []);
  await assert.rejects(service.ensure(), { message: 'COSYVOICE_RUNTIME_CLOSED' });
  // One state to a line, in the order of writing: the first comes from the first refused case, and
  // the last still says `ready` after `dispose`.
  const states = readFileSync(join(home, 'cosyvoice.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  assert.deepEqual(
    [states[0].errorCode, states.at(-1).status],
    ['COSYVOICE_ACTIVE_RUNTIME_IDENTITY_UNVERIFIED', 'ready'],
  );
});
