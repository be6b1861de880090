import { useMemo } from 'react';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useProjectAssetCatalog } from '../../../canvas-view/assets/use-project-read-models.ts';

/** The pictures of a project that a tool may take. */
export function useProjectImages(projectId: string) {
  const { entries, error } = useProjectAssetCatalog(projectId);
  const images = useMemo(() => entries.filter(isUsableImage), [entries]);
  return { images, error };
}

const isUsableImage = ({ kind, tombstoned, hidden, available }: ProjectAsset): boolean =>
  kind === 'image' && !tombstoned && !hidden && available !== false;

export const imageOptions = (images: readonly ProjectAsset[]) =>
  images.map(({ assetId, label }) => ({ value: assetId, label: label || assetId }));
