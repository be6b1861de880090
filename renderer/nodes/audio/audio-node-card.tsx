import { AudioLines } from 'lucide-react';
import { useState } from 'react';
import { textOf } from '../../../config/contracts/json-values.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { AudioWaveform } from '../../media/audio-waveform.tsx';
import { UnplayableMedia, useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { GenerationComposer } from '../composer/generation-composer.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { EmptyMedia } from '../media/empty-media.tsx';
import { MediaActionBar } from '../media/media-action-bar.tsx';
import { NodeOperationStatus } from '../media/node-operation-status.tsx';
import '../media/media-card.css';

/** A sound: how loud it is over time, and its player. */
export function AudioNodeCard(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const sound = useProjectMediaStream(editing.projectId, node);
  const { isUnplayable, onError } = useUnplayable(sound.url);
  const [progress, setProgress] = useState(0);

  const body = (
    <div className="audio-card" data-action-ui-id="canvas.audio-node.root">
      {isUnplayable ? (
        <UnplayableMedia kind="audio" />
      ) : sound.url ? (
        <>
          <div className="audio-card-wave">
            <AudioWaveform url={sound.url} progress={progress} />
          </div>
          {/* biome-ignore lint/a11y/useMediaCaption: what is said stands in the node's text */}
          <audio
            className="nodrag"
            src={sound.url}
            controls
            preload="metadata"
            onError={onError}
            onTimeUpdate={({ currentTarget: { currentTime, duration } }) =>
              setProgress(duration > 0 ? currentTime / duration : 0)
            }
          />
          <NodeOperationStatus node={node} />
        </>
      ) : (
        sound.state === 'none' && <EmptyMedia node={node} kind="audio" />
      )}
    </div>
  );
  return renderNodeFrame(props, textOf(node.data.title) || t('音频'), AudioLines, body, node.type, {
    assetMissing: sound.state === 'failed',
    onRetryAssetRead: sound.retry,
    renderToolbarTools: () => (
      <MediaActionBar node={node} kind="audio" hasMaterial={sound.url !== undefined} />
    ),
    renderComposer: () => <GenerationComposer node={node} kind="audio" />,
  });
}
