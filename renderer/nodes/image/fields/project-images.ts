/*
 * Narrows a project's asset catalog to images that are present and not hidden, and turns such
 * assets into select options.
 */
import { useMemo } from 'react';
import { isPresentAsset, type ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';

/** The pictures of a project that a tool may take. */
export function useProjectImages(projectId: string) {
  const { entries, error } = useProjectAssetCatalog(projectId);
  // Keeps the same array until the catalog entries change.
  const images = useMemo(() => entries.filter(isUsableImage), [entries]);
  return { images, error };
}

const isUsableImage = (asset: ProjectAsset): boolean =>
  asset.kind === 'image' && !asset.hidden && isPresentAsset(asset);

/**
 * An asset with an empty label is listed under its id.
 */
export const imageOptions = (images: readonly ProjectAsset[]) =>
  images.map(({ assetId, label }) => ({ value: assetId, label: label || assetId }));
