/*
 * Shows one generated picture, film or sound in a figure, with buttons to enlarge and download it.
 * `useMediaSource` supplies an address, `DecodedMedia` tries it, and the outcome goes back to the
 * hook through `onReady` and `onDecodeError`, which may bring another address. While there is no
 * address, a button takes the place of the media; it can be pressed only once reading has failed.
 */
import { Download, Expand } from 'lucide-react';
import { useRef } from 'react';
import {
  EXTENSIONS,
  type MediaCategory,
  resolveMediaAssetSource,
} from '../../agent/answers/media-results.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import { requestResourcePreview } from '../../media/resources/resource-preview-request.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { DecodedMedia } from './decoded-media.tsx';
import { useMediaSource } from './use-media-source.ts';

export interface MediaResultPreviewProps {
  assetId: string;
  category: MediaCategory;
  resultLabel: string;
  address: string;
  projectId: string;
  contentVersion?: number;
}

/**
 * The kind decides which element `DecodedMedia` renders.
 */
const KINDS = { imageGen: 'image', videoGen: 'video', audioGen: 'audio' } as const;
const LABELS = { imageGen: '生成结果', videoGen: '生成视频', audioGen: '生成音频' } as const;

export function MediaResultPreview({ category, resultLabel, ...wanted }: MediaResultPreviewProps) {
  const t = useTranslate();
  // Handed to the hook, which uses the figure's position to tell whether the card is in sight.
  const card = useRef<HTMLElement>(null);
  // From here on the resolved ids are used rather than the wanted ones, for reading as well as for
  // opening.
  const { assetId, projectId, fallback } = resolveMediaAssetSource(
    wanted.assetId,
    wanted.address,
    wanted.projectId,
  );
  const media = useMediaSource({ assetId, projectId, fallback, contentVersion: wanted.contentVersion }, card);
  // Has to come after the hook above, as hooks must run on every render.
  if (!assetId && !wanted.address) return null;
  const { source, previewState } = media;
  // Serves as download name, as label of the opened preview and as part of the asset's address. A
  // category without a known extension gets "bin".
  const filename = `${t('生成结果')}.${EXTENSIONS[category] ?? 'bin'}`;
  // Without an asset id there is only the current source to open.
  const openAddress = assetId ? resourceAssetHref(assetId, projectId, filename) : source;
  // Address and state are separate. A source that isn't ready yet is already mounted, because it
  // has to load to become ready, and a small status line says so meanwhile. Without a source,
  // "failed" enables the button and other states show a spinner.
  return (
    <figure
      ref={card}
      className="agent-media-preview"
      data-action-ui-id="agent-artifact-asset-card"
      data-asset-id={assetId}
      data-asset-read-state={media.readState}
      data-media-preview-state={previewState}
      data-media-decode-attempts={media.decodes}
    >
      <div className="chat-media-frame" data-media-kind={KINDS[category]}>
        {source ? (
          <DecodedMedia
            source={source}
            kind={KINDS[category]}
            label={t(LABELS[category])}
            onError={media.onDecodeError}
            onReady={media.onReady}
          />
        ) : (
          <button
            type="button"
            disabled={previewState !== 'failed'}
            aria-label={t(previewState === 'failed' ? '重新读取生成结果' : '正在读取生成结果')}
            onClick={media.readAgain}
          >
            {previewState !== 'failed' && <Spinner />}
            {t(previewState === 'failed' ? '暂时无法预览，点击重新读取' : '正在读取生成结果…')}
          </button>
        )}
      </div>
      {source && previewState !== 'ready' && (
        <small role="status">{t(category === 'videoGen' ? '正在读取视频首帧…' : '正在读取生成结果…')}</small>
      )}
      <figcaption className="agent-row">
        <span>{t(resultLabel)}</span>
        {source && openAddress && (
          <IconButton
            icon={Expand}
            label="在分页中预览生成结果"
            onClick={() => requestResourcePreview({ href: openAddress, label: filename, projectId })}
          />
        )}
        {source && (
          <a
            className="ui-icon-button"
            data-size="s"
            href={source}
            download={filename}
            aria-label={t('下载生成结果')}
          >
            <Icon icon={Download} />
          </a>
        )}
      </figcaption>
    </figure>
  );
}
