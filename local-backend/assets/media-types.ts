// What a file is taken for by its declared type and its name. Imports judge the content as well.
import { extname } from 'node:path';
import { isNonEmptyText } from '../../config/contracts/json-values.ts';

/** The largest file that an import copies into a project: 4 GiB. */
export const MAX_IMPORTED_ASSET_BYTES = 4 * 1024 ** 3;

/**
 * Narrower than the kinds below: .avi, .aac and .opus have a kind but no entry here, so their MIME
 * type falls back to application/octet-stream.
 */
export const MIME_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.svg', 'image/svg+xml'],
  ['.bmp', 'image/bmp'],
  ['.avif', 'image/avif'],
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.webm', 'video/webm'],
  ['.mkv', 'video/x-matroska'],
  ['.mp3', 'audio/mpeg'],
  ['.wav', 'audio/wav'],
  ['.m4a', 'audio/mp4'],
  ['.ogg', 'audio/ogg'],
  ['.flac', 'audio/flac'],
  ['.txt', 'text/plain'],
  ['.md', 'text/markdown'],
  ['.json', 'application/json'],
  ['.html', 'text/html'],
  ['.htm', 'text/html'],
  ['.xhtml', 'application/xhtml+xml'],
  ['.pdf', 'application/pdf'],
  ['.glb', 'model/gltf-binary'],
  ['.gltf', 'model/gltf+json'],
  ['.obj', 'model/obj'],
  ['.stl', 'model/stl'],
]);

/**
 * The keys are also the declared kinds that inferAssetKind accepts without looking further.
 */
const EXTENSIONS_BY_KIND = {
  image: ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.svg', '.bmp', '.avif'],
  video: ['.mp4', '.mov', '.webm', '.mkv', '.avi'],
  audio: ['.mp3', '.wav', '.m4a', '.ogg', '.flac', '.aac', '.opus'],
};

/**
 * Turns the lists round, so that '.mp4' leads to 'video'. An extension listed under two kinds
 * would keep the later one.
 */
export const KIND_BY_EXTENSION: ReadonlyMap<string, string> = new Map(
  Object.entries(EXTENSIONS_BY_KIND).flatMap(([kind, extensions]) =>
    extensions.map((extension) => [extension, kind] as const),
  ),
);

export function inferAssetKind(declared: unknown, mimeType: unknown, filePath: string): string {
  // Only own keys count, so a declared 'toString' isn't mistaken for a kind.
  if (typeof declared === 'string' && Object.hasOwn(EXTENSIONS_BY_KIND, declared)) return declared;
  // Gives false or undefined for types such as model/gltf-binary, and the extension is asked next.
  // A declared text that is no known kind comes back unchanged only after that.
  const family = typeof mimeType === 'string' && /^(image|video|audio)\//.exec(mimeType)?.[1];
  return (
    family || KIND_BY_EXTENSION.get(extensionOf(filePath)) || (isNonEmptyText(declared) ? declared : 'file')
  );
}

export function inferAssetMimeType(declared: unknown, filePath: string): string {
  // A slash is all that marks a declared MIME type; it is returned without a look at the name.
  if (typeof declared === 'string' && declared.includes('/')) return declared;
  return MIME_BY_EXTENSION.get(extensionOf(filePath)) ?? 'application/octet-stream';
}

/**
 * Lower case matches the keys of both maps; a path without an extension gives '', which neither
 * map holds.
 */
function extensionOf(filePath: string): string {
  return extname(filePath).toLowerCase();
}
