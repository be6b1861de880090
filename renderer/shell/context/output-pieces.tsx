import { AudioLines, File } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import { ResourcePreview } from '../../media/resources/resource-preview.tsx';
import { projectAssetUrls } from '../../media/use-project-asset-url.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import type { OutputAsset } from './context-lists.ts';

const RETENTION_MS = 1000;

/** A file of this machine has no address in the page: only its content can be shown. */
export function useOutputObjectUrl(projectId: string, asset: OutputAsset): string | undefined {
  const { assetId, contentVersion, url, available } = asset;
  const plain = url && !/^file:\/\//i.test(url) ? url : undefined;
  const [read, setRead] = useState<string>();
  useEffect(() => {
    setRead(undefined);
    if (!assetId.startsWith('asset:') || !available) return;
    const request = { projectId, assetId, contentVersion };
    return projectAssetUrls.acquire(request, RETENTION_MS, (state) =>
      setRead(state.state === 'ready' ? state.url : undefined),
    ).release;
  }, [projectId, assetId, contentVersion, available]);
  return read ?? plain;
}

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
  const url = useOutputObjectUrl(projectId, asset);
  const label = asset.label || asset.assetId || t('输出');
  const isFilm = ['video', 'clip', 'output'].includes(asset.kind);
  const picture =
    url &&
    (asset.kind === 'image' ? (
      <img src={url} alt="" loading="lazy" />
    ) : (
      isFilm && <video src={url} muted preload="metadata" />
    ));
  const Other = asset.kind === 'audio' ? AudioLines : File;
  return (
    <button type="button" className="output-thumbnail" aria-label={`${t('预览')} ${label}`} onClick={onOpen}>
      {picture || <Other size={24} aria-hidden="true" />}
    </button>
  );
}

export function OutputPreviewDialog({
  asset,
  projectId,
  onClose,
}: {
  asset: OutputAsset | null;
  projectId: string;
  onClose: () => void;
}) {
  return (
    <Dialog
      open={asset !== null}
      title={asset?.label || asset?.assetId || '输出'}
      size="l"
      onClose={onClose}
      actionId="shell.output-preview"
    >
      {asset && <OutputStage asset={asset} projectId={projectId} />}
    </Dialog>
  );
}

function OutputStage({ asset, projectId }: { asset: OutputAsset; projectId: string }) {
  const t = useTranslate();
  const url = useOutputObjectUrl(projectId, asset);
  const { assetId, width, height, duration, sha256, label } = asset;
  const href = assetId.startsWith('asset:') ? resourceAssetHref(assetId, projectId, label) : url;
  const request = useMemo(() => ({ href: href ?? '', label, projectId }), [href, label, projectId]);
  const details = [
    width && height ? `${width}×${height}` : t('尺寸未知'),
    duration !== undefined && `${duration}s`,
    sha256 && `SHA-256 ${sha256}`,
  ];
  return (
    <div className="output-preview">
      {!asset.available || !url ? (
        <p role="status">{t('物理媒体不可用，无法预览。')}</p>
      ) : (
        <ResourcePreview request={request} />
      )}
      <footer>
        <span>{details.filter(Boolean).join(' · ')}</span>
        {url && (
          <a href={url} download={label || asset.assetId}>
            {t('下载原文件')}
          </a>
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
  const [isBusy, setBusy] = useState(false);
  const [trouble, setTrouble] = useState<Said | null>(null);
  const label = asset.label || asset.assetId;
  const relink = async (file: File | undefined) => {
    if (!file || isBusy) return;
    setTrouble(null);
    setBusy(true);
    try {
      await onRelink(asset.assetId, file);
    } catch (error) {
      setTrouble(failureOf(error));
    } finally {
      setBusy(false);
    }
  };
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
          void relink(file);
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
      {trouble && (
        <p className="ui-error" role="alert">
          {t('重链失败：')}
          {t(trouble)}
        </p>
      )}
    </>
  );
}
