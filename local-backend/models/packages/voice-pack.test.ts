/*
 * Checks how the voices of a pack are read and how a model's file name leads to its pack. The
 * first test writes one small archive after another to the same temporary file and reads each
 * back, first at the limits that still pass and then just beyond them. The second goes through
 * file names with the real rules from the speech configuration.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import speech from '../../../config/model-audio-speech.json' with { type: 'json' };
import { type PackChange, placeVoicePack } from '../../../stand-ins/voice-runtimes/voice-pack-file.ts';
import { npzVoiceIds, voicePackName } from './voice-pack.ts';

test('the voices of a pack are read from its list, and a damaged or foreign one is refused', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-pack-'));
  t.after(() => rmSync(home, { recursive: true }));
  const file = join(home, 'voices.bin');
  // Overwrites the same file on each call, so the calls have to be awaited one by one.
  const read = (names: readonly string[], change?: PackChange) => {
    placeVoicePack(file, names, change);
    return npzVoiceIds(file);
  };
  const many = (count: number) => Array.from({ length: count }, (_, index) => `af_${index}.npy`);
  assert.deepEqual(await read(['zf_li.npy', 'am_adam.npy']), ['zf_li', 'am_adam']);
  // The highest count that passes; 257 is among the refused ones below.
  assert.equal((await read(many(256), { comment: 'made by hand', method: 8 })).length, 256);
  // In a ZIP, an entry in the list takes 46 bytes plus its name, here 8, and the closing record
  // takes 22. With the list starting at 536870912 - 54 - 22 = 536870836, the file ends at exactly
  // 512 MiB, and one byte more is refused.
  const largest = 512 * 1024 ** 2 - (46 + 'af_a.npy'.length) - 22;
  assert.deepEqual(await read(['af_a.npy'], { start: largest }), ['af_a']);

  const refused: [names: readonly string[], change?: PackChange][] = [
    [many(257)],
    [['af_a.npy', 'af_a.npy']],
    [['Af_a.npy']],
    [['anna.npy']],
    [['af_a.npy'], { start: largest + 1 }],
    [['af_a.npy'], { more: 1 }],
    [['af_a.npy'], { flags: 1 }],
    [['af_a.npy'], { method: 12 }],
    [['af_a.npy'], { size: 0 }],
    [['af_a.npy'], { disk: 1 }],
  ];
  for (const [names, change] of refused) {
    await assert.rejects(
      read(names, change),
      { message: 'KOKORO_VOICE_PACK_INVALID' },
      JSON.stringify(change),
    );
  }
  // One byte shorter than the closing record of a ZIP, so there can't be one to find.
  writeFileSync(file, Buffer.alloc(21));
  await assert.rejects(npzVoiceIds(file), { message: 'KOKORO_VOICE_PACK_INVALID' });
});

// What follows the version, such as 'fp16-gpu' or 'int8', doesn't change the pack, while '-zh'
// belongs to the version and does. A foreign model gets undefined, not a nearby pack.
test('a model has the pack of its own version', () => {
  const cases: [model: string, pack: string | undefined][] = [
    ['kokoro-v1.0.onnx', 'voices-v1.0.bin'],
    ['kokoro-v1.0.fp16-gpu.onnx', 'voices-v1.0.bin'],
    ['kokoro-v1.1-zh.onnx', 'voices-v1.1-zh.bin'],
    ['kokoro-v1.1-zh.int8.onnx', 'voices-v1.1-zh.bin'],
    ['kitten-v1.0.onnx', undefined],
  ];
  for (const [model, pack] of cases) assert.equal(voicePackName(speech.kokoroVoicePack, model), pack, model);
});
