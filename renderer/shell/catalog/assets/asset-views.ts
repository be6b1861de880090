// Which assets of a project each view of the asset centre lists, and the small rules of its forms.
import { shownNodeTitle } from '../../../../config/canvas-model/kinds/shown-title.ts';
import { isObject, listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { LedgerEntry } from '../../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { isListedAsset } from '../../../canvas-view/assets/asset-rows.ts';

export type AssetView = 'files' | 'subjects' | 'suggested' | 'trash';

export interface AssetFolder {
  folderId: string;
  name: string;
}

export const SUBJECT_CLASSES = [
  { value: 'character', label: '角色' },
  { value: 'scene', label: '场景' },
  { value: 'prop', label: '道具' },
  { value: 'style', label: '风格' },
  { value: 'other', label: '其他' },
] as const;
/** Kept in the library, though no subject. */
export const SAVED = 'saved';
const MOST_FOLDER_MARKS = 40;
const MAX_SUBJECT_FILE = 200 * 1024 * 1024;
const SUBJECT_TYPES = /^(?:image\/|video\/|audio\/|text\/|application\/(?:json|pdf))/;
const SUBJECT_NAMES = /\.(?:txt|md|json|pdf)$/i;

export const labelOf = ({ label, name, assetId }: ProjectAsset): string =>
  textOf(label) || textOf(name) || assetId;

/** As it is read; names that Fabrio gives are stored in Chinese. */
export const shownLabel = (asset: ProjectAsset, translate: (text: string) => string): string =>
  shownNodeTitle(labelOf(asset), textOf(asset.kind), translate);

export const isSubject = ({ classification }: ProjectAsset): boolean =>
  textOf(classification) !== '' && classification !== SAVED;

const isSuggested = ({ provenance, promotedNodeId }: ProjectAsset): boolean =>
  objectOf(provenance).source === 'agent.suggestion' && !promotedNodeId;

const LISTED: Readonly<Record<AssetView, (asset: ProjectAsset) => boolean>> = {
  files: (asset) => !asset.hidden && !isSubject(asset),
  subjects: (asset) => !asset.hidden && isSubject(asset),
  suggested: (asset) => !asset.hidden && isSuggested(asset),
  trash: (asset) => asset.hidden === true,
};

/** What came together counts as one arrival. */
const arrivalOf = ({ importedAt, createdAt }: ProjectAsset): number => Number(importedAt ?? createdAt ?? 0);

/** What came last comes first, and what came together in its own order. */
export function assetsOfView(assets: readonly ProjectAsset[], view: AssetView): ProjectAsset[] {
  return assets
    .filter((asset) => isListedAsset(asset) && LISTED[view](asset))
    .sort((one, other) => arrivalOf(other) - arrivalOf(one));
}

export function matching(
  assets: readonly ProjectAsset[],
  search: string,
  translate: (text: string) => string,
): readonly ProjectAsset[] {
  const wanted = search.trim().toLowerCase();
  if (!wanted) return assets;
  return assets.filter((asset) =>
    [
      labelOf(asset),
      shownLabel(asset, translate),
      textOf(asset.description),
      ...listOf(asset.tags).map(textOf),
    ].some((text) => text.toLowerCase().includes(wanted)),
  );
}

export const foldersIn = (folders: readonly unknown[]): AssetFolder[] =>
  folders.flatMap((folder) =>
    isObject(folder) && typeof folder.folderId === 'string'
      ? { folderId: folder.folderId, name: textOf(folder.name) || folder.folderId }
      : [],
  );

export function newFolderId(name: string, now = Date.now()): string {
  const stem = name
    .toLowerCase()
    .replaceAll(/[^a-z0-9_-]+/g, '-')
    .replaceAll(/^-+|-+$/g, '')
    .slice(0, MOST_FOLDER_MARKS);
  return `folder:${stem || 'folder'}-${now.toString(36)}`;
}

/** How often each asset was put on a canvas. */
export function promotionCounts(ledger: readonly LedgerEntry[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { action, payload } of ledger) {
    const assetId = objectOf(payload).assetId;
    if (typeof assetId !== 'string' || !/promote/i.test(textOf(action))) continue;
    counts.set(assetId, (counts.get(assetId) ?? 0) + 1);
  }
  return counts;
}

/**
 * The asset that keeps the collage of a project: the one that has one already, since the project shows the first it finds,
 * else the first picture of those chosen.
 */
export function collageKeeper(
  assets: readonly ProjectAsset[],
  chosen: readonly ProjectAsset[],
): ProjectAsset | undefined {
  const isPicture = ({ kind, tombstoned }: ProjectAsset) => kind === 'image' && !tombstoned;
  if (!chosen.some(isPicture)) return undefined;
  return (
    assets.find((asset) => isPicture(asset) && listOf(asset.coverCollage).length >= 2) ??
    chosen.find(isPicture)
  );
}

export const tagsOfText = (text: string): string[] =>
  text
    .split(/[,，]/)
    .map((tag) => tag.trim())
    .filter(Boolean);

/** The code of what speaks against a file for a subject. */
export function subjectFileFault({ name, size, type }: Pick<File, 'name' | 'size' | 'type'>): string {
  if (size > MAX_SUBJECT_FILE) return 'subject_file_too_large';
  return SUBJECT_TYPES.test(type) || SUBJECT_NAMES.test(name) ? '' : 'subject_file_unsupported';
}
