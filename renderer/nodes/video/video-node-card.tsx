/*
 * Draws the card of a film: a player, an offer to make a playable copy, or an empty place,
 * depending on what the stream of the node gives and whether the browser can play it. Once the
 * player has read the film, its size and length are taken over for the node. Tools, slots and the
 * length change the node through the same `update`, while tools and downloads share one `action`,
 * whose failure is shown below the picture. The frame gets the finished body, and functions that
 * draw the toolbar and the composer.
 */
import { Film } from 'lucide-react';
import { useCallback, useEffect, useRef } from 'react';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useFirstGlance } from '../../media/thumbnails/use-first-glance.ts';
import { UnplayableMedia, useUnplayable } from '../../media/unplayable-media.tsx';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';
import { Button } from '../../ui/controls/button.tsx';
import { GenerationComposer } from '../composer/generation-composer.tsx';
import { renderNodeFrame } from '../frame/node-frame.tsx';
import { EmptyMedia } from '../media/empty-media.tsx';
import { roundOfSlot } from '../media/media-slot-card.tsx';
import {
  removeVideoSlot,
  type SlotPatch,
  selectVideoSlot,
  storedSlots,
  videoSlotsOf,
} from '../media/media-slots.ts';
import { NodeOperationStatus } from '../media/node-operation-status.tsx';
import { splitNodeSlots } from '../media/split-slots.ts';
import { useMeasuredMedia } from '../media/use-measured-media.ts';
import { keepPlayerWhole } from '../media/whole-player.ts';
import { useToolSourceChooser } from '../toolbar/use-tool-source-chooser.ts';
import { VideoReferenceControl } from './inputs/video-reference-control.tsx';
import { subtitleLinkOf, useLinkedSubtitleTrack, useSubtitleTrackUrl } from './linked-subtitles.ts';
import { downloadVideoSlot } from './results/download-video.ts';
import { VideoSlotCard } from './results/video-slot-card.tsx';
import { useVideoToolAction } from './tools/use-video-tool-action.ts';
import { VideoNodeToolbar } from './tools/video-node-toolbar.tsx';
import { videoToolPatch } from './tools/video-tools.ts';
import '../media/media-card.css';

/**
 * In seconds. A length that differs by less isn't written again: with 12.5 stored, a player that
 * says 12.5000004 changes nothing, so that merely loading a film makes no edit.
 */
const SAME_DURATION = 0.000001;
/**
 * Taken when neither side of the film is known. Otherwise the longer side is rounded down to an
 * even number: 1081 by 608 gives 2 * floor(540.5) = 1080.
 */
const USUAL_LONG_EDGE = 1920;

/** As long as it is: only the format changes. */
const longEdgeOf = ({ width, height }: NodeData): number =>
  2 * Math.floor(Math.max(Number(width) || 0, Number(height) || 0) / 2) || USUAL_LONG_EDGE;

/** A film with its player and subtitles, and the other results it was chosen from. */
export function VideoNodeCard(props: NodeCardProps) {
  const { node } = props;
  const data = dataOf(node);
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  const { update } = useNodeEdits(node.id);
  const player = useRef<HTMLVideoElement>(null);
  const film = useProjectMediaStream(projectId, node);
  const measured = useMeasuredMedia(node);
  const { isUnplayable, refuse, onError } = useUnplayable(film.url, film.retry);
  const action = useVideoToolAction(node);
  const { slots, index: primary } = videoSlotsOf(data);
  const assetId = currentProjectMediaAssetId(node) ?? '';

  const link = subtitleLinkOf(data);
  // Without an address of the film no link is passed on, so subtitles aren't asked for before
  // there is something to show them on.
  const subtitles = useLinkedSubtitleTrack(projectId, film.url ? link : undefined);
  // False before the film has an address and again once it turns out to be unplayable. In both
  // cases no video element is drawn, and `player.current` is empty.
  const isShown = film.url !== undefined && !isUnplayable;
  // A player that comes back after a failure is another one.
  useSubtitleTrackUrl(player, isShown ? subtitles.url : undefined, link?.language);
  const { glance, style, onSeen } = useFirstGlance(projectId, node, film.url);
  // Has to run again when the player comes or goes, since the ref holds an element only while one
  // is drawn. What `keepPlayerWhole` returns is handed to React as the clean-up.
  useEffect(() => (isShown ? keepPlayerWhole(player.current) : undefined), [isShown]);

  // Made anew with the data, because the patch depends on which tool is open: with older data, a
  // second press could open the panel again instead of closing it.
  const openTool = useCallback((tool: string) => update(videoToolPatch(data, tool)), [update, data]);
  const chooser = useToolSourceChooser({
    nodeId: node.id,
    kind: 'video',
    missing: film.state === 'failed',
    available: film.url !== undefined,
    onOpenTool: openTool,
    tell: action.tell,
  });

  // Called when the player knows the film's metadata. After a refusal neither size nor length is
  // taken over. A film without pictures is refused only if the node has a width, which tells that
  // there should be some.
  const remember = ({ videoWidth, videoHeight, duration }: HTMLVideoElement) => {
    // Of a film whose pictures it can't read, a browser plays the sound.
    if (videoWidth === 0 && isFiniteNumber(data.width)) return refuse();
    measured(videoWidth, videoHeight);
    // A length that was never stored counts as 0, so that a real one is new.
    const isNew = Math.abs(duration - Number(data.duration ?? 0)) > SAME_DURATION;
    // A stream without an end has the length Infinity, and an unknown one is NaN; neither is
    // stored. A locked canvas is left unchanged by merely looking at it.
    if (!locked && Number.isFinite(duration) && duration > 0 && isNew) update({ duration });
  };
  // Doesn't reject when the download fails: the error goes to `action.tell`, which is why the
  // toolbar can drop the promise. The null beforehand tells that a new try begins.
  const download = async (chosen: string, round?: number) => {
    action.tell(null);
    try {
      await downloadVideoSlot({ projectId, canvasId, node, assetId: chosen, round });
    } catch (error) {
      action.tell(error);
    }
  };
  // A film without other results has no round to name, so a lone slot gives undefined.
  const roundOf = (index: number) => (slots.length > 1 ? roundOfSlot(slots[index]!, index) : undefined);
  // A null patch means that there is nothing to change, and `update` isn't called.
  const change = (patch: SlotPatch | null) => patch && update(patch);
  // One problem is shown at a time, and that of the last action goes before that of the subtitles.
  const problem = action.failure ?? subtitles.problem;

  // While the film has no address yet but the state isn't 'none', the stage stays blank instead of
  // claiming that the node is empty. The slots appear from the second result on.
  const body = (
    <div className="media-card" data-action-ui-id="canvas.video-node.root">
      <div className="media-card-stage" style={style}>
        {isUnplayable ? (
          <UnplayableMedia kind="video">
            <Button
              size="s"
              busy={action.isRunning}
              disabled={locked}
              actionId="canvas.video-node.make-playable"
              onClick={() => void action.run('video.resize', { longEdge: longEdgeOf(data) })}
            >
              {t('制作可播放的副本')}
            </Button>
          </UnplayableMedia>
        ) : film.url ? (
          // biome-ignore lint/a11y/useMediaCaption: its subtitles are added once they are read
          <video
            ref={player}
            src={film.url}
            controls
            preload="metadata"
            style={style}
            onError={onError}
            onLoadedData={onSeen}
            onLoadedMetadata={({ currentTarget }) => remember(currentTarget)}
          />
        ) : (
          film.state === 'none' && <EmptyMedia node={node} kind="video" />
        )}
      </div>
      {film.url && <NodeOperationStatus node={node} />}
      {problem && (
        <p className="media-card-problem" role="alert">
          {t(problem)}
        </p>
      )}
      {slots.length > 1 && (
        <div className="media-slots nodrag">
          {slots.map((slot, index) => (
            <VideoSlotCard
              key={slot.id}
              slot={slot}
              index={index}
              isPrimary={index === primary}
              duration={data.duration}
              onSelect={() => change(selectVideoSlot(slots, index))}
              onDownload={(chosen) => download(chosen, roundOf(index))}
              onSplit={() => splitNodeSlots(editing, node.id, index)}
              onRemove={() => change(removeVideoSlot(storedSlots(node.data), primary, index))}
            />
          ))}
        </div>
      )}
    </div>
  );
  // An empty title counts as none, hence `||` and not `??`.
  const title = data.title || data.clipTitle || t('视频片段');
  const hasMaterial = film.url !== undefined;
  // A first glance is enough for the card to count as filled, even before the film has its
  // address. An unplayable film doesn't count, whatever else is there.
  return renderNodeFrame(props, title, Film, body, node.type, {
    assetMissing: film.state === 'failed',
    isFilled: (hasMaterial || glance !== undefined) && !isUnplayable,
    onRetryAssetRead: film.retry,
    toolbarLabel: '视频编辑工具',
    toolbarActionId: hasMaterial ? 'canvas.video-node.toolbar' : 'canvas.video-node.empty-tools',
    // The toolbar works on the primary result: its asset, and for a download its round as well.
    renderToolbarTools: (toolbar) => (
      <VideoNodeToolbar
        node={node}
        toolbarRef={toolbar}
        film={{ assetId, url: film.url, name: title }}
        isMissing={film.state === 'failed'}
        chooser={chooser}
        player={player}
        action={action}
        onDownload={() => void download(assetId, roundOf(primary))}
      />
    ),
    hasMedium: film.state !== 'none',
    renderComposer: () => (
      <GenerationComposer
        node={node}
        kind="video"
        referenceControl={(reference, option) => (
          <VideoReferenceControl node={node} product={option?.product} reference={reference} />
        )}
      />
    ),
  });
}
