// Turns a motion package into modules that an isolated page can load without files and without a network: each import names
// another of the modules, and each picture, film and sound is handed over beside them.
import { parse } from '@babel/parser';
import { failure } from '../failure.ts';
import { isFiniteNumber, isObject, type JsonObject, textOf } from '../json-values.ts';
import { archivePath, MOTION_CONFIG, type MotionFiles } from './motion-archive.ts';

/**
 * The modules as texts and the media as bytes. The ids of `modules` are also the names that the
 * rewritten imports use, so the page has to look them up unchanged.
 */
export interface MotionProgram {
  /**
   * A key of `modules`, for example `fbo-module:work/main.js`.
   */
  entry: string;
  /** By their ids. */
  modules: Record<string, string>;
  /** The members that the program may show or play, with their types. */
  assets: Map<string, { mime: string; bytes: Uint8Array }>;
}

export interface MotionCompilerOptions {
  /** The text to link for a member; other kinds of script count as scripts then, too. */
  transform?(source: string, path: string): string;
  /** Texts of what is imported by a bare name. */
  modules?: Readonly<Record<string, string>>;
  /** Told of a bare name that the caller will supply himself. */
  external?(specifier: string): void;
  /** An imported file is an object that names it, not a plain address. */
  assetReferences?: boolean;
  /** All media, not only those that are referred to. */
  includeMedia?: boolean;
}

/**
 * How a member is imported. The empty mode goes by the extension, `url` and `raw` are written
 * after a question mark, and `asset` is chosen by `importedId` alone. The mode is part of the
 * module id, so one member can become several modules.
 */
type Mode = '' | 'asset' | 'url' | 'raw';

/**
 * Only the part of a Babel node that is read here. `start` and `end` are offsets into the parsed
 * text, and `end` is the first character after the node.
 */
interface SyntaxNode extends JsonObject {
  type: string;
  start: number;
  end: number;
}

/**
 * Puts `text` in place of the characters from `start` up to, but not including, `end`.
 */
export interface Replacement {
  start: number;
  end: number;
  text: string;
}

const MEDIA_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  apng: 'image/apng',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  avif: 'image/avif',
  gif: 'image/gif',
  mp4: 'video/mp4',
  webm: 'video/webm',
  wav: 'audio/wav',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
};
/**
 * For a member that is handed over though its extension is not in the table, such as a text file
 * imported with `?url`.
 */
const OTHER_TYPE = 'application/octet-stream';
/**
 * What counts as a script when there is no `transform`: the text then goes to the parser as it
 * stands, so it has to be plain JavaScript.
 */
const SCRIPT = /\.m?js$/i;
const TRANSFORMED_SCRIPT = /\.(?:[mc]?js|jsx|tsx?|mts)$/i;
/**
 * Endings tried in this order. The exact name comes first, and `./a` finds `a.js` before
 * `a/index.js` when both exist.
 */
const CANDIDATES = ['', '.js', '.mjs', '.tsx', '.ts', '.jsx', '/index.js', '/index.ts', '/index.tsx'];
/**
 * The first group is the quote, which must close as it opened, the second the reference itself.
 * `matchAll` needs the global flag.
 */
const CSS_REFERENCE = /url\(\s*(['"]?)([^'"()]+)\1\s*\)/gi;

/**
 * Without a dot the whole path comes back, because `lastIndexOf` gives -1 and the slice begins at
 * 0. That is why `mediaTypeOf` looks for a dot first.
 */
export const extensionOf = (path: string): string => path.slice(path.lastIndexOf('.') + 1).toLowerCase();
/**
 * `Object.hasOwn` keeps an extension like `constructor` from finding something inherited.
 */
const mediaTypeOf = (path: string): string | undefined =>
  path.includes('.') && Object.hasOwn(MEDIA_TYPES, extensionOf(path))
    ? MEDIA_TYPES[extensionOf(path)]
    : undefined;
const withoutWork = (path: string): string => path.slice('work/'.length);
/**
 * Source text of a call, not an address: it is pasted into modules, and the page works out the
 * address when they run.
 */
const assetUrl = (path: string): string => `__fboMotionAsset(${JSON.stringify(path)})`;

/** The member that a reference written in another one means. */
export function resolveMotionMember(from: string, reference: unknown, files: MotionFiles): string {
  // Refuses a scheme, a leading slash, and a backslash, question mark or hash anywhere, so a
  // modifier such as `?raw` must be cut off beforehand. A plain `image.png` passes and is taken
  // from the folder of `from`.
  const isRelative =
    typeof reference === 'string' && reference !== '' && !/^(?:[a-z]+:|\/)|[\\?#]/i.test(reference);
  if (!isRelative || !from.startsWith('work/')) throw failure('motion_reference_invalid');
  // The folders of the referring member: `work/a/b.js` gives `work` and `a`.
  const folders = from.split('/').slice(0, -1);
  for (const part of reference.split('/')) {
    if (part === '..') {
      // The first folder, `work`, may not be left. From `work/a/b.js`, `../c.js` means
      // `work/c.js`, while `../../c.js` fails here.
      if (folders.length === 1) throw failure('motion_reference_outside');
      folders.pop();
    } else if (part !== '' && part !== '.') folders.push(part);
  }
  const stem = folders.join('/');
  // The first ending that gives an accepted path and an existing member wins.
  const found = CANDIDATES.map((end) => stem + end).find((path) => archivePath(path) && files.has(path));
  if (!found) throw failure('motion_member_missing', { reference });
  return found;
}

const isSyntaxNode = (value: unknown): value is SyntaxNode =>
  isObject(value) && typeof value.type === 'string';

/** Each node before its children. */
export function visitSyntax(node: unknown, visit: (node: SyntaxNode) => void): void {
  if (Array.isArray(node)) for (const each of node) visitSyntax(each, visit);
  if (!isSyntaxNode(node)) return;
  visit(node);
  for (const [name, value] of Object.entries(node)) {
    // Comments have a type as well and would be visited like code if they were not passed over.
    if (name !== 'loc' && !name.endsWith('Comments')) visitSyntax(value, visit);
  }
}

/**
 * With the default options only `.js` and `.mjs` are scripts, and an import by a bare name fails.
 */
export const compileStandardProject = (files: MotionFiles, config: { entry: string }): MotionProgram =>
  compileMotionProject(files, config);

/**
 * Links the entry and, through its imports, whatever it reaches. The inner functions call each
 * other and fill the same `modules` and `assets`, which are new for each call. The first member
 * that cannot be linked ends the whole run with a failure.
 */
export function compileMotionProject(
  files: MotionFiles,
  { entry }: { entry: string },
  options: MotionCompilerOptions = {},
): MotionProgram {
  const {
    transform,
    modules: supplied = {},
    external,
    assetReferences = false,
    includeMedia = false,
  } = options;
  const modules: Record<string, string> = {};
  const assets: MotionProgram['assets'] = new Map();
  // Bytes that are not UTF-8 become replacement characters here instead of an error.
  const textAt = (path: string) => new TextDecoder().decode(files.get(path));
  const isScript = (path: string) => (transform ? TRANSFORMED_SCRIPT : SCRIPT).test(path);

  // Notes the member as an asset on first use and gives the source text that asks for its address.
  // The bytes are the array from `files`, not a copy.
  function addressOf(path: string): string {
    if (!assets.has(path))
      assets.set(path, { mime: mediaTypeOf(path) ?? OTHER_TYPE, bytes: files.get(path)! });
    return assetUrl(path);
  }

  function link(path: string, mode: Mode): string {
    // For example `fbo-module:work/logo.svg?raw`. An empty mode adds nothing to the path.
    const id = `fbo-module:${path}${mode && `?${mode}`}`;
    if (Object.hasOwn(modules, id)) return id;
    // Modules may import each other in a circle.
    modules[id] = '';
    // Linking the text may come back to this id. If `a.js` imports `b.js` and that imports `a.js`,
    // the second call for `a.js` finds the empty entry and returns at once instead of recursing
    // for ever.
    modules[id] = moduleText(path, mode);
    return id;
  }

  function moduleText(path: string, mode: Mode): string {
    if (mode === 'url') return `export default ${addressOf(path)};`;
    if (mode === 'raw') return `export default ${JSON.stringify(textAt(path))};`;
    if (mode === 'asset') {
      // `kind` is the first half of the type, `image` for `image/png`. The type is there because
      // `importedId` picks this mode only for members that have one.
      const named = { $asset: path, kind: mediaTypeOf(path)!.split('/')[0], name: path.split('/').at(-1) };
      // A String object still reads as the address wherever text is wanted, yet can carry the
      // fields of `named`. Its `typeof` is `object`.
      return `export default Object.assign(new String(${addressOf(path)}), ${JSON.stringify(named)});`;
    }
    // The text is parsed in the page, so malformed JSON fails when the module runs and not here.
    if (/\.json$/i.test(path)) return `export default JSON.parse(${JSON.stringify(textAt(path))});`;
    if (/\.css$/i.test(path)) return styleModule(path);
    // Only the entry can get here: `importedId` links members of other kinds as `url` or `asset`.
    if (!isScript(path)) throw failure('motion_entry_no_script', { path: withoutWork(path) });
    return scriptModule(path);
  }

  // Builds an expression that joins the style text in the page, as addresses are known only there.
  // `a{background:url(x.png)}` becomes the text up to `url`, a call for the address of `x.png`,
  // and the closing brace.
  function styleModule(path: string): string {
    const parts: string[] = [];
    const css = textAt(path);
    let end = 0;
    for (const match of css.matchAll(CSS_REFERENCE)) {
      // Without quotes the group also takes the spaces before the bracket.
      const reference = match[2]!.trim();
      // Embedded data and fragments stay as written. `end` is not moved, so the next slice
      // includes them.
      if (/^(?:data:|#)/i.test(reference)) continue;
      const address = addressOf(resolveMotionMember(path, reference, files));
      parts.push(JSON.stringify(css.slice(end, match.index)), `'url("' + ${address} + '")'`);
      end = match.index + match[0].length;
    }
    parts.push(JSON.stringify(css.slice(end)));
    return [
      `const css = ${parts.join(' + ')};`,
      "const style = document.createElement('style');",
      'style.textContent = css;',
      'document.head.append(style);',
      'export default css;',
    ].join('\n');
  }

  function scriptModule(path: string): string {
    // The transform comes before the parser, which is given no plugins for JSX or types. All
    // offsets below count in the transformed text.
    const source = transform ? transform(textAt(path), path) : textAt(path);
    const replacements: Replacement[] = [];
    const replace = ({ start, end }: SyntaxNode, text: string) => replacements.push({ start, end, text });
    // `createImportExpressions` makes `import()` a node with a `source`, which `importedBy` relies
    // on. Otherwise it would be an ordinary call.
    visitSyntax(parse(source, { sourceType: 'module', createImportExpressions: true }).program, (node) => {
      const specifier = importedBy(node);
      if (specifier) {
        // Every module must be linked beforehand, so `import(name)` or a template text cannot be
        // followed.
        if (specifier.type !== 'StringLiteral') {
          throw failure('motion_import_dynamic', { path: withoutWork(path) });
        }
        // `import x from './a.json' with { type: 'json' }` becomes `import x from
        // "fbo-module:work/a.json";`, since the replacement runs to the end of the statement. In
        // `import()` it stops after the options, which leaves the closing bracket in place.
        const id = JSON.stringify(importedId(path, textOf(specifier.value)));
        // Each import is a script now, also of data: what is said of its kind goes.
        if (node.type !== 'ImportExpression') replace({ ...node, start: specifier.start }, `${id};`);
        else
          replace({ ...specifier, end: isSyntaxNode(node.options) ? node.options.end : specifier.end }, id);
      }
      // `new URL('./a.png', import.meta.url)` becomes `new URL(__fboMotionAsset("work/a.png"))`.
      // An empty reference is not undefined and so goes on to `resolveMotionMember`, which refuses
      // it.
      const reference = ownFileAddress(node);
      if (reference !== undefined)
        replace(node, `new URL(${addressOf(resolveMotionMember(path, reference, files))})`);
    });
    return replacedParts(source, replacements);
  }

  function importedId(path: string, specifier: string): string {
    // Whatever does not begin with a dot counts as a bare name, a full address too.
    if (!specifier.startsWith('.')) {
      const id = `fbo-supplied:${specifier}`;
      // A supplied text wins over `external` and goes in as it is, without its own imports being
      // linked. An empty one counts as not supplied. A name left to `external` gets an id but no
      // entry in `modules`, so the caller has to provide it under that id.
      if (Object.hasOwn(supplied, specifier) && supplied[specifier]) modules[id] = supplied[specifier];
      else if (external) external(specifier);
      else throw failure('motion_import_bare', { path: withoutWork(path), specifier });
      return id;
    }
    // `./a.svg?raw` gives `./a.svg` and `raw`. `./a.svg?` has an empty modifier, which is refused,
    // as is a second question mark.
    const [reference, modifier, ...more] = specifier.split('?');
    const isKnown = modifier === undefined || modifier === 'url' || modifier === 'raw';
    if (!isKnown || more.length > 0) throw failure('motion_import_modifier', { specifier });
    const target = resolveMotionMember(path, reference, files);
    // A modifier outranks the extension: `./a.js?raw` gives the text of the script and does not
    // link it.
    if (modifier) return link(target, modifier);
    if (isScript(target) || /\.(?:css|json)$/i.test(target)) return link(target, '');
    return link(target, assetReferences && mediaTypeOf(target) ? 'asset' : 'url');
  }

  // The entry is looked up as if it were a reference written in the configuration member.
  const id = link(resolveMotionMember(MOTION_CONFIG, entry, files), '');
  // Adds what linking has not already noted; `addressOf` is called for its effect on `assets`
  // only.
  if (includeMedia) for (const path of files.keys()) if (mediaTypeOf(path)) addressOf(path);
  return { entry: id, modules, assets };
}

const IMPORTING = ['ImportDeclaration', 'ExportNamedDeclaration', 'ExportAllDeclaration', 'ImportExpression'];

/** The text that names a module, in whatever imports one. */
export const importedBy = ({ type, source }: SyntaxNode): SyntaxNode | undefined =>
  IMPORTING.includes(type) && isSyntaxNode(source) ? source : undefined;

/**
 * The replacements may come in any order but must not overlap. Replacing 1 to 3 of `abcdef` by `X`
 * gives `aXdef`.
 */
export function replacedParts(text: string, replacements: readonly Replacement[]): string {
  const parts: string[] = [];
  let end = 0;
  for (const next of replacements.toSorted((one, other) => one.start - other.start)) {
    parts.push(text.slice(end, next.start), next.text);
    end = next.end;
  }
  return parts.concat(text.slice(end)).join('');
}

/** The text in `new URL('./file', import.meta.url)`. */
function ownFileAddress({ type, callee, arguments: given }: SyntaxNode): string | undefined {
  if (type !== 'NewExpression' || !isSyntaxNode(callee) || callee.name !== 'URL' || !Array.isArray(given))
    return;
  const [file, base] = given;
  // Only the `url` of a meta property counts as the base; an address built on anything else is
  // left alone.
  const isOwn =
    isSyntaxNode(base) &&
    base.type === 'MemberExpression' &&
    isSyntaxNode(base.object) &&
    base.object.type === 'MetaProperty' &&
    isSyntaxNode(base.property) &&
    base.property.name === 'url';
  return isOwn && isSyntaxNode(file) && file.type === 'StringLiteral' ? textOf(file.value) : undefined;
}

export interface MotionAudioTrack {
  path: string;
  stream: number;
  loop: boolean;
  /** Seconds of the source; all of it when absent. */
  duration?: number;
  start: number;
  offset: number;
  /** In decibels. */
  volume: number;
  fadeIn: number;
  fadeOut: number;
  pan: number;
}

/**
 * Resolves and checks the sound entries of the configuration. No list, or null, means no tracks;
 * any other value that is not a list fails.
 */
export function motionAudioTracks(files: MotionFiles, { audio }: JsonObject): MotionAudioTrack[] {
  if (audio === undefined || audio === null) return [];
  if (!Array.isArray(audio)) throw failure('motion_audio_list');
  // Empty entries are turned into muted ones and fall out, so `[null, { src: 'a.mp3' }]` gives one
  // track. Muted entries go before any check, so theirs may be incomplete.
  return audio
    .map((entry) => Object(entry || { muted: true }) as JsonObject)
    .filter(({ muted }) => !muted)
    .map((entry) => {
      const path = resolveMotionMember(MOTION_CONFIG, entry.src, files);
      function number(field: string, least: number, most?: number): number | undefined;
      function number(field: string, least: number, most: number, usual: number): number;
      function number(field: string, least: number, most = Number.POSITIVE_INFINITY, usual?: number) {
        // Null counts as absent, too, and takes the usual value if there is one.
        const value = entry[field] ?? usual;
        if (value === undefined) return undefined;
        // Both bounds are themselves allowed.
        const isFitting = isFiniteNumber(value) && value >= least && value <= most;
        if (!isFitting) throw failure('motion_audio_range', { field });
        return value;
      }
      const all = Number.POSITIVE_INFINITY;
      const stream = number('stream', 0, all, 0);
      // Has no usual value: absent stays undefined, and the field is then left out of the track.
      const duration = number('duration', 0.001);
      const loop = entry.loop === true;
      const track = {
        path,
        stream,
        loop,
        ...(duration !== undefined && { duration }),
        start: number('start', 0, all, 0),
        offset: number('offset', 0, all, 0),
        volume: number('volume', -all, all, 0),
        fadeIn: number('fadeIn', 0, all, 0),
        fadeOut: number('fadeOut', 0, all, 0),
        pan: number('pan', -1, 1, 0),
      };
      // A repeated track must say how long the repeated piece is.
      if (loop && duration === undefined) throw failure('motion_audio_loop');
      // `number` lets 1.5 through, but a stream is counted in whole numbers.
      if (!Number.isInteger(stream)) throw failure('motion_audio_stream');
      return track;
    });
}
