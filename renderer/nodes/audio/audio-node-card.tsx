/*
 * Draws the card of an audio node and decides from its media stream what to show: waveform and
 * player, an empty state with ways to begin, or a notice that the sound can't be played. The same
 * stream tells the surrounding frame whether the asset is missing and how to retry. Toolbar and
 * empty state open the dialogs through one opened value, so at most one of the three is open.
 */
import { AudioLines } from 'lucide-react';
import { useState } from 'react';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { AudioWaveform } from '../../media/audio-waveform.tsx';
import { UnplayableMedia, useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { NodeOperationStatus } from '../media/node-operation-status.tsx';
import { keepPlayerWhole } from '../media/whole-player.ts';
import { AudioClipDialog } from './audio-clip-dialog.tsx';
import { AudioCreationDialog } from './audio-creation-dialog.tsx';
import { AudioGeneration } from './audio-generation.tsx';
import { AudioTools } from './audio-tools.tsx';
import { EmptySound } from './empty-sound.tsx';
import { AudioSoundLibraryDialog } from './sound-library-dialog.tsx';
import { useAudioSubmit } from './use-audio-submit.ts';
import '../media/media-card.css';

type Opened = 'clip' | 'effect' | 'library';

/** A sound: how loud it is over time, its player, and what makes or changes it. */
export function AudioNodeCard(props: NodeCardProps) {
  const { node } = props;
  const t = useTranslate();
  const { editing } = useCanvasCards();
  const sound = useProjectMediaStream(editing.projectId, node);
  const { isUnplayable, onError } = useUnplayable(sound.url, sound.retry);
  // Held by the card rather than by the toolbar, so that a failure of work started there can be
  // shown in the card's body.
  const submission = useAudioSubmit(node.id);
  // The played share from 0 to 1: 15 seconds of 60 give 0.25. Before the duration is known it is
  // NaN, which fails the comparison with 0, so the waveform gets 0.
  const [progress, setProgress] = useState(0);
  const [opened, setOpened] = useState<Opened | null>(null);
  // Makes the props the three dialogs share. They stay mounted while closed, which is why
  // AudioCreationDialog still has its drafts when opened again. If the effect dialog closes late
  // while the clip dialog is open, the comparison leaves the clip dialog alone.
  const dialog = (which: Opened) => ({
    node,
    open: opened === which,
    // One that was left while it worked closes itself late, when another may be open.
    onClose: () => setOpened((now) => (now === which ? null : now)),
  });

  // Without a url the empty state appears only for the state none. In other states the middle
  // stays blank, so a sound that exists but isn't readable yet isn't mistaken for a missing one.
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
            ref={keepPlayerWhole}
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
        sound.state === 'none' && (
          <EmptySound
            node={node}
            onCreateEffect={() => setOpened('effect')}
            onOpenLibrary={() => setOpened('library')}
          />
        )
      )}
      {submission.failure && (
        <p className="audio-card-problem" role="alert">
          {t(submission.failure)}
        </p>
      )}
      <AudioClipDialog {...dialog('clip')} url={sound.url} />
      <AudioCreationDialog {...dialog('effect')} />
      <AudioSoundLibraryDialog {...dialog('library')} />
    </div>
  );
  // An empty title falls back to the translated kind as well, because of ||. The frame gets
  // hasMedium for each state but none, so a failed read still counts as a node with a sound.
  return renderNodeFrame(props, dataOf(node).title || t('音频'), AudioLines, body, node.type, {
    assetMissing: sound.state === 'failed',
    onRetryAssetRead: sound.retry,
    toolbarLabel: '音频编辑工具',
    toolbarActionId: 'canvas.audio-node.toolbar',
    // Called by the frame with the toolbar's ref. Unlike hasMedium, hasMaterial needs a url, so it
    // is false after a read that yielded none.
    renderToolbarTools: (toolbarRef) => (
      <AudioTools
        node={node}
        hasMaterial={sound.url !== undefined}
        toolbarRef={toolbarRef}
        submission={submission}
        onClip={() => setOpened('clip')}
        onCreateEffect={() => setOpened('effect')}
      />
    ),
    hasMedium: sound.state !== 'none',
    renderComposer: () => <AudioGeneration node={node} />,
  });
}
