// The voice of a song and its music become sounds of their own, over HTTP.
import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { installSeparator } from '../stand-ins/separator/separator-installation.ts';
import { copyShippedConfiguration } from '../stand-ins/shipped-configuration.ts';
import { startTestMediaServer } from './test-media-server.ts';

test('a song is parted into voice and music, but never by a model that is not the reviewed one', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-separator-'));
  copyShippedConfiguration(root);
  const host = await startTestMediaServer({ QUILLION_RESOURCE_ROOT: root });
  t.after(async () => {
    await host.server.stop();
    host.remove();
    rmSync(root, { recursive: true, force: true });
  });
  const song = await host.imported('audio', host.media.song('song.mp3'));
  const separate = () =>
    host.server.ask('/api/media/transform', { ...song.source, actionId: 'audio.voice-isolate' });
  const { revision } = await host.open();
  assert.equal((await separate()).error, 'AUDIO_STEM_RUNTIME_UNAVAILABLE');

  const installed = installSeparator(join(root, 'workers'));
  const { outputs, error } = await separate();
  assert.deepEqual(
    outputs?.map(({ role }: { role: string }) => role),
    ['vocals', 'instrumental'],
    error,
  );
  assert.equal((await host.open()).document.nodes.length, 3);
  const { audioTools } = await host.server.ask('/api/models?category=audio-tools');
  assert.deepEqual(audioTools, { recognizers: [], stemModels: [{ value: '', label: 'voices' }] });

  const before = await host.open();
  assert.ok(before.revision > revision);
  appendFileSync(installed.model, '.');
  assert.equal((await separate()).error, 'AUDIO_STEM_MODEL_IDENTITY_MISMATCH');
  assert.deepEqual([installed.starts().length, (await host.open()).revision], [1, before.revision]);
});
