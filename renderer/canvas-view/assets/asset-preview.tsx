import { useTranslate } from '../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import type { StoredRow } from './asset-menu.ts';
import { ASSET_KIND_ICONS } from './asset-row-thumbnail.tsx';

interface AssetPreviewProps {
  row: StoredRow;
  projectId: string;
}

/** The asset as large as there is room. */
export function AssetPreview(props: AssetPreviewProps) {
  const { kind } = props.row;
  return (
    <div className="asset-preview" data-asset-kind={kind}>
      {kind === 'image' ? (
        <Picture {...props} />
      ) : kind === 'file' ? (
        <Icon icon={ASSET_KIND_ICONS.file} size="hero" />
      ) : (
        <Played {...props} />
      )}
    </div>
  );
}

const shownAsset = ({ assetId, kind, contentVersion, asset }: StoredRow) => ({
  id: assetId,
  type: kind,
  data: { assetId, contentVersion, ...(asset?.available === false && { available: false }) },
});

function Picture({ row, projectId }: AssetPreviewProps) {
  const { url, state } = useProjectAssetObjectUrl(projectId, shownAsset(row));
  return url ? <img src={url} alt={row.label} /> : <Waiting hasFailed={state === 'failed'} />;
}

function Played({ row, projectId }: AssetPreviewProps) {
  const { url, state } = useProjectMediaStream(projectId, shownAsset(row));
  const Player = row.kind === 'video' ? 'video' : 'audio';
  return url ? <Player src={url} controls preload="metadata" /> : <Waiting hasFailed={state === 'failed'} />;
}

function Waiting({ hasFailed }: { hasFailed: boolean }) {
  const t = useTranslate();
  return hasFailed ? <p role="alert">{t('素材不可用')}</p> : <Spinner />;
}
