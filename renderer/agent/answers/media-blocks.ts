// Answers name pictures, films and sounds in the middle of sentences. Each of them gets a place of its own, once; bare paths
// of the project become links. Works on the tree of the whole text.
import type { List, ListItem, Nodes, Paragraph, PhrasingContent, Root, RootContent, Text } from 'mdast';
import { isGenericMediaLabel, isProjectResource, mediaKindOf, mediaLinkIdentity } from './media-links.ts';

type MediaNode = Extract<Nodes, { type: 'link' | 'image' }>;
type Parent = Extract<Nodes, { children: unknown[] }>;

/**
 * Matches the empty text too, so media with no words around them count as captioned.
 */
const CAPTION = /^(?:(?:(?:图片|视频|音频|文件)?预览)\s*[:：]?)?$/;
/**
 * Runs up to white space, an angle bracket, a backtick or a full-width bracket. Punctuation at the
 * end is still included and is cut off later by AFTER.
 */
const CANDIDATE =
  /(?:\/files\/id\/asset(?::|%3a)[^\s<>`（）「」【】]|\/workspace\/file\?[^\s<>`（）「」【】])[^\s<>`（）「」【】]*/gi;
const BEFORE = /[\s（(：:—-]/;
/**
 * The lookbehind lets a match begin only at the first mark of a run, so a long run within an
 * address isn't tried again from each of its marks.
 */
const AFTER = /(?<![.,;!?，。；！？）)\]])[.,;!?，。；！？）)\]]+$/;
const MANY = 5;
const PATH_ALONE = /^(?:\/files\/id\/asset(?::|%3a).|\/workspace\/file\?)/i;

export const chatMediaBlocksPlugin =
  ({ projectId }: { projectId: string }) =>
  (tree: Root): void => {
    // The order matters: bare paths must be links before names are compared, and all names must be
    // known before the first medium is placed, since the best one may come last. The set of placed
    // media is shared by the whole rewriting, and rows are formed from the finished top-level
    // blocks.
    linkPaths(tree);
    const chosen = choose(tree, projectId);
    tree.children = rewritten(tree, chosen, new Set(), projectId) as RootContent[];
    besideEachOther(tree.children);
  };

const childrenOf = (node: Nodes): Nodes[] => ('children' in node ? (node.children as Nodes[]) : []);

/**
 * An image has neither a value nor children and gives an empty text here. Its words are in alt,
 * which labelOf reads.
 */
const textOf = (node: Nodes): string =>
  'value' in node ? String(node.value) : childrenOf(node).map(textOf).join('');

const labelOf = (node: MediaNode): string => (node.type === 'image' ? (node.alt ?? '') : textOf(node));

/** Of the project: what lies on the web is linked to where its sentence names it. */
const isMedia = (node: Nodes): node is MediaNode =>
  (node.type === 'image' || node.type === 'link') &&
  isProjectResource(node.url) &&
  (node.type === 'image' || mediaKindOf(node.url, textOf(node)) !== undefined);

const hasWords = (nodes: readonly Nodes[]): boolean => nodes.some((node) => textOf(node).trim() !== '');

const isCaption = (nodes: readonly Nodes[]): boolean => CAPTION.test(nodes.map(textOf).join('').trim());

// First, paths that were written without a link.

function linkPaths(node: Nodes): void {
  // A link can't hold another link, so what is inside one stays as it is.
  if (!('children' in node) || node.type === 'link') return;
  const parent = node as Parent;
  parent.children = childrenOf(node).flatMap((child): Nodes[] => {
    if (child.type === 'text') return pathPieces(child.value);
    if (child.type === 'inlineCode' && PATH_ALONE.test(child.value)) {
      const [piece, ...others] = pathPieces(child.value);
      // A code span is replaced only if the path is all of it. With a full stop behind the path
      // there are two pieces, and the span stays code.
      return piece?.type === 'link' && others.length === 0 ? [piece] : [child];
    }
    linkPaths(child);
    return [child];
  }) as never;
}

function pathPieces(value: string): PhrasingContent[] {
  const pieces: PhrasingContent[] = [];
  let at = 0;
  for (const { 0: found, index } of value.matchAll(CANDIDATE)) {
    // The position isn't moved on, so a path that is passed over here becomes part of the next
    // piece of text.
    if (index > 0 && !BEFORE.test(value[index - 1]!)) continue;
    const url = found.replace(AFTER, '');
    if (index > at) pieces.push(text(value.slice(at, index)));
    pieces.push({ type: 'link', url, children: [text(pathLabel(url))] });
    // Counts the address without the marks that were cut off, so these open the next text: a path
    // followed by 。 gives a link and then 。 by itself.
    at = index + url.length;
  }
  if (at < value.length) pieces.push(text(value.slice(at)));
  return pieces;
}

const text = (value: string): Text => ({ type: 'text', value });

function pathLabel(path: string): string {
  // The base is needed only because the path is relative, and it never shows. URL.parse answers
  // null instead of throwing, which ends in UNNAMED.
  const query = URL.parse(path, 'http://resource.invalid')?.searchParams;
  // For path=out%2Fa.png the parameter reads out/a.png, and the label is a.png.
  const last = query?.get('path')?.replaceAll('\\', '/').split('/').at(-1);
  return query?.get('filename') || last || UNNAMED;
}
const UNNAMED = '文件预览';

// Then, which of several links to one thing has the best name.

type Chosen = Map<string, MediaNode>;

function choose(root: Root, projectId: string): Chosen {
  const chosen: Chosen = new Map();
  const visit = (node: Nodes): void => {
    // Media in tables are not moved, so they don't compete for the best name either.
    if (node.type === 'code' || node.type === 'html' || node.type === 'table') return;
    if (isMedia(node)) {
      const key = mediaLinkIdentity(node.url, projectId);
      const known = chosen.get(key);
      // The first link to a thing is kept unless its label is general and a later one has a real
      // name: 图片 gives way to Harbour, but Harbour gives way to nothing.
      if (!known || (isGenericMediaLabel(labelOf(known)) && !isGenericMediaLabel(labelOf(node)))) {
        chosen.set(key, node);
      }
    }
    childrenOf(node).forEach(visit);
  };
  visit(root);
  return chosen;
}

// Last, each of them moves out of its sentence, and what repeats it goes.

function rewritten(parent: Nodes, chosen: Chosen, placed: Set<string>, projectId: string): Nodes[] {
  const rewrite = (node: Nodes): Nodes[] => {
    if (['code', 'html', 'table', 'link', 'image'].includes(node.type) || !('children' in node))
      return [node];
    // Looks at direct children only. A medium inside emphasis stays where it is and isn't marked
    // as placed, so a later link to the same thing can still get the block.
    if (node.type === 'paragraph' && node.children.some(isMedia)) return splitParagraph(node);
    if (node.type === 'list') return splitList(node);
    (node as Parent).children = childrenOf(node).flatMap(rewrite) as never;
    return [node];
  };

  function splitParagraph(paragraph: Paragraph): Nodes[] {
    const parts: Nodes[] = [];
    // Tells whether the paragraph says more than a caption. If so, a repeated medium leaves its
    // label behind as a word; otherwise it goes without a trace.
    const isSentence = !isCaption(paragraph.children.filter((child) => !isMedia(child)));
    let run: PhrasingContent[] = [];
    const endRun = () => {
      // A run of mere spaces between two media would give an empty paragraph, so it is dropped.
      if (hasWords(run)) parts.push({ ...paragraph, children: run });
      run = [];
    };
    for (const child of paragraph.children) {
      if (!isMedia(child)) {
        run.push(child);
        continue;
      }
      const key = mediaLinkIdentity(child.url, projectId);
      if (placed.has(key)) {
        // Words so far that are only a caption, such as 图片预览：, belong to the medium that is being
        // left out and go with it.
        const isCaptioned = hasWords(run) && isCaption(run);
        if (isSentence && !isCaptioned) run.push(text(labelOf(child)));
        else run = [];
        continue;
      }
      endRun();
      placed.add(key);
      parts.push(mediaBlock(withBestLabel(child, chosen.get(key))));
    }
    endRun();
    return parts;
  }

  /** What holds nothing but media stands outside its list, whose numbers go on behind it. */
  function splitList(list: List): Nodes[] {
    const parts: Nodes[] = [];
    let items: ListItem[] = [];
    let { start } = list;
    const endSegment = () => {
      if (items.length > 0) parts.push({ ...list, start, children: items });
      items = [];
    };
    for (const [index, item] of list.children.entries()) {
      // Has to be asked before the children are rewritten: afterwards a repeated medium is gone,
      // and the item would be kept as an empty one.
      const isOnlyMedia = holdsOnlyMedia(item);
      item.children = item.children.flatMap(rewrite) as never;
      if (!isOnlyMedia) {
        items.push(item);
        continue;
      }
      endSegment();
      parts.push(...item.children);
      // Counts from the start of the original list. If the second item of a list from 1 moves out,
      // the rest begins at 1 + 1 + 1 = 3.
      if (list.ordered) start = (list.start ?? 1) + index + 1;
    }
    endSegment();
    return parts;
  }

  return childrenOf(parent).flatMap(rewrite);
}

function holdsOnlyMedia({ children }: ListItem): boolean {
  // A nested list or a code block keeps the item in its list, even if everything else in it is
  // media.
  if (!children.every((child) => child.type === 'paragraph')) return false;
  const inline = children.flatMap((paragraph) => paragraph.children);
  return inline.some(isMedia) && isCaption(inline.filter((node) => !isMedia(node)));
}

function withBestLabel(node: MediaNode, best: MediaNode | undefined): MediaNode {
  // A real name of its own is never replaced; only a general label takes the better one.
  if (!best || best === node || !isGenericMediaLabel(labelOf(node)) || isGenericMediaLabel(labelOf(best))) {
    return node;
  }
  if (node.type === 'image') return { ...node, alt: labelOf(best) };
  // A copy is made, so the node in the tree keeps its label. From a link the children are taken
  // over whole, with any emphasis in them.
  return { ...node, children: best.type === 'link' ? best.children : [text(labelOf(best))] };
}

const mediaBlock = (node: MediaNode): Paragraph => ({
  type: 'paragraph',
  data: { hProperties: { className: ['chat-media-block'] } },
  children: [node],
});

/** Pictures that follow each other stand in rows, and so do films: the words above them stay in sight. A film needs room for itself. */
function besideEachOther(blocks: readonly RootContent[]): void {
  // Only blocks made by mediaBlock count in practice: the paragraph must carry properties for its
  // element and begin with a medium.
  const kindOf = (block: RootContent | undefined) => {
    const [media] = block?.type === 'paragraph' && block.data?.hProperties ? block.children : [];
    if (!media || !isMedia(media)) return undefined;
    return media.type === 'image' ? 'image' : mediaKindOf(media.url, textOf(media));
  };
  // Media of every kind count here, wherever they stand among the top-level blocks.
  const hasOthers = blocks.filter(kindOf).length > 1;
  for (let at = 0; at < blocks.length; ) {
    const kind = kindOf(blocks[at]);
    let end = at + 1;
    while (kind && kindOf(blocks[end]) === kind) end += 1;
    // A picture is made small as soon as the answer has another medium, even if it stands alone. A
    // film is only if another film follows or precedes it directly, and a sound never is.
    const isSmall = kind === 'image' ? hasOthers : kind === 'video' && end - at > 1;
    // Up to four in a run stand in two columns, five or more in three.
    const columns = end - at < MANY ? 2 : 3;
    if (isSmall) for (const block of blocks.slice(at, end)) block.data!.hProperties!.dataColumns = columns;
    // The end is at least one further on, so the loop moves forward even over blocks that hold no
    // medium.
    at = end;
  }
}
