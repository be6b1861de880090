import { Film } from 'lucide-react';
import { isFiniteNumber, textOf } from '../../../config/contracts/json-values.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { UnplayableMedia, useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { GenerationComposer } from '../composer/generation-composer.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { EmptyMedia } from '../media/empty-media.tsx';
import { MediaActionBar } from '../media/media-action-bar.tsx';
import { removeVideoSlot, selectVideoSlot, videoSlotsOf } from '../media/media-slots.ts';
import { NodeOperationStatus } from '../media/node-operation-status.tsx';
import { ResultSlots } from '../media/result-slots.tsx';
import { splitNodeSlots } from '../media/split-slots.ts';
import { useMeasuredMedia } from '../media/use-measured-media.ts';
import '../media/media-card.css';

/** A film with its player, and the other results it was chosen from. */
export function VideoNodeCard(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const film = useProjectMediaStream(editing.projectId, node);
  const measured = useMeasuredMedia(node);
  const { isUnplayable, refuse, onError } = useUnplayable(film.url);
  const { slots, index: primary } = videoSlotsOf(node.data);
  const change = (patch: Record<string, unknown> | null) => patch && update(patch);

  const body = (
    <div className="media-card" data-action-ui-id="canvas.video-node.root">
      <div className="media-card-stage">
        {isUnplayable ? (
          <UnplayableMedia kind="video" />
        ) : film.url ? (
          // biome-ignore lint/a11y/useMediaCaption: the film carries its own subtitles
          <video
            className="nodrag"
            src={film.url}
            controls
            preload="metadata"
            onError={onError}
            onLoadedMetadata={({ currentTarget: { videoWidth, videoHeight } }) =>
              // Of a film whose pictures it can't read, a browser plays the sound.
              videoWidth === 0 && isFiniteNumber(node.data.width)
                ? refuse()
                : measured(videoWidth, videoHeight)
            }
          />
        ) : (
          film.state === 'none' && <EmptyMedia node={node} kind="video" />
        )}
      </div>
      {film.url && <NodeOperationStatus node={node} />}
      {slots.length > 1 && (
        <ResultSlots
          kind="video"
          slots={slots}
          primary={primary}
          onSelect={(index) => change(selectVideoSlot(slots, index))}
          onRemove={(index) => change(removeVideoSlot(slots, primary, index))}
          onSplit={(index) => splitNodeSlots(editing, node.id, index)}
        />
      )}
    </div>
  );
  const title = textOf(node.data.title) || textOf(node.data.clipTitle) || t('视频片段');
  return renderNodeFrame(props, title, Film, body, node.type, {
    assetMissing: film.state === 'failed',
    onRetryAssetRead: film.retry,
    renderToolbarTools: () => (
      <MediaActionBar node={node} kind="video" hasMaterial={film.url !== undefined} />
    ),
    renderComposer: () => <GenerationComposer node={node} kind="video" />,
  });
}
