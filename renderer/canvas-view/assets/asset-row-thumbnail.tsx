/*
 * Shows the thumbnail of an asset, with the icon of its kind standing in until one arrives or when
 * none can be had.
 */
import { AudioLines, File, Film, Image, type LucideIcon } from 'lucide-react';
import { useEffect, useState } from 'react';
import { thumbnailsOf } from '../../media/thumbnails/page-thumbnails.ts';
import { thumbnailRequest } from '../../media/thumbnails/thumbnail-request.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import type { AssetRow, AssetRowKind } from './asset-rows.ts';

/**
 * Keyed by every kind, so a new kind fails the type check until it has an icon.
 */
export const ASSET_KIND_ICONS: Readonly<Record<AssetRowKind, LucideIcon>> = {
  image: Image,
  video: Film,
  audio: AudioLines,
  file: File,
};

/** The small picture of an asset, or the sign of its kind. */
export function AssetRowThumbnail({
  row,
  projectId,
}: {
  row: Pick<AssetRow, 'assetId' | 'kind' | 'contentVersion'>;
  projectId: string;
}) {
  const { assetId, kind, contentVersion } = row;
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    // Drops the former picture first, or a changed row would show it until the new one came.
    setUrl(undefined);
    if (!assetId || kind === 'file') return undefined;
    const request = thumbnailRequest({ projectId, assetId, contentVersion }, kind);
    // What the lease returns becomes the cleanup, which React runs before the next request and on
    // unmount.
    return thumbnailsOf(document).lease(request, (result) => setUrl(result.url));
  }, [projectId, assetId, kind, contentVersion]);
  return (
    <span className="asset-row-picture">
      {url ? <img src={url} alt="" draggable={false} /> : <Icon icon={ASSET_KIND_ICONS[kind]} />}
    </span>
  );
}
