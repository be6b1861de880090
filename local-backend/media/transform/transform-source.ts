// What an action is applied to: an asset that is there, its file, and the node that shows it.
import { mediaKindOf } from '../../../config/canvas-model/kinds/kinds.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { isPlaylistFile, pictureEndOf, streamKinds } from '../../assets/probe-report.ts';
import type { MediaKind } from '../../files/file-identity.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { SourceMedia } from './media-action.ts';

export interface AssetFiles {
  repository: { getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined> };
  storage: Pick<ProjectFileStorage, 'resolveAsset'>;
}

const UNAVAILABLE = 'MEDIA_TRANSFORM_SOURCE_UNAVAILABLE';

/** Nothing when the asset is gone, has no file, or has one that programs would follow to others. */
export async function readStoredAsset(
  { repository, storage }: AssetFiles,
  projectId: string,
  assetId: string,
): Promise<{ asset: ProjectAsset; file: string } | undefined> {
  const asset = await repository.getAsset(projectId, assetId);
  if (!isPresentAsset(asset) || !asset.artifactPath) return undefined;
  const file = storage.resolveAsset(projectId, asset.artifactPath);
  return (await isPlaylistFile(file)) ? undefined : { asset, file };
}

export async function readSource(
  files: AssetFiles,
  projectId: string,
  assetId: string,
  kind: MediaKind,
): Promise<{ asset: ProjectAsset; file: string }> {
  const found = await readStoredAsset(files, projectId, assetId);
  if (found?.asset.kind !== kind) throw new Error(UNAVAILABLE);
  return found;
}

/** A video that can't be measured may still be changed: recipes say what they need. A picture must be one. */
export async function measuredSource(
  source: { asset: ProjectAsset; file: string },
  kind: MediaKind,
  probe: MediaProbeService,
): Promise<SourceMedia> {
  if (kind === 'audio') return source;
  if (kind === 'image') {
    const { width, height } = await probe.inspect(source.file, 'image');
    return { ...source, width, height };
  }
  const found = await probe.probe(source.file).catch(() => undefined);
  if (!found) return source;
  const { width, height, duration } = found;
  return {
    ...source,
    width,
    height,
    duration,
    pictureEnd: pictureEndOf(found),
    streams: streamKinds(found),
    report: found,
  };
}

/** An image node shows one of its slots; sounds and videos have one asset. */
export function showsAsset(sourceNodeId: string, assetId: string, kind: MediaKind) {
  return (node: CanvasNode): boolean => {
    if (node.id !== sourceNodeId) return false;
    if (kind === 'image') return currentProjectMediaAssetId(node) === assetId;
    return node.data.assetId === assetId || node.assetId === assetId;
  };
}

/** The node is a picture and shows this one. */
export function showsPicture(sourceNodeId: string, assetId: string) {
  const isShown = showsAsset(sourceNodeId, assetId, 'image');
  return (node: CanvasNode): boolean => mediaKindOf(node.type) === 'image' && isShown(node);
}
