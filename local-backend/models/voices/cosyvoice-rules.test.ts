// What a CosyVoice can be told, whom it can speak as, and where it and its model are found.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import { placeCosyModel } from '../../../stand-ins/voice-runtimes/voice-runtimes.ts';
import { selectCatalogVoice } from './cosyvoice-catalog.ts';
import { readCosyVoiceSettings } from './cosyvoice-settings.ts';
import { configuredCosyModelDirectory, configuredRuntimeCandidates } from './runtime-folders.ts';
import { createSpeechGeneration, type SpeakingWorker } from './speech-generation.ts';
import { recipeInVoiceOf, type SpeechGenerationOptions } from './speech-settlement.ts';
import { buildInstruction, checkControlShape } from './style-controls.ts';

const settings = readCosyVoiceSettings(resolve(import.meta.dirname, '../../../config'));

/**
 * Gives a test its own temporary folder. The removal is registered at once, so it also runs when
 * the test fails later, and `force` keeps it quiet if the folder is already gone.
 */
function folder(t: TestContext): string {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-cosy-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  return home;
}

test('a mood and a style become one instruction, as far as the runtime takes them', () => {
  const { value: emotion, instruction } = settings.emotionOptions[0]!;
  // The blanks and the line break around the word must not reach the model: the expected
  // instruction ends in a plain `slowly`.
  const controls = { styleInstruction: ' slowly\n ' };
  // Both the mood and the free text have to be offered here. The same controls with `{}` in this
  // place are refused further down.
  const capable = {
    emotion: { options: [{ value: emotion, label: emotion }] },
    controls: [{ key: 'styleInstruction', label: 'style', type: 'text', maxLength: 300 }],
  } as const;
  assert.equal(buildInstruction({ emotion, controls }, capable, settings), `${instruction} slowly`);
  // A neutral mood asks for nothing, so even a runtime that offers nothing accepts it, and the
  // instruction stays empty.
  assert.equal(buildInstruction({ emotion: 'neutral', controls: {} }, {}, settings), '');
  assert.throws(
    () => buildInstruction({ controls }, {}, settings),
    /COSYVOICE_CONTROL_UNSUPPORTED_BY_RUNTIME/,
  );
  // Two values that are no plain object, a key that nobody knows, a text of 301 characters and a
  // control character. This check gets the settings alone, so it refuses them whatever a runtime
  // offers.
  for (const refused of [
    null,
    [],
    { tone: 1 },
    { styleInstruction: 'a'.repeat(301) },
    { styleInstruction: '\x07' },
  ]) {
    assert.throws(() => checkControlShape({ controls: refused }, settings), /EXTRA_CONTROLS_UNSUPPORTED/);
  }
});

test('a voice is named by its id, or by a name that only one has', () => {
  // Two voices share the name Ada, one is a bare string, one is blank, and the last cloned one has
  // no recording to speak from.
  const catalog = {
    builtin: [{ spk: 'a', id: '1', name: 'Ada' }, { spk: 'b', id: '2', name: 'Ada' }, 'Ben', ' '],
    cloned: [{ id: 'Anna', name: 'Anna', prompt_audio: '/anna.wav', prompt_text: 'Hello.' }, { id: 'none' }],
  };
  const speakerOf = (voice?: string) => selectCatalogVoice(catalog, voice).input.spk;
  // Without a name the first built-in voice is taken. The id `2` reaches the second Ada although
  // her name is shared, and the bare string `Ben` serves as its own speaker.
  assert.deepEqual([speakerOf(), speakerOf('2'), speakerOf('Ben')], ['a', 'b', 'Ben']);
  assert.deepEqual(selectCatalogVoice(catalog, 'Anna').input, {
    mode: 'zeroshot',
    prompt_audio: '/anna.wav',
    prompt_text: 'Hello.',
  });
  assert.throws(() => speakerOf('Ada'), /COSYVOICE_VOICE_AMBIGUOUS/);
  // The id exists, but an entry without a recording and its words can't be chosen.
  assert.throws(() => speakerOf('none'), /COSYVOICE_VOICE_UNKNOWN/);
  assert.throws(() => selectCatalogVoice({}), /COSYVOICE_VOICE_UNAVAILABLE/);
});

test('programs are looked for around the user’s folders, not in links, hidden or crowded ones', (t) => {
  const home = folder(t);
  const root = join(home, 'a/b/models');
  for (const name of ['one/two/three', '.hidden']) mkdirSync(join(root, name), { recursive: true });
  symlinkSync(home, join(root, 'link'));
  // The root lies three folders below `home`, and the search climbs exactly that far: the root
  // first, then its parents from the nearest to the farthest.
  const around = [root, join(home, 'a/b'), join(home, 'a'), home];
  const found = configuredRuntimeCandidates(['models', root]);
  // The relative `models` adds nothing. Below the root the search goes two folders deep, so
  // `one/two/three` is left out, as are the hidden folder and the link, which would lead back to
  // `home`.
  assert.deepEqual(found, [...around, join(root, 'one'), join(root, 'one/two')]);
  // With `one`, `.hidden` and `link` the root now holds 257 entries. That is too many to look
  // through, so `one` is no longer found either, while the parents still are.
  for (let index = 0; index < 254; index += 1) mkdirSync(join(root, `${index}`));
  assert.deepEqual(configuredRuntimeCandidates([root]), around);
});

test('of two models only the user can choose one, and an unfinished one is told', (t) => {
  const home = folder(t);
  const find = () => configuredCosyModelDirectory([home], settings);
  assert.equal(find(), undefined);
  placeCosyModel(join(home, 'first'));
  assert.equal(find(), join(home, 'first'));
  // The file stays in its place with no content, and an empty file counts as missing.
  truncateSync(join(home, 'first/speech_tokenizer_v2.onnx'));
  assert.throws(find, { code: 'COSYVOICE_MODEL_COMPONENTS_MISSING', missing: ['speech_tokenizer_v2.onnx'] });
  // A second kind of model description in the same folder makes the choice unclear. The tokenizer
  // is still empty, so this also fixes the order: the choice is demanded before missing files are
  // told.
  writeFileSync(join(home, 'first/cosyvoice3.yaml'), 'x');
  assert.throws(find, { code: 'COSYVOICE_MODEL_DIRECTORY_SELECTION_REQUIRED' });
});

test('a recording in another voice names that voice, and keeps its words', () => {
  const recipe = {
    sourceNodeId: 'talk',
    data: { text: 'Hello', speakerVoice: 'anna', voiceReferenceSource: 'recording', speakerVoiceText: 'old' },
  };
  // The comparison is strict, so `voiceReferenceSource` and `speakerVoiceText` have to be gone:
  // the old words belong to another recording. The text to speak and the source node stay.
  assert.deepEqual(recipeInVoiceOf({ voicePath: '/voices/ben.wav' }, recipe), {
    sourceNodeId: 'talk',
    data: {
      text: 'Hello',
      speakerVoice: '',
      voiceGenerationMode: 'clone',
      speakerVoicePath: '/voices/ben.wav',
    },
  });
});

test('on Windows no recording is looked for on the server of somebody else', async (t) => {
  const { platform } = process;
  // Registered before the change, so that later tests see the real platform even if this one
  // fails.
  t.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
  const asked: string[] = [];
  const options = {
    fileStorage: { roots: () => ({ project: '//nas/films' }) },
    mediaProbe: {
      async probe(path: string) {
        asked.push(path);
        // Ends the generation as soon as the recording is looked at, which is why the worker below
        // needs nothing but its settings.
        throw new Error('asked');
      },
    },
  } as unknown as SpeechGenerationOptions;
  const speak = createSpeechGeneration(options, { settings: () => settings } as unknown as SpeakingWorker);
  // Both calls are rejected, so the rejection alone proves nothing; the paths in `asked` do.
  // `//evil` is another server than that of the project and is never probed, while `//nas/a.wav`
  // is, though it lies outside the share `films`.
  for (const voicePath of ['//evil/a.wav', '//nas/a.wav']) {
    const input = { prompt: 'Hello', voicePath, voiceText: 'Hi' };
    await assert.rejects(speak({ input } as unknown as ModelAdapterRequest));
  }
  assert.deepEqual(asked, ['//nas/a.wav']);
});
