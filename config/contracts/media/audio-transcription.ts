// What a request to recognise speech may ask for, and which recogniser serves it.
import { hasOnly, isDigest, isNonBlank, isObject, type JsonObject, objectOf } from '../json-values.ts';
import languages from './audioTranscription.json' with { type: 'json' };
import catalogue from './bundledAsrModels.json' with { type: 'json' };

export interface AudioTranscriptionSettings {
  language: string;
  /** Never the standard one: results from before there were dialects stay usable. */
  sourceDialect?: string;
  recognizer?: string;
}

/** What describes a recogniser, shipped or put beside its files by the user. */
export interface AsrModelDeclaration {
  readonly label: string;
  readonly loader: string;
  readonly sha256: string;
  readonly selectableLanguages?: readonly string[];
  readonly artifacts: Readonly<Record<string, { readonly file: string; readonly sha256: string }>>;
}

export interface AsrModel extends AsrModelDeclaration {
  readonly engine: string;
  /** File by role. */
  readonly inputs: Readonly<Record<string, string>>;
  /** Digest by file. */
  readonly files: Readonly<Record<string, string>>;
}

export interface TranscriptionLanguages {
  readonly defaultLanguage: string;
  /** Served by the recognisers that ship. */
  readonly supportedLanguages: readonly string[];
  /** Served by the general one. */
  readonly languages: readonly string[];
  readonly chineseDialects: Readonly<Record<string, unknown>>;
}

export interface AsrCatalogue {
  readonly models: Readonly<Record<string, AsrModelDeclaration>>;
  /** Only a catalogue without any model has none. */
  readonly defaultModel?: string;
  readonly languageModels: Readonly<Record<string, string>>;
  readonly dialectModels: Readonly<Record<string, string>>;
}

export interface DecoderLanguages {
  readonly decoderLanguages?: Readonly<Record<string, string>>;
  readonly dialectDecoderLanguages?: Readonly<Record<string, string>>;
}

export const CUSTOM_ASR_MANIFEST = 'asr-model.json';

/**
 * One to 80 characters, in lower case and not starting with a punctuation mark.
 */
const ENGINE = /^[a-z0-9][a-z0-9._-]{0,79}$/;
const CUSTOM_ENGINE = /^custom-[a-f0-9]{24}$/;
/**
 * A relative path with forward slashes. No segment may start with a dot, so "../weights" and
 * "a/../b" both fail, and so does a leading slash.
 */
const FILE = /^[a-z0-9_-][a-z0-9_.-]*(?:\/[a-z0-9_-][a-z0-9_.-]*)*$/i;
const LONGEST_LABEL = 120;
const STANDARD_DIALECT = 'mandarin';
const GENERAL_ENGINE = 'whisper';
/**
 * Shipped and custom declarations can't take these names, so a route of "whisper" can't be
 * confused with a declared model.
 */
const RESERVED_ENGINES = [GENERAL_ENGINE, 'whisper-cpu'];
/**
 * The exact artifacts that each loader needs. A loader that isn't listed here has no roles, which
 * definedModel refuses.
 */
const ROLES: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['transcribe-gguf', ['weights']],
  ['sherpa-firered', ['encoder', 'decoder', 'tokens']],
  ['sherpa-whisper', ['encoder', 'decoder', 'tokens']],
]);

export const isCustomAsrModel = (engine: unknown): engine is string =>
  typeof engine === 'string' && CUSTOM_ENGINE.test(engine);

/** Fails when the tables contradict themselves. */
export function createAudioTranscription(known: TranscriptionLanguages, shipped: AsrCatalogue) {
  const { supportedLanguages, chineseDialects } = known;
  // Checks the routing tables first, then the next statement checks each model's own declaration.
  // Both throw, so no functions are handed out for a catalogue that fails.
  requireSoundCatalogue(known, shipped);
  const bundledAsrModels: ReadonlyMap<string, AsrModel> = new Map(
    Object.entries(shipped.models).map(([engine, model]) => [engine, defineAsrModel(engine, model)]),
  );

  function defineAsrModel(engine: string, declaration: unknown): AsrModel {
    return definedModel(engine, declaration, supportedLanguages);
  }

  // The most specific table wins: dialect, then language, then the default model for a supported
  // language, then the general engine. In the tests' tables Cantonese gives "yue", "en" gives
  // "second", plain "zh" gives "first" and "fr" gives "whisper".
  function automaticRecognizer(language: string, dialect = STANDARD_DIALECT): string {
    const byDialect = language === 'zh' ? own(shipped.dialectModels, dialect) : undefined;
    const byLanguage = byDialect ?? own(shipped.languageModels, language);
    return byLanguage ?? (isSupported(language) ? shipped.defaultModel : undefined) ?? GENERAL_ENGINE;
  }

  const isSupported = (language: string): boolean => supportedLanguages.includes(language);

  // Lists declared models only. When the automatic choice is the general engine, it isn't among
  // them, so the list can be empty although a route exists.
  function audioRecognizerOptions(language: string, dialect?: string): { value: string; label: string }[] {
    const automatic = automaticRecognizer(language, dialect);
    const offered = Array.from(bundledAsrModels.values()).filter(
      ({ engine, selectableLanguages }) =>
        engine === automatic ||
        (selectableLanguages
          ? selectableLanguages.includes(language)
          : engine === shipped.defaultModel && isSupported(language)),
    );
    return offered.map(({ engine, label }) => ({ value: engine, label }));
  }

  /** `historical` reads the settings of earlier results, whose recogniser may be offered no more. */
  function audioTranscriptionSettings(
    settings: unknown = {},
    historical = false,
  ): AudioTranscriptionSettings {
    if (!hasOnly(settings, ['language', 'sourceDialect', 'recognizer'])) throw refused('SETTINGS_INVALID');
    const { language = known.defaultLanguage, sourceDialect, recognizer } = settings;
    if (typeof language !== 'string' || ![...known.languages, ...supportedLanguages].includes(language)) {
      throw refused('LANGUAGE_UNSUPPORTED');
    }
    // Has to precede isOffered, which passes the dialect on as a text or undefined. A dialect with
    // any language but "zh" is refused, even the standard one.
    if (!isDialect(language, sourceDialect)) throw refused('DIALECT_UNSUPPORTED');
    const isOffered = (engine: unknown) =>
      isCustomAsrModel(engine) ||
      audioRecognizerOptions(language, sourceDialect).some(({ value }) => value === engine);
    // Without a recogniser the answer has none either. The automatic choice is left to
    // audioTranscriptionRoute, so it follows the catalogue in use at that time.
    if (recognizer === undefined) return withDialect(language, sourceDialect);
    // Reading historical settings skips only the question whether the engine is offered. Its name
    // must still have the right form, and language and dialect were checked above in either case.
    if (
      typeof recognizer !== 'string' ||
      !ENGINE.test(recognizer) ||
      !(historical || isOffered(recognizer))
    ) {
      throw refused('RECOGNIZER_UNSUPPORTED');
    }
    return { ...withDialect(language, sourceDialect), recognizer };
  }

  const isDialect = (language: string, dialect: unknown): dialect is string | undefined =>
    dialect === undefined ||
    (language === 'zh' && typeof dialect === 'string' && Object.hasOwn(chineseDialects, dialect));

  // Settings are validated as current ones, so this throws wherever audioTranscriptionSettings
  // does. A standard dialect is dropped there and comes back as the default parameter of
  // automaticRecognizer, so the dialect table is still asked for it.
  function audioTranscriptionRoute(settings?: unknown): string {
    const { language, sourceDialect, recognizer } = audioTranscriptionSettings(settings);
    return recognizer ?? automaticRecognizer(language, sourceDialect);
  }

  return Object.freeze({
    bundledAsrModels,
    defineAsrModel,
    audioRecognizerOptions,
    audioTranscriptionSettings,
    audioTranscriptionRoute,
  });
}

/** With the languages and recognisers that ship. */
export const {
  bundledAsrModels,
  defineAsrModel,
  audioRecognizerOptions,
  audioTranscriptionSettings,
  audioTranscriptionRoute,
} = createAudioTranscription(languages, catalogue);

/** The model that a recogniser had when transcripts didn't say it yet. */
export const legacyAsrEvidence: Readonly<Record<string, string>> = catalogue.legacyEvidence;

/** What the recognisers that read it call a language. */
export function decoderLanguage(
  { language, sourceDialect }: AudioTranscriptionSettings,
  { decoderLanguages = {}, dialectDecoderLanguages = {} }: DecoderLanguages = catalogue,
): string {
  // A dialect's own entry goes before that of its language. Where neither table has one, the
  // language code itself is the answer.
  const ofDialect = sourceDialect === undefined ? undefined : own(dialectDecoderLanguages, sourceDialect);
  return ofDialect ?? own(decoderLanguages, language) ?? language;
}

const refused = (reason: string): Error => new Error(`AUDIO_TRANSCRIPTION_${reason}`);

const catalogueInvalid = (detail: string): Error => refused(`CATALOG_INVALID:${detail}`);

/**
 * Leaves the key out altogether instead of setting it to undefined, so settings with "mandarin"
 * and settings without a dialect come out equal.
 */
function withDialect(language: string, dialect: string | undefined): AudioTranscriptionSettings {
  const isStandard = dialect === undefined || dialect === STANDARD_DIALECT;
  return { language, ...(!isStandard && { sourceDialect: dialect }) };
}

/**
 * Keys may come from a request. A plain lookup would also find inherited members, such as
 * "constructor", and take them for an entry.
 */
function own<T>(map: Readonly<Record<string, T>>, key: string): T | undefined {
  return Object.hasOwn(map, key) ? map[key] : undefined;
}

function requireSoundCatalogue(known: TranscriptionLanguages, shipped: AsrCatalogue): void {
  const { models, defaultModel, languageModels, dialectModels } = shipped;
  const isModel = (engine: string) => Object.hasOwn(models, engine);
  // A missing default is accepted only beside an empty model table; a given one must name a model
  // in it.
  const hasDefault = defaultModel === undefined ? Object.keys(models).length === 0 : isModel(defaultModel);
  if (!hasDefault) throw catalogueInvalid('defaultModel');
  for (const [language, engine] of Object.entries(languageModels)) {
    if (!known.supportedLanguages.includes(language) || !isModel(engine)) throw catalogueInvalid(language);
  }
  for (const [dialect, engine] of Object.entries(dialectModels)) {
    if (!Object.hasOwn(known.chineseDialects, dialect) || !isModel(engine)) throw catalogueInvalid(dialect);
  }
}

function definedModel(engine: string, declaration: unknown, supported: readonly string[]): AsrModel {
  const given: JsonObject = objectOf(declaration);
  const { label, loader, sha256, selectableLanguages, artifacts } = given;
  const roles = ROLES.get(loader) ?? [];
  // The order matters: label is known to be a text before its length is read, and artifacts to be
  // an object before its keys are counted. That count and the lookup of each role below together
  // allow exactly the loader's roles, no more and no fewer.
  const isSound =
    ENGINE.test(engine) &&
    !RESERVED_ENGINES.includes(engine) &&
    isNonBlank(label) &&
    label.length <= LONGEST_LABEL &&
    roles.length > 0 &&
    isDigest(sha256) &&
    (selectableLanguages === undefined || isListAmong(selectableLanguages, supported)) &&
    isObject(artifacts) &&
    Object.keys(artifacts).length === roles.length;
  if (!isSound) throw catalogueInvalid(engine);
  const parts = roles.map((role) => {
    const artifact = Object.hasOwn(artifacts, role) ? artifacts[role] : undefined;
    const { file, sha256: digest } = objectOf(artifact);
    if (typeof file !== 'string' || !FILE.test(file) || !isDigest(digest)) {
      throw catalogueInvalid(`${engine}.${role}`);
    }
    return { role, file, digest };
  });
  // Two roles may not share a file: the digests are keyed by file below, so one would overwrite
  // the other.
  if (new Set(parts.map(({ file }) => file)).size !== parts.length) throw catalogueInvalid(engine);
  // The declaration is spread first, so that engine, inputs and files worked out here win over
  // members of the same name in it.
  return {
    ...(given as unknown as AsrModelDeclaration),
    engine,
    inputs: Object.fromEntries(parts.map(({ role, file }) => [role, file])),
    files: Object.fromEntries(parts.map(({ file, digest }) => [file, digest])),
  };
}

/**
 * An empty list passes, which is how a model declares that it isn't to be picked by language.
 */
const isListAmong = (value: unknown, allowed: readonly string[]): boolean =>
  Array.isArray(value) && value.every((each) => allowed.includes(each));
