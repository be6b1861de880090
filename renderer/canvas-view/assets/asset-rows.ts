// What the assets panel lists: the assets of the project, and the media of the canvas that are none yet.

import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { mediaPixelSize } from '../../../config/canvas-model/kinds/media-size.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, listOf, textOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { mediaKindForNodeType } from '../../media/resources/media-kinds.ts';

/**
 * Also the order of precedence for nothing: the order in which kinds are offered comes from
 * ASSET_ROW_KINDS.
 */
export type AssetRowKind = 'image' | 'video' | 'audio' | 'file';
export type AssetTimeFilter = 'all' | 'today' | 'week' | 'month';

export interface AssetRow {
  /**
   * Unique in the list: the asset id, or the node id behind a prefix for media without an asset.
   */
  key: string;
  kind: AssetRowKind;
  assetId?: string;
  /** Absent for media of the canvas that is no asset yet. */
  asset?: ProjectAsset;
  /** The node of the canvas that shows it. */
  mediaNode?: CanvasNode;
  /**
   * Always false for media without an asset, since hiding is recorded by asset id.
   */
  isHidden: boolean;
  label: string;
  /**
   * Goes into the thumbnail request, so a new version of the same asset brings a new picture.
   */
  contentVersion?: number;
  /** In milliseconds. */
  changedAt?: number;
  tags: readonly string[];
}

export const ASSET_ROW_KINDS: readonly { kind: AssetRowKind; label: string }[] = [
  { kind: 'image', label: '图像' },
  { kind: 'video', label: '视频' },
  { kind: 'audio', label: '音频' },
  { kind: 'file', label: '文件' },
];

const DAY_MS = 86_400_000;
/** An import of many files takes its time. */
const TOGETHER_MS = 60_000;
/**
 * Holds for rows made from nodes only; stored assets keep all of theirs.
 */
const MOST_TAGS = 6;
const FILE_TYPES = ['file', 'placeholder'];

/** The newest first; what came in together stands in the order of its names. */
export function assetRows(
  assets: readonly ProjectAsset[],
  { nodes, hiddenAssetIds }: CanvasDocument,
): AssetRow[] {
  // From asset id to the first node that shows it. Later nodes with the same asset are passed
  // over, so locating leads to the first in document order.
  const shown = new Map<string, CanvasNode>();
  for (const node of nodes) {
    const assetId = assetRowKindOfNode(node) && currentProjectMediaAssetId(node);
    if (assetId && !shown.has(assetId)) shown.set(assetId, node);
  }
  const hidden = new Set(listOf(hiddenAssetIds));
  // Taken from all records, also those that are not listed below. Otherwise a node whose asset is
  // tombstoned would come back as loose media.
  const known = new Set(assets.map(({ assetId }) => assetId));
  // The filter makes a new array, so sorting it in place further down leaves the caller's assets
  // as they were. An unknown kind is listed as a file, and a blank name falls back to the id.
  const stored = assets.filter(isListedAsset).map((asset): AssetRow => {
    const { assetId, label, name, updatedAt, createdAt, contentVersion } = asset;
    return {
      key: assetId,
      kind: ASSET_ROW_KINDS.find(({ kind }) => kind === asset.kind)?.kind ?? 'file',
      assetId,
      asset: measured(asset, shown.get(assetId)),
      mediaNode: shown.get(assetId),
      isHidden: hidden.has(assetId),
      label: oneLine(label || name) || assetId,
      contentVersion,
      changedAt: updatedAt ?? createdAt,
      tags: tagsOf(asset.tags),
    };
  });
  // Nodes whose asset id is in no record. They follow the stored assets in the order of the canvas
  // and carry neither id nor date, which keeps them from being chosen or matched by a time filter.
  const loose = [...shown].filter(([assetId]) => !known.has(assetId));
  return [
    ...stored.sort(byNewest),
    ...loose.map(
      ([, node]): AssetRow => ({
        key: `node:${node.id}`,
        kind: assetRowKindOfNode(node)!,
        mediaNode: node,
        isHidden: false,
        label: assetRowLabelOfNode(node),
        tags: assetRowTagsOfNode(node),
      }),
    ),
  ];
}

/** Of pictures only the card that shows one knows how large they are. */
function measured(asset: ProjectAsset, node: CanvasNode | undefined): ProjectAsset {
  // A width in the record wins. The result is a copy, so the record itself is never changed.
  const size = asset.width ? undefined : node && mediaPixelSize(node);
  return size ? { ...asset, ...size } : asset;
}

/** Records of texts and of nodes that hold no file are in the catalogue as well. */
export const isListedAsset = ({ tombstoned, lifecycle, artifactPath }: ProjectAsset): boolean =>
  !tombstoned && (lifecycle !== 'projection' || Boolean(artifactPath));

/**
 * Compares digits as numbers, so shot 2 comes before shot 10.
 */
const { compare } = new Intl.Collator(undefined, { numeric: true });
const byName = (one: AssetRow, other: AssetRow): number => compare(one.label, other.label);
/**
 * Whole minutes since the epoch: 60000 and 119999 both give 1, and 120000 gives 2. Assets with the
 * same number are ordered by name, and those without a creation date come last.
 */
const cameIn = ({ asset }: AssetRow): number => Math.floor((asset?.createdAt ?? 0) / TOGETHER_MS);
const byNewest = (one: AssetRow, other: AssetRow): number =>
  cameIn(other) - cameIn(one) || byName(one, other);

/**
 * Undefined for a node that holds no media, which is how assetRows passes it over.
 */
export function assetRowKindOfNode({ type }: CanvasNode): AssetRowKind | undefined {
  return FILE_TYPES.includes(type) ? 'file' : mediaKindForNodeType(type);
}

/**
 * The first text that is not blank once its whitespace is collapsed; the type and then the id of
 * the node stand in when all are.
 */
export function assetRowLabelOfNode(node: CanvasNode): string {
  const { title, clipTitle, fileName, text } = dataOf(node);
  return [title, clipTitle, fileName, text, node.type].map(oneLine).find(Boolean) ?? node.id;
}

export const assetRowTagsOfNode = (node: CanvasNode): string[] =>
  tagsOf(dataOf(node).tags).slice(0, MOST_TAGS);

export function withinAssetTimeFilter(
  changedAt: number | undefined,
  filter: AssetTimeFilter,
  now = Date.now(),
): boolean {
  if (filter === 'all') return true;
  // Spans are counted back from now, not from midnight: a week is 7 × 86400000 = 604800000 ms,
  // with the limit itself included.
  const days = { today: 1, week: 7, month: 30 }[filter];
  // A row without a date passes only when all times are wanted.
  return isFiniteNumber(changedAt) && now - changedAt <= days * DAY_MS;
}

export type AssetUse = 'any' | 'used' | 'unused' | 'hidden';
export type AssetOrder = 'newest' | 'name' | 'size';

export interface AssetFilter {
  kind: AssetRowKind | 'all';
  time: AssetTimeFilter;
  /** On the open canvas. */
  use: AssetUse;
  /** Empty for any. */
  tag: string;
  /**
   * Words in any order, each of which must occur in the label or the tags.
   */
  search: string;
}

export function filteredRows(rows: readonly AssetRow[], filter: AssetFilter): AssetRow[] {
  const { kind, time, use, tag } = filter;
  // An empty search splits into one empty word, which every text contains, so it filters nothing.
  const wanted = filter.search.trim().toLowerCase().split(/\s+/);
  return rows.filter((row) => {
    // Joined by spaces, which no search word contains, so a match can't run from one tag into the
    // next. Here part of a tag is enough, while the tag filter needs the whole one.
    const texts = [row.label, ...row.tags].join(' ').toLowerCase();
    return (
      (kind === 'all' || row.kind === kind) &&
      row.isHidden === (use === 'hidden') &&
      (use === 'used' ? row.mediaNode !== undefined : use !== 'unused' || row.mediaNode === undefined) &&
      (tag === '' || row.tags.includes(tag)) &&
      withinAssetTimeFilter(row.changedAt, time) &&
      wanted.every((word) => texts.includes(word))
    );
  });
}

/**
 * Sorts a copy, or hands the same array back for the newest first, relying on the order from
 * assetRows that filtering keeps. Rows without a size count as 0 and go to the end; equal ones
 * keep their former order.
 */
export function sortedRows(rows: readonly AssetRow[], order: AssetOrder): readonly AssetRow[] {
  if (order === 'name') return rows.toSorted(byName);
  return order === 'size'
    ? rows.toSorted((one, other) => (other.asset?.size ?? 0) - (one.asset?.size ?? 0))
    : rows;
}

export const tagsOfRows = (rows: readonly AssetRow[]): string[] =>
  [...new Set(rows.flatMap(({ tags }) => tags))].sort((one, other) => one.localeCompare(other));

/**
 * Breaks and runs of spaces become one space, so a text of several lines fits a label.
 */
const oneLine = (value: unknown): string => textOf(value).replaceAll(/\s+/g, ' ').trim();
const tagsOf = (value: unknown): string[] =>
  listOf(value).filter((tag): tag is string => typeof tag === 'string');
