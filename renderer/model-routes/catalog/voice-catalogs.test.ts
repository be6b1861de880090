/*
 * Follows what loadAudioVoiceCatalog keeps by counting how often the backend is asked. The calls
 * build on each other, since all share one backend and so one set of kept entries.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AudioVoiceCatalog } from '../../../config/contracts/media/audio-voice-catalog.ts';
import { knownVoiceCatalog, loadAudioVoiceCatalog, placeholderVoiceCatalog } from './voice-catalogs.ts';

test('a catalogue of voices is read once, but for one that may be better next time', async () => {
  const asked: string[] = [];
  const answers: Record<string, Partial<AudioVoiceCatalog>> = {
    ready: { status: 'ready', voices: [{ id: 'a', name: 'A', kind: 'builtin' }] },
    manual: { status: 'manual', allowManual: true, conversionAvailable: false },
    twice: { status: 'ready', voices: Array(2).fill({ id: 'a', name: 'A', kind: 'builtin' }) },
  };
  const backend = {
    async audioVoiceCatalog({ modelId }: { modelId: string }) {
      asked.push(modelId);
      return { ...placeholderVoiceCatalog(modelId, ''), ...answers[modelId] };
    },
  };
  const load = (modelId: string, more = {}) => loadAudioVoiceCatalog(backend, modelId, more);
  // The second call finds the entry the first has just stored and gets the same promise.
  await Promise.all([load('ready'), load('ready')]);
  await load('manual');
  // Conversion is unavailable, so the first answer was forgotten and this asks again.
  assert.equal((await load('manual')).allowManual, true);
  await assert.rejects(load('twice'), { message: 'AUDIO_VOICE_CATALOG_INVALID' });
  assert.deepEqual(asked, ['ready', 'manual', 'manual', 'twice']);
  // The rejection above left no entry, so this reads anew; being prepared, it keeps a placeholder
  // instead of throwing.
  assert.equal((await load('twice', { prepared: true })).message, '无法读取当前模型音色目录。');
  assert.equal(knownVoiceCatalog(backend, 'twice')?.status, 'unavailable');
  // ensureRuntime passes over the kept answer.
  await load('ready', { ensureRuntime: true });
  assert.equal(asked.at(-1), 'ready');
});
