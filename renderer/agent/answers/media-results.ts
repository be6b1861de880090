// What was made, read out of the record of the call that made it.
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';

export type MediaCategory = 'imageGen' | 'videoGen' | 'audioGen';

/** The result of one call, as requests keep it. */
export interface MediaResultEntry {
  readonly id?: string;
  readonly method?: string;
  readonly status?: string;
  readonly kind?: string;
  readonly label?: string;
  readonly assetId?: string;
  readonly url?: string;
  readonly data?: JsonObject;
}

/**
 * The same three words serve as the first part of a MIME type, as a kind and as the first part of
 * a method.
 */
const CATEGORIES: Readonly<Record<string, MediaCategory>> = {
  image: 'imageGen',
  video: 'videoGen',
  audio: 'audioGen',
};
const CATEGORY_LABELS: Readonly<Record<MediaCategory, string>> = {
  imageGen: '图片生成',
  videoGen: '视频生成',
  audioGen: '音频生成',
};
export const EXTENSIONS: Readonly<Record<string, string>> = {
  imageGen: 'png',
  videoGen: 'mp4',
  audioGen: 'mp3',
};
/**
 * The patterns know lower case only and look at the very end, so the query must be cut off and the
 * case lowered beforehand.
 */
const BY_EXTENSION: readonly (readonly [MediaCategory, RegExp])[] = [
  ['imageGen', /\.(?:png|jpe?g|gif|webp|avif|bmp|svg)$/],
  ['videoGen', /\.(?:mp4|webm|mov|m4v)$/],
  ['audioGen', /\.(?:mp3|wav|m4a|ogg|flac|aac)$/],
];

/**
 * An empty id counts as missing, and the next place is asked: the entry, its data, then the
 * response in the data.
 */
export const assetIdOf = ({ assetId, data }: MediaResultEntry): string =>
  assetId || textOf(objectOf(data).assetId) || textOf(objectOf(objectOf(data).response).assetId);

/**
 * Both lists are joined without removing repeats, so callers that need each thing once must see to
 * it themselves.
 */
export function outputsOf({ data }: MediaResultEntry): JsonObject[] {
  const { outputs, response } = objectOf(data);
  return [...listOf(outputs), ...listOf(objectOf(response).outputs)].filter(isObject);
}

/** Where a result says what it is: itself, its answer, and the output that it means. */
function sourcesOf(entry: MediaResultEntry): JsonObject[] {
  const outputs = outputsOf(entry);
  const id = assetIdOf(entry);
  // The output with the entry's own asset id, or else the only one there is. Among several without
  // a match none is chosen, so the kind of a wrong output is not taken over.
  const meant =
    outputs.find(({ assetId }) => id !== '' && assetId === id) ??
    (outputs.length === 1 ? outputs[0] : undefined);
  const data = objectOf(entry.data);
  return [data, objectOf(data.response), ...(meant ? [meant] : [])];
}

/**
 * An earlier source outranks an earlier name: with "kind" and "mediaType" asked for, a mediaType
 * in the first source wins over a kind in the second.
 */
const firstText = (sources: readonly JsonObject[], ...names: string[]): string =>
  sources.flatMap((source) => names.map((name) => source[name])).find(isNonEmptyText) ?? '';

/**
 * Goes from the strongest sign to the weakest: MIME type, stated kind, file ending, method. A sign
 * that names none of the three kinds is passed over, so application/octet-stream leaves the choice
 * to the next one.
 */
export function mediaResultCategory(entry: MediaResultEntry): MediaCategory | undefined {
  const sources = sourcesOf(entry);
  const family = firstText(sources, 'mimeType').toLowerCase().split('/', 1)[0]!;
  if (Object.hasOwn(CATEGORIES, family)) return CATEGORIES[family];
  const kind = firstText(sources, 'kind', 'mediaType') || (entry.kind ?? '');
  if (Object.hasOwn(CATEGORIES, kind)) return CATEGORIES[kind];
  // /a/Boat.PNG?v=2 becomes /a/boat.png before its ending is tested.
  const path = (firstText(sources, 'outputPath') || entry.url || '').replace(/[?#].*$/s, '').toLowerCase();
  const named = BY_EXTENSION.find(([, extension]) => extension.test(path))?.[0];
  // image.generate gives imageGen by its first part. A method of another family leaves the
  // category undefined.
  return named ?? CATEGORIES[(entry.method ?? '').split('.', 1)[0]!];
}

/** The cards that hold it. */
export const resultNodeIds = (entry: MediaResultEntry): string[] => [
  ...new Set(
    [...sourcesOf(entry), ...outputsOf(entry)]
      .flatMap(({ nodeId, nodeIds }) => [nodeId, ...listOf(nodeIds)])
      .filter(isNonEmptyText),
  ),
];

/** An export is called one, everything else by its kind. */
export function mediaResultLabel({ method }: MediaResultEntry, category: MediaCategory): string {
  if (method !== 'project.export') return CATEGORY_LABELS[category];
  return category === 'videoGen' ? '视频导出' : category === 'audioGen' ? '音频导出' : '图片导出';
}

/** Fully, or at least with something to show for it. */
export function hasSucceeded(entry: MediaResultEntry): 'whole' | 'unverified' | undefined {
  if (entry.status === 'succeeded') return 'whole';
  // The entry itself doesn't say that it succeeded, but its data may. That counts only with ok, a
  // succeeded status and an asset id together, and is told apart as 'unverified'.
  const { ok, status } = objectOf(entry.data);
  return ok === true && status === 'succeeded' && assetIdOf(entry) !== '' ? 'unverified' : undefined;
}

export interface MediaAssetSource {
  readonly assetId: string;
  readonly projectId: string;
  /** An address that shows it without the project's own reader. */
  readonly fallback: string;
}

/**
 * Addresses on the machine itself: file and asset schemes, a drive letter, or a network path with
 * two backslashes.
 */
const LOCAL = /^(?:file:|asset:|[a-z]:[\\/]|\\\\)/i;

export function resolveMediaAssetSource(
  assetId: string,
  address: string,
  projectId: string,
): MediaAssetSource {
  // The address is relative, so it needs some base to be parsed; only its path and query are read
  // afterwards. URL.parse gives null instead of throwing.
  const url = /^\/files\/id\//.test(address) ? URL.parse(address, 'http://resource.invalid') : null;
  // Exactly one part may follow the prefix; with a further slash no id is taken from the address.
  const [, named = ''] = /^\/files\/id\/([^/]+)$/.exec(url?.pathname ?? '') ?? [];
  // The given id comes first, then an asset: address, then the id in the path.
  // /files/id/asset%3Aboat?projectId=film without a given id yields asset:boat, and film where no
  // project was given.
  const own = assetId || (address.startsWith('asset:') ? address : decoded(named));
  // A blob address is kept only while no asset id is known. Otherwise just paths with a single
  // leading slash remain as a fallback, as two slashes would name another host.
  const isUnsafe = LOCAL.test(address) || (own !== '' && address.startsWith('blob:'));
  return {
    assetId: own,
    projectId: projectId || (url?.searchParams.get('projectId') ?? ''),
    fallback: isUnsafe || !/^(?:blob:|\/(?!\/))/.test(address) ? '' : address,
  };
}

function decoded(text: string): string {
  // decodeURIComponent throws on a broken percent sequence; the address then counts as one without
  // an id.
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** The written words of a recording, and the files that hold them. */
export interface Transcription {
  readonly isDone: boolean;
  readonly text: string;
  readonly isTruncated: boolean;
  readonly isEdited: boolean;
  /**
   * One for each asset id. If an id comes twice, the later entry stands in the place of the
   * earlier.
   */
  readonly files: readonly { readonly assetId: string; readonly name: string }[];
}

/**
 * The types that count as written words, with the names their files get. An output of any other
 * type is left out of the files.
 */
const WRITTEN: Readonly<Record<string, string>> = {
  'text/plain': '识别文本.txt',
  'application/x-subrip': '时间码字幕.srt',
};

/** Nothing for any other result. */
export function transcriptionOf(entry: MediaResultEntry): Transcription | undefined {
  const data = objectOf(entry.data);
  // The response is asked only if the data has no transcription at all; a null there is kept and
  // doesn't fall back.
  const { transcription = objectOf(data.response).transcription } = data;
  if (transcription === undefined && entry.method !== 'audio.transcribe') return undefined;
  // The transcription may be an object with marks of its own or just the text.
  const told = isObject(transcription) ? transcription : { text: transcription };
  // Parameters are cut off, so text/plain; charset=utf-8 is still found as text/plain.
  const nameOf = (mimeType: unknown) => WRITTEN[textOf(mimeType).toLowerCase().split(';', 1)[0]!.trim()];
  const own = { assetId: assetIdOf(entry), mimeType: firstText([data, objectOf(data.response)], 'mimeType') };
  const files = outputsOf(entry).flatMap(({ assetId, mimeType }) => {
    const name = nameOf(mimeType);
    return name && textOf(assetId).startsWith('asset:') ? [{ assetId: textOf(assetId), name }] : [];
  });
  // The entry's own asset can be the text itself. It is put first, but only if no output has
  // already supplied a text file.
  const isOwnText = own.assetId.startsWith('asset:') && nameOf(own.mimeType) === WRITTEN['text/plain'];
  if (isOwnText && !files.some(({ name }) => name === WRITTEN['text/plain'])) {
    files.unshift({ assetId: own.assetId, name: WRITTEN['text/plain']! });
  }
  return {
    isDone: entry.status === 'succeeded' || (data.ok === true && data.status === 'succeeded'),
    text: textOf(told.text),
    isTruncated: told.textTruncated === true || data.textTruncated === true,
    isEdited: told.textNodeEdited === true || data.textNodeEdited === true,
    files: [...new Map(files.map((file) => [file.assetId, file])).values()],
  };
}
