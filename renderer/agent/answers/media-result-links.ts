// What the tools have made or found is linked in the answer, so that it can be seen there: where the answer names it, else below.

import type { ControllerToolResult } from '../../../config/contracts/agents/controller-runs.ts';
import {
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { workspaceResourceHref } from '../../media/resources/resource-address.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { isGenericMediaLabel, type MediaKind, mediaKindOf, mediaLinkIdentity } from './media-links.ts';

/**
 * The kind is 'unknown' when the name, the MIME type, the method and the stated kinds all fail to
 * give image, video or audio.
 */
export interface MediaResultLink {
  readonly href: string;
  readonly label: string;
  readonly kind: MediaKind | 'unknown';
  /** Only linked where the answer names it. */
  readonly appendIfMissing?: false;
}

/**
 * Bounds the links of one receipt, and also how many items of one array are looked at.
 */
const MAX_LINKS = 24;
/**
 * Arrays count as a level: the data is 0, its outputs 1, one output 2 and that output's response
 * 3. What lies deeper is ignored.
 */
const MAX_DEPTH = 3;
/**
 * Only for these methods does a path become a link to a workspace file. Reading is also among
 * READS, so such a link appears only where the answer names it.
 */
const FILE_METHODS = ['workspace.write', 'workspace.apply_patch', 'workspace.read'];
/** They look at what is made, and their user wants to see it, too. */
const PHOTOGRAPHS = ['scene.snapshot', 'model.capture'];
/** They look at what is there already. */
const READS = /^(?:media\.(?:inspect|status)|workspace\.read|file\.content\.read|canvas\.)/;
/**
 * An object without a status counts as usable. Any other status, such as 'failed', drops the
 * object with all it holds.
 */
const USABLE: readonly unknown[] = [undefined, 'succeeded', 'completed', 'ready'];
/**
 * Only these members are walked into, in this order, which also decides the order of the links.
 */
const MEMBERS = [
  'output',
  'outputs',
  'result',
  'response',
  'assets',
  'artifacts',
  'staged',
  'structuredContent',
];
const PREVIEWS: Readonly<Record<string, string>> = {
  image: '图片预览',
  video: '视频预览',
  audio: '音频预览',
};
/**
 * The keys double as the list of known kinds for isKind, so a key added here becomes a kind as
 * well.
 */
const MADE: Readonly<Record<string, string>> = { image: '生成图片', video: '生成视频', audio: '生成音频' };
const ASSET_URL = /^\/files\/id\//;
const FILE_URL = /^\/workspace\/file\?/;
/**
 * A mediaUrl with any other beginning gives no link.
 */
const MEDIA_URL = /^(?:https?:\/\/|\/files\/)/i;

const isKind = (value: unknown): value is MediaKind => isText(value) && Object.hasOwn(MADE, value);
/**
 * Backslashes are turned first, so a Windows path also gives its last part. A path that ends in a
 * slash gives an empty name.
 */
const nameAtEnd = (path: string): string => path.replaceAll('\\', '/').split('/').at(-1) ?? '';

/**
 * An empty name or project leaves its parameter out. The asset asset:boat with the name boat.png
 * and the project film gives /files/id/asset%3Aboat?kind=image&filename=boat.png&projectId=film.
 */
function assetHref(assetId: string, kind: string, name: string, projectId: string): string {
  const named = name && `&filename=${encodeURIComponent(name)}`;
  const owned = projectId && `&projectId=${encodeURIComponent(projectId)}`;
  return `/files/id/${encodeURIComponent(assetId)}?kind=${kind}${named}${owned}`;
}

function linkOf(found: JsonObject, method: string, projectId: string): MediaResultLink | undefined {
  const metadata = objectOf(found.metadata);
  const path = [found.path, found.outputPath, found.artifactPath].find(isNonBlank) ?? '';
  const named = [found.name, found.filename, found.fileName, metadata.name].find(isNonBlank);
  // A stated name wins over the end of the path, and the label is used only when both are empty.
  const name = named ?? (nameAtEnd(path) || textOf(found.label));
  const family = method.split('.')[0];
  const type = /^(image|video|audio)\//.exec(textOf(found.mimeType) || textOf(metadata.mimeType))?.[1];
  // The first known kind wins: the name, then the MIME type, then the method's first part, then
  // what the object states. For scene.snapshot the first part is "scene", which isKind rejects, so
  // the search goes on.
  const kind = [mediaKindOf(name), type, family, found.kind, metadata.kind].find(isKind) ?? 'unknown';
  const { assetId, mediaUrl } = found;
  const isPhotograph = PHOTOGRAPHS.includes(method);
  const isFile = FILE_METHODS.includes(method) && path !== '';
  // An asset id comes before a path, and a path before a mediaUrl. Photographs may have ids of
  // another form, such as capture:stage; elsewhere the id must begin with "asset:".
  const href =
    isText(assetId) && (isPhotograph || assetId.startsWith('asset:'))
      ? assetHref(assetId, kind, name, projectId)
      : isFile
        ? workspaceResourceHref(path, nameAtEnd(path), projectId)
        : isText(mediaUrl) && MEDIA_URL.test(mediaUrl) && mediaUrl;
  if (!href) return undefined;
  const own = isPhotograph || method === 'media.inspect' ? PREVIEWS[kind] : MADE[kind];
  const isRead = READS.test(method);
  // A photograph's file name is passed over, so stage.jpg is shown as 图片预览. For methods that don't
  // read, appendIfMissing stays absent, which lets the link be put below the answer.
  return {
    href,
    label: (!isPhotograph && name) || (own ?? '文件预览'),
    kind,
    ...(isRead && { appendIfMissing: false }),
  };
}

export function mediaResultLinks({
  method,
  status,
  data,
  target,
}: ToolReceipt | ControllerToolResult): MediaResultLink[] {
  if (status !== 'succeeded') return [];
  const links = new Map<string, MediaResultLink>();
  // Goes depth first, an object before its members, and the map keeps the first link for each
  // address. A project id holds for everything below it until a nearer one replaces it.
  function walk(value: unknown, depth: number, inherited: string): void {
    if (depth > MAX_DEPTH || links.size >= MAX_LINKS) return;
    if (Array.isArray(value)) {
      for (const each of value.slice(0, MAX_LINKS)) walk(each, depth + 1, inherited);
      return;
    }
    if (!isObject(value)) return;
    const { ok, available, status: state } = value;
    if (ok === false || available === false || !USABLE.includes(state)) return;
    const projectId = textOf(value.projectId) || inherited;
    const link = linkOf(value, method, projectId);
    if (link && !links.has(link.href) && links.size < MAX_LINKS) links.set(link.href, link);
    // The registered artifacts are walked only where the object names this authority.
    const isCatalogue = value.assetAuthority === 'project-read-models';
    const members = [
      ...(method === 'media.inspect' ? ['asset'] : []),
      ...(isCatalogue ? ['registeredArtifacts'] : []),
      ...MEMBERS,
    ];
    for (const member of members) walk(value[member], depth + 1, projectId);
  }
  walk(data, 0, textOf(target?.projectId));
  return [...links.values()];
}

/**
 * A fence that is never closed runs to the end of the text. With the m flag a plain $ would also
 * match at each line's end, hence the lookahead that allows no further character.
 */
const FENCED = /^(?:`{3,}(?!`)|~{3,}(?!~))[^\n]*\n[\s\S]*?(?:^(?:`{3,}|~{3,})[^\S\n]*$|$(?![\s\S]))/gm;
/**
 * Takes images as well as links: the label is the first group, the address the second. A label
 * with unescaped square brackets inside doesn't match.
 */
const LINK = /!?(?<!\\)\[((?:[^[\]\\]|\\.)*)\]\(\s{0,9}<?([^)\s>]{1,2000})(?:[\s>][^)]{0,500})?\)/g;
/**
 * Something must set the address off on its left. The round bracket of a Markdown link does so
 * too, so linked addresses have to be ruled out before a bare one is replaced.
 */
const BARE = /(?<=^|[\s`（(：:—-])(?:\/files\/id\/|\/workspace\/file\?)[^\s<>`（）「」【】]+/g;
/**
 * Cuts the marks of the sentence off an address: "/files/id/asset%3Aboat)." loses its last two
 * signs. The lookbehind keeps the search from starting anew at each mark of a run.
 */
const TRAILING = /(?<![.,;!?，。；！？）)\]])[.,;!?，。；！？）)\]]+$/;
/** What models write where they know no address. */
const PLACEHOLDER = /^https?:\/\/example\.invalid(?=[:/?#]|$)/i;

const unfenced = (text: string): string => text.replaceAll(FENCED, '');
const bareIn = (text: string): string[] =>
  [...unfenced(text).matchAll(BARE)].map(([found]) => found.replace(TRAILING, ''));

/** What a text links already, or names by its address. */
export const linkedMediaKeys = (text: string, projectId: string): Set<string> =>
  new Set(
    [...[...unfenced(text).matchAll(LINK)].map(([, , href]) => href!), ...bareIn(text)].map((href) =>
      mediaLinkIdentity(href, projectId),
    ),
  );

/** Changes only what stands outside of code. */
function outsideOfCode(text: string, change: (plain: string) => string): string {
  // Fenced blocks are copied as they are, and the change is called once for each stretch between
  // them. A change meant for one place must therefore remember that it was made.
  let end = 0;
  let changed = '';
  for (const found of text.matchAll(FENCED)) {
    changed += change(text.slice(end, found.index)) + found[0];
    end = found.index + found[0].length;
  }
  return changed + change(text.slice(end));
}

function mergedLinks(links: readonly MediaResultLink[], projectId: string): Map<string, MediaResultLink> {
  const merged = new Map<string, MediaResultLink>();
  for (const link of links.filter(({ href }) => href !== '')) {
    const key = mediaLinkIdentity(link.href, projectId);
    const kept = merged.get(key);
    // The first link for an asset stays unless its label is generic and the later one's is not.
    const isBetter = kept && isGenericMediaLabel(kept.label) && !isGenericMediaLabel(link.label);
    const { appendIfMissing: _, ...shown } = !kept || isBetter ? link : kept;
    // Stays named-only just while every link for this asset is so. If a tool read it and another
    // made it, the merged link may go below the answer.
    const isNamedOnly = [kept, link].every((each) => !each || each.appendIfMissing === false);
    merged.set(key, { ...shown, ...(isNamedOnly && { appendIfMissing: false }) });
  }
  // A file that was written and then put onto the canvas is one for its user.
  const assets = [...merged.values()].filter(({ href }) => ASSET_URL.test(href)).map(({ label }) => label);
  for (const [key, { href, label }] of merged) {
    // Equal labels are taken for the same file, and the asset's link is kept. Deleting the current
    // entry while walking a Map is allowed.
    if (FILE_URL.test(href) && assets.includes(label)) merged.delete(key);
  }
  return merged;
}

/** In the place of the first address in backticks, else of the first one. */
function withLinkAt(text: string, bare: string, label: string): string {
  const quoted = `\`${bare}\``;
  // Asked of the whole text rather than of one stretch, so that an address in backticks further
  // down goes before a plain one above it.
  const isQuoted = unfenced(text).includes(quoted);
  // Plain addresses are compared whole after trimming. A mere search for the text would find
  // "boat" inside "boat2".
  const placeIn = (plain: string): number =>
    isQuoted
      ? plain.indexOf(quoted)
      : ([...plain.matchAll(BARE)].find(([found]) => found.replace(TRAILING, '') === bare)?.index ?? -1);
  let isDone = false;
  return outsideOfCode(text, (plain) => {
    const at = isDone ? -1 : placeIn(plain);
    if (at < 0) return plain;
    isDone = true;
    // The backticks go too, since Markdown shows a link between them as code.
    return `${plain.slice(0, at)}[${label}](${bare})${plain.slice(at + (isQuoted ? quoted : bare).length)}`;
  });
}

export function appendMediaResultLinks(
  answer: string,
  links: readonly MediaResultLink[],
  projectId = '',
): string {
  // Only links that may stand below the answer count here: a placeholder is removed when a real
  // link of its kind can take its place.
  const kinds = new Set(
    links
      .filter(({ href, appendIfMissing }) => href !== '' && appendIfMissing !== false)
      .map(({ kind }) => kind),
  );
  let text = outsideOfCode(answer, (plain) =>
    plain.replaceAll(LINK, (whole: string, label: string, href: string) => {
      const kind = PLACEHOLDER.test(href) && mediaKindOf(href, label);
      return kind && kinds.has(kind) ? label : whole;
    }),
  );
  // Read after the placeholders are gone. The keys found here are passed over below, which keeps a
  // second link from being written into an existing one.
  const linked = new Set(
    [...unfenced(text).matchAll(LINK)].map(([, , href]) => mediaLinkIdentity(href!, projectId)),
  );
  const below: string[] = [];
  for (const [key, { href, label, appendIfMissing }] of mergedLinks(links, projectId)) {
    if (linked.has(key)) continue;
    // A label such as a[1].png becomes a\[1\].png, so that its brackets don't end the link's label
    // early.
    const shown = label.replaceAll(/[[\]]/g, '\\$&');
    // The text is read again for each link because the one before may have changed it. The address
    // stays as the answer wrote it.
    const bare = bareIn(text).find((each) => mediaLinkIdentity(each, projectId) === key);
    if (bare) {
      text = withLinkAt(text, bare, shown);
    } else if (appendIfMissing !== false) below.push(`[${shown}](${href})`);
  }
  // An empty answer is filtered out, so the links then stand alone without blank lines before
  // them.
  return below.length > 0 ? [text.trimEnd(), ...below].filter(Boolean).join('\n\n') : text;
}
