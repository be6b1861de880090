/*
 * Shows a small picture for an image, film or sound once its frame comes near the visible area,
 * and an icon otherwise. Nearness drives the flow: it starts a lease on the thumbnail, the lease
 * reports a url, and moving away gives the lease back. An asset still being generated shows a
 * spinner and asks for nothing.
 */
import { AudioLines, File, Film, Image, type LucideIcon, Play } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { thumbnailsOf } from '../../../media/thumbnails/page-thumbnails.ts';
import { thumbnailRequest } from '../../../media/thumbnails/thumbnail-request.ts';
import { Icon } from '../../../ui/controls/icon.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { useNear } from '../use-near.ts';

/**
 * Kinds not listed here fall back to the plain file icon.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = { image: Image, video: Film, audio: AudioLines };

/** The small picture of an asset while it is in sight, or the sign of its kind. */
export function AssetThumbnail({
  asset,
  projectId,
  isRow = false,
}: {
  asset: ProjectAsset;
  projectId: string;
  isRow?: boolean;
}) {
  const frame = useRef<HTMLDivElement>(null);
  const isNear = useNear(frame);
  const { assetId, kind = 'file', contentVersion, status } = asset;
  const isGenerating = status === 'generating';
  const isMedia = kind === 'image' || kind === 'video' || kind === 'audio';
  const [url, setUrl] = useState<string>();
  // Each change of asset, version or nearness first runs the cleanup of the old lease and then
  // decides whether to take a new one.
  useEffect(() => {
    // No lease is held for frames out of reach, for unfinished assets or for kinds without a
    // picture.
    if (!isNear || isGenerating || !isMedia) return undefined;
    const request = thumbnailRequest({ projectId, assetId, contentVersion }, kind);
    const release = thumbnailsOf(document).lease(request, (result) => setUrl(result.url));
    return () => {
      // The url goes together with the lease, so the frame returns to the icon and does not keep
      // showing a picture it has given back.
      setUrl(undefined);
      release();
    };
  }, [isNear, isGenerating, isMedia, projectId, assetId, kind, contentVersion]);
  // The state attribute follows nearness, not the picture: it reads "loaded" as soon as the frame
  // is near, even while the icon still stands in.
  return (
    <div
      ref={frame}
      className="catalog-cover"
      data-action-ui-id={isRow ? 'asset-center-entity-list-row-thumbnail' : 'asset-center-entity-thumbnail'}
      data-thumbnail-state={isGenerating ? 'generating' : isNear ? 'loaded' : 'deferred'}
    >
      {isGenerating ? (
        <span data-action-ui-id="asset-center-entity-thumbnail-generating">
          <Spinner />
        </span>
      ) : url ? (
        <img src={url} alt="" data-action-ui-id="asset-center-entity-thumbnail-image" />
      ) : (
        <Icon icon={ICONS[kind] ?? File} size="hero" />
      )}
      {kind === 'video' && isNear && !isGenerating && (
        <span className="asset-play-mark" data-action-ui-id="asset-center-entity-thumbnail-play">
          <Icon icon={Play} />
        </span>
      )}
    </div>
  );
}
