// A machine that can't speak: a model and the Python that runs it come with one consent, and then it does.
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { downloadAgainst } from '../config/contracts/downloads/download-offer.ts';
import { installPythonOffer } from '../stand-ins/python/python-offer.ts';
import { publishSpeechModel } from '../stand-ins/voice-runtimes/published-speech-model.ts';
import { type Answer, startTestServer } from './test-server.ts';

test('words are spoken on a machine that had neither a model nor a Python for it', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-speech-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const host = await publishSpeechModel();
  t.after(() => host.close());
  const offered = await installPythonOffer();
  t.after(offered.remove);
  const calls = join(home, 'calls');
  // Both addresses the server needs are handed over in its environment: offered.env for Python and
  // HF_ENDPOINT for the models, here the origin of the local host. The calls file lies in home, so
  // it goes when home is removed.
  const server = await startTestServer({ ...offered.env, HF_ENDPOINT: host.origin, STAND_IN_CALLS: calls });
  t.after(() => server.remove());
  // Boils an offer down to its file names. The comparisons below are therefore strict about order
  // and about extra files, but not about sizes or addresses.
  const offerOf = async (id: string): Promise<string[]> =>
    (await server.ask('/api/downloads/offer', { id })).files.map(({ name }: Answer) => name);

  const python = ['python.tar.gz', 'PyTorch, Transformers, Qwen3-TTS, Whisper'];
  const weights = ['speech_tokenizer/model.safetensors', 'model.safetensors'];
  assert.deepEqual(await offerOf('tool:speech'), [
    ...python,
    ...weights.map((name) => `Qwen3-TTS-12Hz-0.6B-CustomVoice: ${name}`),
  ]);
  // Speech recognition needs the same two Python entries and then its own single weight, so both
  // offers begin alike while nothing is installed.
  assert.deepEqual(await offerOf('tool:speech-recognition'), [...python, 'small.pt']);
  const { imageOperations } = await server.ask('/api/models?category=image');
  const { problem } = imageOperations.find(({ id }: Answer) => id === 'object-alpha-matte');
  // The id of this offer is derived from the problem that the image operation reports. Only the
  // first two names are compared, because what follows the Python is particular to that operation.
  assert.deepEqual((await offerOf(downloadAgainst(problem)!)).slice(0, 2), python);
  await server.ask('/api/downloads/start', { id: 'tool:speech', licenseAccepted: true });
  // Looks every 50 ms at the first download. Any state besides waiting, running and done fails at
  // once and prints the whole entry, so a failed download doesn't loop on.
  for (;;) {
    const [found] = (await server.ask('/api/downloads')).downloads;
    if (found.state === 'done') break;
    assert.ok(['waiting', 'running'].includes(found.state), JSON.stringify(found));
    await sleep(50);
  }
  // An empty offer shows that the server now counts the Python and both weights as present.
  assert.deepEqual(await offerOf('tool:speech'), []);

  await server.ask('/api/projects', { projectId: 'spoken', initialDocument: { nodes: [], edges: [] } });
  const { models } = await server.ask('/api/models');
  // The dot stands for any character, so a path matches with either kind of slash. The tokenizer's
  // file has another folder between the two words and doesn't match.
  const { id: modelId } = models.find(({ filePath }: Answer) => /CustomVoice.model/.test(filePath));
  const request = { projectId: 'spoken', modelId, input: { prompt: 'Hello.', voice: 'vivian' } };
  const spoken = await server.ask('/api/model-adapters/generate', request);
  assert.equal(spoken.ok, true, JSON.stringify(spoken));
  // The last line of the file is the latest call. Without trim the newline at the end would leave
  // an empty last piece, which JSON.parse refuses.
  assert.equal(JSON.parse(readFileSync(calls, 'utf8').trim().split('\n').at(-1)!).speaker, 'vivian');
});
