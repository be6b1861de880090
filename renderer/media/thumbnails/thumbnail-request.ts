// Which small picture stands for a node.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { nodeMediaReference } from '../connected-media-inputs.ts';
import type { AssetRequest } from '../project-asset-urls.ts';

export type ThumbnailKind = 'image' | 'video' | 'audio';

export interface ThumbnailRequest {
  /** Another one whenever the picture would be another. */
  key: string;
  type: ThumbnailKind;
  media: AssetRequest;
  /** Where the page has the medium in its hands. */
  file?: Blob;
}

/** "missing": the medium is gone. One that is there may have no picture all the same. */
export type ThumbnailResult = { url: string; missing?: undefined } | { url?: undefined; missing: boolean };

export function nodeThumbnailRequest(projectId: string, node: CanvasNode): ThumbnailRequest | undefined {
  const reference = nodeMediaReference(node);
  if (!reference || reference.kind === 'asset') return undefined;
  const { contentVersion } = dataOf(node);
  const { assetId, kind: type } = reference;
  return thumbnailRequest({ projectId, assetId, contentVersion }, type);
}

export function thumbnailRequest(media: AssetRequest, type: ThumbnailKind): ThumbnailRequest {
  const { projectId, assetId, contentVersion = 1 } = media;
  return { key: [projectId, type, assetId, contentVersion].join(' '), type, media };
}

/** Media that are known to be gone have no picture to wait for. */
export function mayHaveThumbnail(node: CanvasNode): boolean {
  const { available, assetMissing, status } = dataOf(node);
  return available !== false && !assetMissing && status !== 'missing';
}
