/*
 * Shows one stored asset at full size, in the way its kind allows. Images load through an object
 * URL and video and audio through a media stream, while other files get only their icon. Both
 * loading paths share the same fallback, which spins until the state is failed and then offers to
 * choose another file.
 */
import { useTranslate } from '../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import type { StoredRow } from './asset-menu.ts';
import { ASSET_KIND_ICONS } from './asset-row-thumbnail.tsx';

interface AssetPreviewProps {
  row: StoredRow;
  projectId: string;
  /** Lets the user choose another file for one that is gone. */
  onRelink?(row: StoredRow): void;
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

/**
 * The hooks take something shaped like a canvas node, so the row is recast as one. The available
 * flag is added only when it is false; otherwise the key is absent altogether.
 */
const shownAsset = ({ assetId, kind, contentVersion, asset }: StoredRow) => ({
  id: assetId,
  type: kind,
  data: { assetId, contentVersion, ...(asset?.available === false && { available: false }) },
});

function Picture(props: AssetPreviewProps) {
  const { url, state } = useProjectAssetObjectUrl(props.projectId, shownAsset(props.row));
  // A URL wins over the state, which matters only while there is nothing to show.
  return url ? <img src={url} alt={props.row.label} /> : <Waiting state={state} {...props} />;
}

function Played(props: AssetPreviewProps) {
  const { url, state } = useProjectMediaStream(props.projectId, shownAsset(props.row));
  // Images and plain files were split off before, so whatever is not video here is audio.
  const Player = props.row.kind === 'video' ? 'video' : 'audio';
  return url ? <Player src={url} controls preload="metadata" /> : <Waiting state={state} {...props} />;
}

function Waiting({ state, row, onRelink }: AssetPreviewProps & { state: string }) {
  const t = useTranslate();
  // Any state but this one counts as still loading.
  if (state !== 'failed') return <Spinner />;
  return (
    <>
      <p role="alert">{t('素材不可用')}</p>
      {onRelink && (
        <Button size="s" onClick={() => onRelink(row)}>
          {t('重新链接文件…')}
        </Button>
      )}
    </>
  );
}
