// Which preview a link or a file gets.
import { mimeEssence } from '../../../config/contracts/values/mime-essence.ts';

export const RESOURCE_PREVIEW_KINDS = [
  'image',
  'video',
  'audio',
  'markdown',
  'text',
  'html',
  'pdf',
  'model',
] as const;
export type PreviewKind = (typeof RESOURCE_PREVIEW_KINDS)[number];
export type ResourceKind = PreviewKind | 'unknown';
export type ModelFormat = 'glb' | 'gltf' | 'obj' | 'stl';

/** Only for reading addresses that name no server. */
export const PLACEHOLDER_BASE = 'http://resource.invalid';

/** The first row that matches counts. */
const EXTENSIONS: readonly (readonly [PreviewKind, RegExp])[] = [
  ['image', /\.(?:png|jpe?g|gif|webp|avif|bmp|svg)$/i],
  ['video', /\.(?:mp4|webm|mov|mkv|m4v|avi)$/i],
  ['audio', /\.(?:mp3|wav|m4a|ogg|aac|flac|opus)$/i],
  ['markdown', /\.(?:md|markdown)$/i],
  [
    'text',
    /\.(?:txt|log|csv|json|ya?ml|xml|c?js|mjs|ts|jsx|tsx|css|sh|ps1|bat|cmd|toml|ini|py|srt|vtt|ass)$/i,
  ],
  ['pdf', /\.pdf$/i],
  ['html', /\.(?:html?|xhtml)$/i],
];
/**
 * Looked up by the essence of a type, without its parameters.
 */
export const MODEL_TYPES: Readonly<Record<string, ModelFormat | undefined>> = {
  'model/gltf-binary': 'glb',
  'model/gltf+json': 'gltf',
  'model/obj': 'obj',
  'model/stl': 'stl',
  'application/sla': 'stl',
};

/**
 * From the surest sign to the weakest: a kind asked for in the query, a model, the extension of
 * the address, that of `name`, the type, and last the scheme.
 */
export function resourcePreviewKind(href: string, name = '', mimeType = ''): ResourceKind {
  // A relative address parses on the placeholder. One that can't be parsed gives null, and the
  // extensions and type still decide.
  const url = URL.parse(href, PLACEHOLDER_BASE);
  const query = url?.searchParams;
  // A `kind` that isn't in the list is passed over, not refused.
  const asked = RESOURCE_PREVIEW_KINDS.find((kind) => kind === query?.get('kind'));
  if (asked) return asked;
  if (resourceModelFormat(href, name, mimeType)) return 'model';
  // '/workspace/file?path=a.md' has no extension in its own path, so the name comes from the query
  // and gives 'markdown'.
  const named =
    query?.get('filename') ||
    query?.get('name') ||
    query?.get('label') ||
    (url?.pathname === '/workspace/file' && query?.get('path')) ||
    decoded(withoutQuery(href));
  // A web link without a telling extension or type counts as a page; any other address stays
  // 'unknown'.
  return (
    kindByExtension(named) ??
    kindByExtension(name) ??
    kindByMimeType(mimeType) ??
    (/^https?:/i.test(href) ? 'html' : 'unknown')
  );
}

/**
 * A declared model type wins over every name, and the address's own name over `name`.
 */
export function resourceModelFormat(href: string, name = '', mimeType = ''): ModelFormat | undefined {
  const declared = MODEL_TYPES[mimeEssence(mimeType)];
  if (declared) return declared;
  const named = URL.parse(href, PLACEHOLDER_BASE)?.searchParams.get('filename') || withoutQuery(href);
  for (const each of [named, name]) {
    const format = /\.(glb|gltf|obj|stl)$/i.exec(each)?.[1]?.toLowerCase();
    if (format) return format as ModelFormat;
  }
  return undefined;
}

/** What the server sent counts for more than what was asked for, where it says something. */
export function resourceContentKind(asked: ResourceKind, servedType: string): ResourceKind {
  // The type 'model/gltf+json' contains 'json' and so comes out as 'text' here; the last line
  // gives a model asked for its kind back.
  const served = kindByMimeType(mimeEssence(servedType)) ?? (MODEL_TYPES[mimeEssence(servedType)] && 'model');
  // A PDF must be served as one: with 'application/octet-stream' it becomes 'unknown', while other
  // kinds stay as asked.
  if (!served) return asked === 'pdf' ? 'unknown' : asked;
  return served === 'text' && (asked === 'markdown' || asked === 'model') ? asked : served;
}

export function kindByExtension(name: string): PreviewKind | undefined {
  // The patterns carry no `g` flag, so `test` remembers no position between calls.
  return EXTENSIONS.find(([, extension]) => extension.test(name))?.[0];
}

/**
 * The order matters: 'image/svg+xml' and 'application/xhtml+xml' would both be 'text' if the test
 * for xml came first.
 */
function kindByMimeType(mimeType: string): PreviewKind | undefined {
  const media = /^(image|video|audio)\//.exec(mimeType)?.[1];
  if (media) return media as PreviewKind;
  if (/markdown/i.test(mimeType)) return 'markdown';
  if (/^(?:text\/html|application\/xhtml\+xml)/i.test(mimeType)) return 'html';
  if (/^text\/|json|yaml|xml|javascript/.test(mimeType)) return 'text';
  return mimeType === 'application/pdf' ? 'pdf' : undefined;
}

const withoutQuery = (href: string): string => href.split(/[?#]/, 1)[0]!;

/**
 * A name such as '100%.md' is no valid encoding and makes `decodeURIComponent` throw; taken as it
 * stands, it still shows its extension.
 */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
