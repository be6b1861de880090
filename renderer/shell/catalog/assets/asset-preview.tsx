/*
 * Shows one asset in the way its kind allows: a picture, a player for film or sound, or a plain
 * file sign. Pictures are read through an object URL and played media through a stream, but both
 * hooks get the same node-like description of the asset and both give back a url, a state and a
 * retry. Either path ends in the same failure notice, whose button starts the reading again.
 */
import { File, Film } from 'lucide-react';
import { useState } from 'react';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import { useProjectMediaStream } from '../../../media/use-project-media-stream.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { labelOf } from './asset-views.ts';

interface PreviewProps {
  asset: ProjectAsset;
  projectId: string;
}

/**
 * Dresses an asset as the node that the media hooks expect. A missing kind becomes "file", and
 * available is passed on only when it is false, so true and undefined look the same to the hooks.
 */
const shownAsset = ({ assetId, kind = 'file', contentVersion, available }: ProjectAsset) => ({
  id: assetId,
  type: kind,
  data: { assetId, contentVersion, ...(available === false && { available }) },
});

/** An asset as large as there is room. */
export function AssetPreview(props: PreviewProps) {
  const { kind } = props.asset;
  return (
    <div className="asset-center-preview">
      {kind === 'video' || kind === 'audio' ? (
        <Played {...props} />
      ) : kind === 'image' ? (
        <Picture {...props} />
      ) : (
        <Icon icon={File} size="hero" />
      )}
    </div>
  );
}

function Picture({ asset, projectId }: PreviewProps) {
  const { url, state, retry } = useProjectAssetObjectUrl(projectId, shownAsset(asset));
  // A url wins over the state, so a picture at hand is shown whatever the state says. Without one,
  // every state but failed counts as still loading.
  if (url) return <img src={url} alt={labelOf(asset)} />;
  return state === 'failed' ? <OpenFailed asset={asset} retry={retry} /> : <Spinner />;
}

function Played({ asset, projectId }: PreviewProps) {
  const t = useTranslate();
  const { url, state, retry } = useProjectMediaStream(projectId, shownAsset(asset));
  // Both states hold the url they speak of instead of a yes or no. When a new url arrives, neither
  // matches it any more, so the new stream starts as neither ready nor failed without a reset.
  const [readyUrl, setReadyUrl] = useState('');
  const [failedUrl, setFailedUrl] = useState('');
  // Covers a stream that could not be had and one the player could not play. The check for a url
  // matters because both strings start empty: without it, '' would equal '' and the failure would
  // show before anything was tried.
  if (state === 'failed' || (url && url === failedUrl)) {
    // Forgets the failed url first; if the retry came back with the same url, the notice would
    // otherwise stay.
    const again = () => {
      setFailedUrl('');
      retry();
    };
    return <OpenFailed asset={asset} retry={again} />;
  }
  if (asset.kind === 'audio') {
    const label = t('播放 {label}', { label: labelOf(asset) });
    return url ? (
      // biome-ignore lint/a11y/useMediaCaption: it is the user's own recording
      <audio
        src={url}
        controls
        aria-label={label}
        data-action-ui-id="asset-center-attachment-audio-play"
        onError={() => setFailedUrl(url)}
      />
    ) : (
      <Spinner />
    );
  }
  // Film without a url shows a still sign; the spinner comes later and covers the player until its
  // first frame has loaded.
  if (!url) {
    return (
      <span data-action-ui-id="asset-center-attachment-video-placeholder">
        <Icon icon={Film} size="hero" />
      </span>
    );
  }
  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: it is the user's own film */}
      <video
        src={url}
        controls
        preload="auto"
        data-action-ui-id="asset-center-attachment-video"
        onLoadedData={() => setReadyUrl(url)}
        onError={() => setFailedUrl(url)}
      />
      {readyUrl !== url && (
        <span className="asset-center-cover" data-action-ui-id="asset-center-attachment-video-loading">
          <Spinner />
        </span>
      )}
    </>
  );
}

function OpenFailed({ asset, retry }: { asset: ProjectAsset; retry: () => void }) {
  const t = useTranslate();
  return (
    <div role="alert" data-action-ui-id="project-assets.open-failed">
      <p>{t('无法打开“{label}”，文件可能已被移动或删除', { label: labelOf(asset) })}</p>
      <Button size="s" onClick={retry}>
        {t('重试')}
      </Button>
    </div>
  );
}
