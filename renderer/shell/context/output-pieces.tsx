import { useMemo, useRef } from 'react';
import { AssetRowThumbnail } from '../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import { ResourcePreview } from '../../media/resources/resource-preview.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { isFilm, type OutputAsset } from './context-lists.ts';

export function OutputThumbnail({
  asset,
  projectId,
  onOpen,
}: {
  asset: OutputAsset;
  projectId: string;
  onOpen: () => void;
}) {
  const t = useTranslate();
  const label = asset.label || asset.assetId || t('输出');
  const kind = isFilm(asset) ? 'video' : asset.kind === 'audio' ? 'audio' : 'image';
  return (
    <button type="button" className="output-thumbnail" aria-label={`${t('预览')} ${label}`} onClick={onOpen}>
      <AssetRowThumbnail row={{ ...asset, kind }} projectId={projectId} />
    </button>
  );
}

interface OutputPreviewProps {
  projectId: string;
  onDownload: (assetId: string, name: string, kind: string) => Promise<void>;
}

export function OutputPreviewDialog({
  asset,
  onClose,
  ...preview
}: OutputPreviewProps & { asset: OutputAsset | null; onClose: () => void }) {
  return (
    <Dialog
      open={asset !== null}
      title={asset?.label || asset?.assetId || '输出'}
      size="l"
      onClose={onClose}
      actionId="shell.output-preview"
    >
      {asset && <OutputStage asset={asset} {...preview} />}
    </Dialog>
  );
}

function OutputStage({ asset, projectId, onDownload }: OutputPreviewProps & { asset: OutputAsset }) {
  const t = useTranslate();
  const { assetId, kind, width, height, duration, sha256, label, available } = asset;
  const href = resourceAssetHref(assetId, projectId, label);
  const request = useMemo(() => ({ href: href ?? '', label, projectId }), [href, label, projectId]);
  const details = [
    width && height ? `${width}×${height}` : t('尺寸未知'),
    duration !== undefined && `${duration}s`,
    sha256 && `SHA-256 ${sha256}`,
  ];
  return (
    <div className="output-preview">
      {available ? (
        <ResourcePreview request={request} />
      ) : (
        <p role="status">{t('物理媒体不可用，无法预览。')}</p>
      )}
      <footer>
        <span>{details.filter(Boolean).join(' · ')}</span>
        {available && (
          <Button
            size="s"
            look="quiet"
            onClick={() => void onDownload(assetId, label || assetId, isFilm(asset) ? 'video' : kind)}
          >
            {t('下载原文件')}
          </Button>
        )}
      </footer>
    </div>
  );
}

const ACCEPTED: Readonly<Record<string, string>> = {
  image: 'image/*',
  audio: 'audio/*',
  video: 'video/*',
  clip: 'video/*',
  output: 'video/*',
};

/** Gives an output whose file is gone another one. */
export function OutputRelinkButton({
  asset,
  onRelink,
}: {
  asset: OutputAsset;
  onRelink: (assetId: string, file: File) => Promise<void>;
}) {
  const t = useTranslate();
  const chooser = useRef<HTMLInputElement>(null);
  const { isBusy, problem, attempt } = useAttempt();
  const label = asset.label || asset.assetId;
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={ACCEPTED[asset.kind]}
        aria-label={`${t('选择重链文件')} ${label}`}
        onChange={(event) => {
          const [file] = event.target.files ?? [];
          event.target.value = '';
          if (file) void attempt(() => onRelink(asset.assetId, file));
        }}
      />
      <Button
        size="s"
        disabled={isBusy}
        aria-label={`${t('重新链接')} ${label}`}
        onClick={() => chooser.current?.click()}
      >
        {t(isBusy ? '重链中…' : '重新链接')}
      </Button>
      {problem && (
        <p className="ui-error" role="alert">
          {t('重链失败：')}
          {t(problem)}
        </p>
      )}
    </>
  );
}
