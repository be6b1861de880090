// What models have made is brought into the form that was asked for.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { prepareImageOutputSize } from './output-size.ts';
import { adjustGeneratedWav, assertSpeechPreview, generatedSpeechPreview } from './speech-output.ts';
import { mediaProbe, pixelsOf } from './test-recipe.ts';

// Checks the last steps for generated media on small files made for each test: fitting a picture
// into a size, adjusting and levelling speech, and deciding which requests may have a preview. The
// speech test points TMPDIR at its own folder first, so that it can look there for leftovers at
// the end.
test('a picture is fitted into the size that was asked for, whole', async (t) => {
  const media = createTestMedia(t);
  const sourcePath = media.picture('red.png', 'color=red:s=300x300');
  const request = { sourcePath, directory: media.folder, mediaProbe };
  const wide = await prepareImageOutputSize({ ...request, width: 600, height: 256 });
  const { width, height, at } = pixelsOf(wide.sourcePath);
  // The square becomes 256 by 256 and leaves 344 of the 600 columns empty: x = 10 is transparent
  // there, and x = 300 lies in the red.
  assert.deepEqual([width, height, at(10, 128)[3], at(300, 128)[0]! > 240], [600, 256, 0, true]);
  const native = await prepareImageOutputSize({ ...request, width: 300, height: 300 });
  // A picture that already has the size comes back under its own path, not as a copy.
  assert.deepEqual([native.sourcePath, native.outputSizing?.method], [sourcePath, 'native']);
  assert.deepEqual(await prepareImageOutputSize(request), { sourcePath });
  await assert.rejects(prepareImageOutputSize({ ...request, width: 600 }), /DIMENSIONS_INVALID/);
});

test('speech is adjusted, levelled and answered, and leaves no files', async (t) => {
  const media = createTestMedia(t);
  process.env.TMPDIR = media.folder;
  const tone = ['-f', 'lavfi', '-i', 'sine=300:d=1,volume=-20dB', '-ar', '16000'];
  const speech = readFileSync(media.make('speech.wav', ...tone));
  // Strict equality on buffers compares identity: without settings the very same buffer is
  // returned.
  assert.equal(await adjustGeneratedWav(speech, {}), speech);
  const { preview, loudness } = await generatedSpeechPreview(speech, { speed: 2 }, true);
  const wav = Buffer.from(preview.base64, 'base64');
  // At 2 bytes a sample and 16,000 samples a second, one second at double speed leaves about
  // 16,000 bytes, or 0.5 seconds. The tolerance also covers the header.
  assert.ok(Math.abs(wav.length / 2 / 16_000 - 0.5) < 0.1, `${wav.length}`);
  assert.ok(loudness!.gainDb > 3, JSON.stringify(loudness));
  const silence = readFileSync(media.make('silence.wav', '-f', 'lavfi', '-i', 'anullsrc=d=0.5'));
  // Silence has no loudness to raise, so none is reported, and it is no error.
  assert.equal((await generatedSpeechPreview(silence, {}, true)).loudness, undefined);
  await assert.rejects(generatedSpeechPreview(Buffer.alloc(50)), /AUDIO_VOICE_PREVIEW_WAV_INVALID/);
  assert.deepEqual(
    readdirSync(media.folder).filter((name) => /^Fabrio-(voice-adjust|dialogue)-/.test(name)),
    [],
  );
});

test('only a short text that is to be spoken once has a preview', () => {
  const preview = { preview: true, input: { prompt: '你好' } };
  // 30 tags of 9 characters and two spoken ones make 272. It passes only with the second argument
  // `true`; without it the same request is among the refused.
  const long = `${'[slowly] '.repeat(30)}你好`;
  assertSpeechPreview({});
  assertSpeechPreview({ ...preview, normalizeDialogueLoudness: true });
  assertSpeechPreview({ ...preview, input: { prompt: long } }, true);
  // Levelling may be `true` or left out in a preview, but an explicit `false` is refused, as is
  // levelling without a preview.
  const refused = [
    { normalizeDialogueLoudness: true },
    { ...preview, normalizeDialogueLoudness: false },
    { ...preview, operation: 'edit' },
    { ...preview, sourceNodeId: 'n' },
    { ...preview, input: { prompt: long } },
    { preview: true },
  ];
  for (const request of refused) assert.throws(() => assertSpeechPreview(request), /PREVIEW_REQUEST_INVALID/);
});
