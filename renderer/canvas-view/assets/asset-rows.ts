// What the assets panel lists: the assets of the project, and the media of the canvas that are none yet.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, listOf, textOf } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { mediaKindForNodeType } from '../../media/resources/media-kinds.ts';

export type AssetRowKind = 'image' | 'video' | 'audio' | 'file';
export type AssetTimeFilter = 'all' | 'today' | 'week' | 'month';

export interface AssetRow {
  key: string;
  kind: AssetRowKind;
  assetId?: string;
  /** The node of the canvas that shows it. */
  mediaNode?: CanvasNode;
  label: string;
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
const MOST_TAGS = 6;
const FILE_TYPES = ['file', 'placeholder'];

export function assetRows(assets: readonly ProjectAsset[], nodes: readonly CanvasNode[]): AssetRow[] {
  const shown = new Map<string, CanvasNode>();
  for (const node of nodes) {
    const assetId = assetRowKindOfNode(node) && currentProjectMediaAssetId(node);
    if (assetId && !shown.has(assetId)) shown.set(assetId, node);
  }
  const listed = assets.filter(({ hidden, tombstoned }) => !hidden && !tombstoned);
  const known = new Set(assets.map(({ assetId }) => assetId));
  const stored = listed.map((asset): AssetRow => {
    const { assetId, label, name, updatedAt, createdAt, contentVersion } = asset;
    return {
      key: assetId,
      kind: ASSET_ROW_KINDS.find(({ kind }) => kind === asset.kind)?.kind ?? 'file',
      assetId,
      mediaNode: shown.get(assetId),
      label: oneLine(label || name) || assetId,
      contentVersion,
      changedAt: updatedAt ?? createdAt,
      tags: tagsOf(asset.tags),
    };
  });
  const loose = [...shown].filter(([assetId]) => !known.has(assetId));
  return [
    ...stored.reverse(),
    ...loose.map(
      ([, node]): AssetRow => ({
        key: `node:${node.id}`,
        kind: assetRowKindOfNode(node)!,
        mediaNode: node,
        label: assetRowLabelOfNode(node),
        tags: tagsOf(node.data.tags),
      }),
    ),
  ];
}

export function assetRowKindOfNode({ type }: CanvasNode): AssetRowKind | undefined {
  return FILE_TYPES.includes(type) ? 'file' : mediaKindForNodeType(type);
}

export function assetRowLabelOfNode({ id, type, data }: CanvasNode): string {
  return [data.title, data.fileName, data.text, type].map(oneLine).find(Boolean) ?? id;
}

export function withinAssetTimeFilter(
  changedAt: number | undefined,
  filter: AssetTimeFilter,
  now = Date.now(),
): boolean {
  if (filter === 'all') return true;
  const days = { today: 1, week: 7, month: 30 }[filter];
  return isFiniteNumber(changedAt) && now - changedAt <= days * DAY_MS;
}

export interface AssetFilter {
  kind: AssetRowKind | 'all';
  time: AssetTimeFilter;
  search: string;
}

export function filteredRows(rows: readonly AssetRow[], { kind, time, search }: AssetFilter): AssetRow[] {
  const wanted = search.trim().toLowerCase();
  return rows.filter(
    (row) =>
      (kind === 'all' || row.kind === kind) &&
      withinAssetTimeFilter(row.changedAt, time) &&
      [row.label, ...row.tags].some((text) => text.toLowerCase().includes(wanted)),
  );
}

const oneLine = (value: unknown): string => textOf(value).replaceAll(/\s+/g, ' ').trim();
const tagsOf = (value: unknown): string[] =>
  listOf(value)
    .filter((tag): tag is string => typeof tag === 'string')
    .slice(0, MOST_TAGS);
