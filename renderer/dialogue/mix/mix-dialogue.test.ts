/*
 * Mixes small dialogues with mixDialogue and compares the sound, the receipt and the refusals with
 * numbers worked out by hand. Takes are mostly one constant value, so a single sample shows which
 * gain, fade or sum was applied at that place. The item helper builds a line with its take, and
 * heard mixes a list and turns the WAV back into values between -1 and 1. Positions are counted at
 * 24 samples per millisecond. The round trip also needs a window.localBackend, which has to be set
 * before readDialogueMixTakes is called.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { type DialogueMixItem, mixDialogue } from './mix-dialogue.ts';
import { readPlainWave } from './plain-wave.ts';
import { readDialogueMixTakes } from './read-mix-takes.ts';

const SIGNATURE = 'a'.repeat(64);

/** So many milliseconds of one value. */
const even = (ms: number, value: number) => new Float32Array(24 * ms).fill(value);

/** A take that was just spoken, or one that was read back. */
function item(
  id: string,
  samples: Float32Array,
  line: Partial<DialogueMixItem['line']> = {},
  isStored = false,
): DialogueMixItem {
  const bytes = drawingSoundWave(samples);
  const take = { key: SIGNATURE, blob: new Blob([bytes]), durationMs: samples.length / 24 };
  // A stored take carries its bytes after the 44 of the header as pcm; takeSound then uses those
  // instead of the blob and marks the sound as stored.
  return {
    line: { id, pauseMs: 0, ...line },
    take: isStored ? { ...take, pcm: bytes.subarray(44) } : take,
  };
}

async function heard(items: DialogueMixItem[]): Promise<{ samples: number[]; takes: object }> {
  const { blob, receipt } = await mixDialogue(items);
  const { samples } = readPlainWave(new Uint8Array(await blob.arrayBuffer()))!;
  return { samples: [...samples].map((each) => each / 32_767), takes: receipt.takes };
}
/**
 * The tolerance is far wider than one step of 16 bits, so rounding can't fail a test. A missing
 * sample gives NaN, which fails the comparison.
 */
const isNear = (actual: number | undefined, expected: number, what: string) =>
  assert.ok(Math.abs(actual! - expected) < 1e-3, `${what}: ${actual} instead of ${expected}`);

test('lines that lie over each other are both heard, and their sum is never cut off', async () => {
  // The second starts at 50 ms, frame 1200, and ends at 150 ms. Where both sound the sum is 1.3,
  // so the whole mix is scaled by 0.98 / 1.3: 0.8 alone becomes about 0.603, and 0.5 about 0.377.
  const lines = [item('a', even(100, 0.8), { startMs: 0 }), item('b', even(100, 0.5), { startMs: 50 })];
  const { samples, takes } = await heard(lines);
  assert.equal(samples.length, 24 * 150);
  isNear(samples[0], (0.8 * 0.98) / 1.3, 'the first alone');
  isNear(samples[24 * 75], 0.98, 'both');
  isNear(samples[24 * 125], (0.5 * 0.98) / 1.3, 'the second alone');
  assert.deepEqual(takes, [
    { id: 'a', signature: SIGNATURE, start: 0, frames: 2400 },
    { id: 'b', signature: SIGNATURE, start: 1200, frames: 2400 },
  ]);
});

test('a line is heard as it was cut, faded and made louder', async () => {
  // The expected values follow from the limits in the mix: a gain of -30 dB counts as -24, a fade
  // of 5000 ms shrinks to the 100 ms of the take, and a trim that starts behind the take leaves
  // all of it.
  const cases: [line: Partial<DialogueMixItem['line']>, ms: number, at: [ms: number, value: number][]][] = [
    [{ trim: { startMs: 20, endMs: 60 } }, 40, [[0, 0.4]]],
    // The take became shorter after it was cut.
    [{ trim: { startMs: 80, endMs: 500 } }, 20, [[19, 0.4]]],
    [{ trim: { startMs: 200, endMs: 500 } }, 100, [[0, 0.4]]],
    [{ gainDb: -30 }, 100, [[0, 0.4 * 10 ** (-24 / 20)]]],
    [
      { fadeInMs: 50, fadeOutMs: 20 },
      100,
      [
        [0, 0],
        [25, 0.2],
        [60, 0.4],
        [90, 0.2],
      ],
    ],
    [{ fadeInMs: 5000 }, 100, [[50, 0.2]]],
    [
      { fadeInMs: 80, fadeOutMs: 80 },
      100,
      [
        [10, 0.05],
        [90, 0.05],
      ],
    ],
    [
      { pauseMs: 30 },
      130,
      [
        [99, 0.4],
        [101, 0],
      ],
    ],
  ];
  for (const [line, ms, expected] of cases) {
    // An explicit start of 0 takes the path for overlapping lines, and none takes the path for
    // lines in a row; a single line has to sound the same on both.
    for (const start of [{}, { startMs: 0 }]) {
      const { samples } = await heard([item('a', even(100, 0.4), { ...line, ...start })]);
      assert.equal(samples.length, 24 * ms, JSON.stringify(line));
      for (const [at, value] of expected) isNear(samples[24 * at], value, `${JSON.stringify(line)} at ${at}`);
    }
  }
});

test('stored takes that follow one another stay the same to the byte, and are read back from the mix', async () => {
  // Neighbouring samples differ, so a cut that is off by one frame would show.
  const noise = Float32Array.from({ length: 2400 }, (_, at) => Math.sin(at * at));
  // Summing alone would not keep the bytes: 32767 is divided by 32768 and multiplied by 32767,
  // which gives 32766. The mix therefore copies untouched stored samples over the sum.
  const items = [item('a', noise, { pauseMs: 10 }, true), item('b', noise.toReversed(), {}, true)];
  const { blob, receipt } = await mixDialogue(items);
  const bytes = new Uint8Array(await blob.arrayBuffer());
  const projectReadAssetBytes = async () => ({ base64: bytes.toBase64(), mimeType: 'audio/wav' });
  Object.assign(globalThis, { window: { localBackend: { projectReadAssetBytes } as Partial<LocalBackend> } });
  const scope = { projectId: 'p', canvasId: 'c' };
  // The receipt of a mix names no asset, and reading refuses one whose assetId differs from the
  // asset asked for.
  const takes = await readDialogueMixTakes(scope, 'asset:mix', { ...receipt, assetId: 'asset:mix' });
  for (const { line, take } of items) {
    const found = takes.get(line.id)!;
    assert.deepEqual(await found.blob.bytes(), await take.blob.bytes());
    assert.deepEqual([found.key, found.durationMs], [SIGNATURE, 100]);
  }
  await assert.rejects(readDialogueMixTakes(scope, 'asset:other', receipt), /找不到可回读的配音素材/);
});

test('a dialogue that is too long, silent or empty is refused', async () => {
  const long = even(130_000, 0);
  // An empty list never enters the loop, while an empty take is refused inside it. Two takes of
  // 130 s need about 12.5 MB, and a start at 250 s already puts 12 MB before the line.
  const cases: [items: DialogueMixItem[], message: RegExp][] = [
    [[], /没有可合成的配音/],
    [[item('a', even(0, 0))], /有一条台词的音频为空/],
    [[item('a', long), item('b', long)], /配音成品过长/],
    [[item('a', even(10, 0), { startMs: 250_000 })], /配音成品过长/],
  ];
  for (const [items, message] of cases) await assert.rejects(mixDialogue(items), message);
});
