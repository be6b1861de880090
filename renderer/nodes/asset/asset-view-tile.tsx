/*
 * Shows one picture of an asset with its label, id and version. A hook turns the asset id into an
 * object URL and a read state. The state chooses the icon shown while there is no URL, and goes up
 * to the parent through onReadState. In the other direction, a raised retryEpoch makes the hook
 * read again.
 */
import { Image as ImageIcon, ImageOff } from 'lucide-react';
import { useEffect } from 'react';
import type { AssetView } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { type ProjectAssetObjectUrl, useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import './asset-view-tile.css';

export interface AssetViewTileProps {
  projectId: string;
  view: AssetView;
  label: string;
  retryEpoch?: number;
  knownMissingIds: readonly string[];
  onReadState?: (assetId: string, state: ProjectAssetObjectUrl['state']) => void;
}

/** One view of a character or a scene. */
export function AssetViewTile(props: AssetViewTileProps) {
  const { projectId, view, label, retryEpoch, knownMissingIds, onReadState } = props;
  const t = useTranslate();
  const { assetId, contentVersion } = view;
  // Only an id known to be missing adds `available: false` to the data; otherwise the key is left
  // out altogether.
  const isKnownMissing = assetId !== undefined && knownMissingIds.includes(assetId);
  const { url, state, retry } = useProjectAssetObjectUrl(projectId, {
    id: `asset-view:${view.view || label}`,
    type: 'image',
    data: { assetId, contentVersion, ...(isKnownMissing ? { available: false } : {}) },
  });
  const isUnavailable = state === 'failed';
  // Undefined and 0 both mean that no retry was asked for, so a first mount doesn't ask twice. A
  // tile that mounts after a retry does call it.
  useEffect(() => {
    if (retryEpoch) retry();
  }, [retryEpoch, retry]);
  // A view without an asset id is never reported, so it can't count as failed in the parent.
  useEffect(() => {
    if (assetId) onReadState?.(assetId, state);
  }, [assetId, state, onReadState]);

  return (
    <figure
      className="asset-view"
      data-action-ui-id="canvas.asset-node.view"
      data-view={view.view}
      data-unavailable={isUnavailable || undefined}
      title={isUnavailable ? t('素材不可用：暂时读不到这个视图的内容') : undefined}
    >
      <div className="asset-view-picture">
        {url ? (
          <img src={url} alt={`${t(label)}${t('资产视图')}`} />
        ) : (
          <Icon icon={isUnavailable ? ImageOff : ImageIcon} size="large" />
        )}
      </div>
      <figcaption>
        <strong>{t(label)}</strong>
        <span>{assetId || t('未绑定')}</span>
        {isUnavailable ? (
          <span>{t('素材不可用')}</span>
        ) : (
          contentVersion !== undefined && <span>v{contentVersion}</span>
        )}
      </figcaption>
    </figure>
  );
}
