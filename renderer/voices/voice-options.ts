// What one chooses a voice from: those of the model, and the files of the voice library with what their names tell.
import { NATIVE_SPEECH } from '../../config/contracts/media/audio-voice-catalog.ts';
import type { VoiceLibraryEntry } from '../../config/contracts/media/voice-library.ts';
import { voiceLibraryPickerPath } from '../../config/contracts/media/voice-library-picker.ts';
import { readCachedVoiceLibrary } from './library/cached-library.ts';
import { isSameVoicePath, type VoiceCatalogView } from './voice-catalog-view.ts';

export interface VoiceOption {
  readonly id: string;
  readonly label: string;
  readonly group: string;
  readonly builtIn?: boolean;
  /** Absent for a voice of the model itself. */
  readonly filePath?: string;
  readonly originalPath?: string;
  readonly originalPaths?: readonly string[];
  readonly detail?: string;
  readonly language?: string;
  readonly accent?: string;
  readonly gender?: string;
  readonly age?: string;
}

/**
 * Rows are tried from the top and the first match wins, so their order is part of the meaning. The
 * patterns have no `i` flag and expect text in lower case.
 */
type Guess = readonly (readonly [pattern: RegExp, told: string])[];

const OTHER = '其他';
const COMMON = '通用';
const UNMARKED = '未标注';
const LANGUAGES: Guess = [
  [/english|英语|英文/, '英语'],
  [/japanese|日语|日文/, '日语'],
  [/korean|韩语|韩文/, '韩语'],
  [/中文|普通话|mandarin|chinese/, '中文'],
];
const ACCENTS: Guess = [
  [/粤语|cantonese/, '粤语'],
  [/四川|川普/, '四川话'],
  [/东北/, '东北话'],
  [/british|英式/, '英式'],
  [/american|美式/, '美式'],
];
/**
 * The female row has to come first, because "female" contains "male": the other way round, "female
 * narrator" would be told as 男声.
 */
const GENDERS: Guess = [
  [/female|女声|女性|少女/, '女声'],
  [/male|男声|男性|少年/, '男声'],
];
/**
 * Some words tell two things: 少女 gives both 女声 above and 青年 here.
 */
const AGES: Guess = [
  [/child|儿童|童声/, '儿童'],
  [/elder|老年|老人/, '老年'],
  [/middle|中年/, '中年'],
  [/young|青年|少女|少年/, '青年'],
];

const firstOf = (guesses: Guess, text: string, otherwise: string): string =>
  guesses.find(([pattern]) => pattern.test(text))?.[1] ?? otherwise;

/**
 * Voices of the model come before those of the library. The cached library is read anew on each
 * call that passes no entries.
 */
export function voiceOptions(
  catalog?: VoiceCatalogView,
  entries: readonly VoiceLibraryEntry[] = readCachedVoiceLibrary().entries,
): VoiceOption[] {
  // A catalogue that isn't ready adds nothing, while the files of the library are offered even
  // without a catalogue.
  return [...(catalog?.status === 'ready' ? modelOptions(catalog) : []), ...entries.map(libraryOption)];
}

function modelOptions({ modelId, voices, voicePacks = [] }: VoiceCatalogView): VoiceOption[] {
  // Optional details are left out when empty instead of being set to an empty value, so a present
  // key has something to show.
  const ofModel = voices.map(
    ({ id, name, kind, description, language, accent, gender, age }): VoiceOption => ({
      id,
      label: name,
      group: kind === 'cloned' ? '模型克隆音色' : '模型音色',
      ...(kind === 'builtin' && { builtIn: true }),
      ...(description && { detail: description }),
      ...(language && { language }),
      ...(accent && { accent }),
      ...(gender && { gender }),
      ...(age && { age }),
    }),
  );
  // Packs listed in a catalogue of another model are not offered, which agrees with
  // `voicePackProblem`.
  const packs = modelId === NATIVE_SPEECH ? voicePacks : [];
  return [
    ...ofModel,
    ...packs.map(({ id, name, filePath }) => ({
      id,
      label: name,
      filePath,
      group: 'CosyVoice2 预编码音色',
      detail: '预编码音色包 · 无需重新录音',
    })),
  ];
}

/**
 * Language, accent, gender and age are guessed from name, group and relative path together, so a
 * folder name can decide them as well as the file name.
 */
function libraryOption(entry: VoiceLibraryEntry): VoiceOption {
  const { id, name, group, filePath, originalPath, originalPaths, format, fileSizeBytes } = entry;
  const said = `${name} ${group} ${entry.relativePath}`.toLowerCase();
  // Megabytes with one decimal, but at least 0.1 so that a small file doesn't show as 0. For
  // 3,500,000 bytes, 3.338 becomes 33 tenths and then 3.3; for 30,000 bytes the rounding gives 0
  // and the minimum applies.
  const size = Math.max(0.1, Math.round((fileSizeBytes / 1_048_576) * 10) / 10);
  return {
    id,
    label: name,
    group: group || '本地音色',
    filePath,
    ...(originalPath && { originalPath }),
    ...(originalPaths && { originalPaths }),
    detail: `${String(format).toUpperCase()} · ${size} MB`,
    language: firstOf(LANGUAGES, said, OTHER),
    accent: firstOf(ACCENTS, said, COMMON),
    gender: firstOf(GENDERS, said, UNMARKED),
    age: firstOf(AGES, said, UNMARKED),
  };
}

/**
 * Just the fields needed to match a path, so that both options and library entries can be passed
 * to `isOptionOfPath`.
 */
type Placed = Pick<VoiceOption, 'id' | 'filePath' | 'originalPath' | 'originalPaths'>;

/** By the file itself, by one that it was taken from, or by the name that pickers elsewhere know it by. */
export function isOptionOfPath(option: Placed, path: string): boolean {
  const { filePath, originalPath, originalPaths = [] } = option;
  const known = [filePath, originalPath, ...originalPaths, voiceLibraryPickerPath({ ...option })];
  // An empty path means that no file is chosen and must match nothing. The others are compared
  // with `isSameVoicePath`, so slashes don't matter, nor does case in Windows paths.
  return path !== '' && known.some((each) => each !== undefined && isSameVoicePath(each, path));
}

/** The entry that a node's voice file belongs to. */
export const voiceEntryOfPath = (
  path: string,
  entries: readonly VoiceLibraryEntry[] = readCachedVoiceLibrary().entries,
): VoiceLibraryEntry | undefined => entries.find((entry) => isOptionOfPath(entry, path));
