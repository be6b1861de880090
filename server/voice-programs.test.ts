// Fabrio's own programs speak with what people have installed. Small libraries that hum stand for the large ones.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import {
  installPublicCosyVoice,
  placeCosyModel,
  placeSound,
} from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { startTestServer, type TestServer } from './test-server.ts';

// In a network of its own, where nobody else has the port of the speech worker.
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['voices.test', '127.0.0.1']] }) };

let server: TestServer;
let home: string;
before(async () => {
  home = mkdtempSync(join(tmpdir(), 'fabrio-voice-programs-'));
  server = await startTestServer({ TMPDIR: home });
  await server.ask('/api/projects', { projectId: 'spoken', initialDocument: { nodes: [], edges: [] } });
});
after(() => {
  server.remove();
  rmSync(home, { recursive: true, force: true });
});

test(
  'a sentence is spoken in the voice of a recording, by a CosyVoice as it is published',
  options,
  async () => {
    const models = join(home, 'models');
    mkdirSync(models);
    const { root, calls } = await installPublicCosyVoice(join(models, 'CosyVoice'));
    placeCosyModel(join(models, 'cosy'));
    await server.ask('/api/models/config', { roots: [models] }, 'PUT');
    const { status, voices, voicePacks, capabilities, ...more } = await server.ask('/api/media/voices', {
      modelId: 'local:cosyvoice',
    });
    assert.deepEqual(
      [status, voices[0].id, voicePacks.map(({ name }: { name: string }) => name)],
      ['ready', 'Anna', ['Ben']],
      JSON.stringify(more),
    );
    assert.equal(capabilities.emotion.options.length, 6);

    const speak = (prompt: string, input: object = {}, request: object = {}) =>
      server.ask('/api/model-adapters/generate', {
        ...{ projectId: 'spoken', modelId: 'local:cosyvoice', input: { prompt, ...input } },
        ...request,
      });
    // A voice as a telephone records it.
    const voicePath = join(home, 'phone.wav');
    await placeSound(voicePath, 3);
    const cloned = await speak('Good evening.|Good night.', { voicePath, voiceText: 'Hello.' });
    assert.equal(cloned.ok, true, JSON.stringify(cloned));
    assert.deepEqual(calls().at(-1), {
      call: 'zero-shot',
      text: 'Good evening.|Good night.',
      words: 'Hello.',
      voice: '',
    });
    await speak('Look!', { voicePath, voiceText: 'Hello.', emotion: 'happy' });
    assert.match(calls().at(-1).instruction, /<\|endofprompt\|>$/);
    const packed = await speak('From a pack.', { voice: voicePacks[0].id });
    assert.equal(packed.ok, true, JSON.stringify(packed));
    assert.equal(calls().at(-1).voice, voicePacks[0].id);
    const changed = { operation: 'voice-change', sourceNodeId: cloned.nodeId };
    const converted = await speak('', { sourceAssetId: cloned.assetId, voicePath }, changed);
    assert.equal(converted.ok, true, JSON.stringify(converted));

    writeFileSync(join(root, 'older'), '');
    const older = await speak('As before.', { voicePath, voiceText: 'Hello.' });
    assert.equal(older.ok, true, JSON.stringify(older));
    assert.equal(calls().at(-1).samples, 3 * 16_000);

    writeFileSync(join(root, 'broken'), '');
    const broken = await speak('Never.');
    assert.match(broken.message, /^COSYVOICE_MODEL_STARTUP_FAILED:RuntimeError: CUDA out of memory/);
  },
);
