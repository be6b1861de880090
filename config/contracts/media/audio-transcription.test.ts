/*
 * Exercises the transcription contract against small made-up tables instead of the catalogue that
 * ships. One call to createAudioTranscription yields the functions that the tests share. The first
 * test follows settings to their route and offered recognisers, the second checks which reason a
 * refusal carries, and the third feeds unsound declarations and an unsound catalogue.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createAudioTranscription } from './audio-transcription.ts';

const digest = (letter: string) => letter.repeat(64);
const model = (changes: object = {}) => ({
  label: 'M',
  loader: 'transcribe-gguf',
  sha256: digest('a'),
  artifacts: { weights: { file: 'm/weights.gguf', sha256: digest('b') } },
  ...changes,
});
const LANGUAGES = {
  defaultLanguage: 'zh',
  supportedLanguages: ['zh', 'en', 'ja'],
  languages: ['fr'],
  chineseDialects: { mandarin: {}, cantonese: {} },
};
/**
 * The second model declares "zh", yet languageModels makes it the automatic choice for "en", so it
 * is offered for both. The empty list of "yue" keeps it out of sight until Cantonese makes it the
 * automatic choice.
 */
const CATALOGUE = {
  models: {
    first: model(),
    second: model({ selectableLanguages: ['zh'] }),
    yue: model({ selectableLanguages: [] }),
  },
  defaultModel: 'first',
  languageModels: { en: 'second' },
  dialectModels: { cantonese: 'yue' },
};
const { audioTranscriptionSettings, audioTranscriptionRoute, audioRecognizerOptions, defineAsrModel } =
  createAudioTranscription(LANGUAGES, CATALOGUE);

test('each language and dialect finds its recogniser', () => {
  const cases: [settings: object, route: string, offered: string[]][] = [
    [{}, 'first', ['first', 'second']],
    [{ language: 'zh', sourceDialect: 'cantonese' }, 'yue', ['first', 'second', 'yue']],
    [{ language: 'en' }, 'second', ['first', 'second']],
    [{ language: 'fr' }, 'whisper', []],
    [{ language: 'fr', recognizer: `custom-${'0'.repeat(24)}` }, `custom-${'0'.repeat(24)}`, []],
  ];
  for (const [settings, route, offered] of cases) {
    const { language, sourceDialect } = audioTranscriptionSettings(settings);
    assert.equal(audioTranscriptionRoute(settings), route);
    assert.deepEqual(
      audioRecognizerOptions(language, sourceDialect).map(({ value }) => value),
      offered,
    );
  }
  // The standard dialect is accepted but left out of the answer.
  assert.deepEqual(audioTranscriptionSettings({ language: 'zh', sourceDialect: 'mandarin' }), {
    language: 'zh',
  });
});

test('what no recogniser serves is refused, never replaced', () => {
  const cases: [settings: unknown, reason: string][] = [
    [null, 'SETTINGS_INVALID'],
    [{ speed: 1 }, 'SETTINGS_INVALID'],
    [{ language: 'xx' }, 'LANGUAGE_UNSUPPORTED'],
    [{ language: 'en', sourceDialect: 'mandarin' }, 'DIALECT_UNSUPPORTED'],
    [{ recognizer: 'whisper' }, 'RECOGNIZER_UNSUPPORTED'],
    [{ recognizer: '' }, 'RECOGNIZER_UNSUPPORTED'],
  ];
  for (const [settings, reason] of cases) {
    assert.throws(() => audioTranscriptionSettings(settings), { message: `AUDIO_TRANSCRIPTION_${reason}` });
  }
  // The same name that was refused above passes once the settings are read as historical.
  assert.equal(audioTranscriptionSettings({ recognizer: 'whisper' }, true).recognizer, 'whisper');
});

test('a recogniser is only taken with sound files', () => {
  const file = (path: string) => ({ weights: { file: path, sha256: digest('b') } });
  // In order: a capital letter in the engine, a reserved engine, a path that climbs out of its
  // folder, one artifact more than the loader has roles, and a language outside
  // supportedLanguages. Only the bad path names a role in its detail.
  const cases: [engine: string, declaration: object, detail: string][] = [
    ['Whisper2', model(), 'Whisper2'],
    ['whisper', model(), 'whisper'],
    ['m', model({ artifacts: file('../weights') }), 'm.weights'],
    ['m', model({ artifacts: { ...file('a'), more: {} } }), 'm'],
    ['m', model({ selectableLanguages: ['fr'] }), 'm'],
  ];
  for (const [engine, declaration, detail] of cases) {
    const message = `AUDIO_TRANSCRIPTION_CATALOG_INVALID:${detail}`;
    assert.throws(() => defineAsrModel(engine, declaration), { message });
  }
  assert.throws(
    () => createAudioTranscription(LANGUAGES, { ...CATALOGUE, defaultModel: 'gone' }),
    /:defaultModel$/,
  );
});
