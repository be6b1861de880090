// Tags of the nodes of a canvas: colours, and words of one's own.
import { GROUP_COLOURS } from '../../../config/canvas-model/groups/group-colours.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

export interface CanvasTag {
  name: string;
  kind: 'color' | 'keyword';
  color: string;
}

const MAX_NAME_WIDTH = 12;

export const COLOUR_TAGS: readonly CanvasTag[] = GROUP_COLOURS.map(({ name, label }) => ({
  name: label,
  kind: 'color',
  color: name,
}));

export const keywordTag = (name: string): CanvasTag => ({
  name: name.trim(),
  kind: 'keyword',
  color: 'ivory',
});

/** A colour stays the same under any name; a word is its name. */
export const tagKey = ({ kind, color, name }: CanvasTag): string =>
  kind === 'color' ? `color:${color}` : `keyword:${name.toLowerCase()}`;

export const tagsOf = (node: CanvasNode): CanvasTag[] =>
  (dataOf(node).canvasTags ?? [])
    .filter(({ name }) => name !== '')
    .map(({ name, kind, color }) => ({
      name,
      kind: kind === 'color' ? kind : 'keyword',
      color: color || 'ivory',
    }));

/** The colours, then the words that the canvas uses, each with the nodes that carry it. */
export function canvasTags(document: CanvasDocument): { tag: CanvasTag; nodeIds: string[] }[] {
  const found = new Map(COLOUR_TAGS.map((tag) => [tagKey(tag), { tag, nodeIds: [] as string[] }]));
  for (const node of document.nodes) {
    for (const tag of tagsOf(node)) {
      const entry = found.get(tagKey(tag)) ?? { tag, nodeIds: [] };
      entry.nodeIds.push(node.id);
      found.set(tagKey(tag), entry);
    }
  }
  return [...found.values()];
}

/** Answers what is wrong with a name, in Chinese. `own` is the tag that is being renamed. */
export function tagNameFault(document: CanvasDocument, name: string, own?: CanvasTag): string | undefined {
  const wanted = name.trim();
  if (wanted === '') return '请输入标签名称';
  if (nameWidth(wanted) > MAX_NAME_WIDTH) return '标签名称最多 12 个宽度单位（中文与 emoji 计 2）';
  const isTaken = canvasTags(document).some(
    ({ tag }) =>
      tag.name.toLowerCase() === wanted.toLowerCase() && (own === undefined || tagKey(tag) !== tagKey(own)),
  );
  return isTaken ? '标签名称已存在' : undefined;
}

/** Chinese letters and emoji take the room of two, whatever an emoji is made of. */
function nameWidth(name: string): number {
  let width = 0;
  for (const { segment } of new Intl.Segmenter().segment(name)) {
    width += segment > '\u2e7f' || /^\p{Extended_Pictographic}/u.test(segment) ? 2 : 1;
  }
  return width;
}

/** Lays the tag on the nodes, or takes it off them. */
export function tagNodes(
  document: CanvasDocument,
  ids: readonly string[],
  tag: CanvasTag,
  isOn: boolean,
): CanvasDocument {
  const wanted = new Set(ids);
  return withTags(document, (tags, node) => {
    if (!wanted.has(node.id)) return tags;
    const others = tags.filter((each) => tagKey(each) !== tagKey(tag));
    if (isOn) return others.length < tags.length ? tags : [...tags, tag];
    return others.length < tags.length ? others : tags;
  });
}

export const renameTag = (document: CanvasDocument, tag: CanvasTag, name: string): CanvasDocument =>
  withTags(document, (tags) =>
    tags.some((each) => tagKey(each) === tagKey(tag))
      ? tags.map((each) => (tagKey(each) === tagKey(tag) ? { ...each, name: name.trim() } : each))
      : tags,
  );

function withTags(
  document: CanvasDocument,
  change: (tags: CanvasTag[], node: CanvasNode) => CanvasTag[],
): CanvasDocument {
  const nodes = document.nodes.map((node) => {
    const tags = tagsOf(node);
    const next = change(tags, node);
    return next === tags ? node : { ...node, data: { ...node.data, canvasTags: next } };
  });
  const isChanged = nodes.some((node, index) => node !== document.nodes[index]);
  return isChanged ? { ...document, nodes, lastModified: Date.now() } : document;
}
