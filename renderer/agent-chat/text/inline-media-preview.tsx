import { useMemo } from 'react';
import { type MediaKind, shownMediaLabel } from '../../agent/answers/media-links.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { resourceAssetIdParts, resourceIdentity } from '../../media/resources/resource-address.ts';
import { useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectAssetObjectUrl } from '../../media/use-project-asset-url.ts';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';

export interface InlineMediaPreviewProps {
  kind: MediaKind;
  source: string;
  alt: string;
  projectId: string | undefined;
  /** Shows it as large as there is room. */
  onOpen(): void;
}

/** A picture, film or sound of the project among the words. Its frame is there before it, so that nothing moves. */
export function InlineMediaPreview({ kind, source, alt, projectId = '', onOpen }: InlineMediaPreviewProps) {
  const t = useTranslate();
  const { project, node } = useMemo(() => {
    const { assetId = '', projectId: named } = readIdentity(source);
    const { owner, assetId: id } = resourceAssetIdParts(assetId);
    return { project: owner || named || projectId, node: { id, type: kind, data: { assetId: id } } };
  }, [source, projectId, kind]);
  // Pictures are read whole, everything else piece by piece.
  const useAddress = kind === 'image' ? useProjectAssetObjectUrl : useProjectMediaStream;
  const { url, state, retry } = useAddress(project, node);
  const { isUnplayable, onError } = useUnplayable(url, retry);
  const label = shownMediaLabel(alt, kind, t);
  const isMissing = state === 'failed' || state === 'none' || isUnplayable;
  return (
    <span className="chat-media" data-media-kind={kind} data-state={isMissing ? 'failed' : state}>
      {!isMissing && kind === 'image' && (
        <button type="button" className="chat-media-frame" aria-label={label} onClick={onOpen}>
          {url && <img src={url} alt={label} onError={onError} />}
        </button>
      )}
      {!isMissing && kind === 'video' && (
        <span className="chat-media-frame">
          {/* biome-ignore lint/a11y/useMediaCaption: what was made has no captions of its own */}
          {url && <video src={url} controls playsInline preload="metadata" onError={onError} />}
        </span>
      )}
      {!isMissing && kind === 'audio' && (
        // biome-ignore lint/a11y/useMediaCaption: see above
        <audio src={url} controls preload="metadata" aria-label={label} onError={onError} />
      )}
      <button type="button" className="chat-media-name" onClick={onOpen}>
        {label}
      </button>
    </span>
  );
}

function readIdentity(source: string) {
  try {
    return resourceIdentity(source);
  } catch {
    return {};
  }
}
