/*
 * Renders the clips of one canvas as a time-ordered list, with buttons that run them all or stop
 * that run, append a continuation, and hand the made ones to the film. Shots, times and the lock
 * are derived from the canvas document, progress comes from the page's node batch under this
 * canvas's batch id, and notices come from the state of the clip runs. While a batch runs, its
 * position overrides the status stored in a clip's data. The component keeps no copy of these, so
 * a change in one of the sources is what moves the list on.
 */
import { Plus, Scissors } from 'lucide-react';
import { useCallback } from 'react';
import { useStore } from 'zustand';
import { currentProjectMediaAssetId } from '../../config/canvas-model/kinds/media-references.ts';
import { shownNodeTitle } from '../../config/canvas-model/kinds/shown-title.ts';
import { appendContinuationClip } from '../../config/canvas-model/story/continuation-clip.ts';
import { buildStoryTimelineProjection } from '../../config/canvas-model/story/story-timeline.ts';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import { useFromCanvas } from '../canvas-view/cards/use-canvas-document.ts';
import { addToClip } from '../canvas-view/tools/add-to-clip.ts';
import { useTranslate } from '../i18n/language.tsx';
import { type NodeBatch, pageNodeBatches } from '../media-generation/batches/node-batches.ts';
import { useNodeBatch } from '../media-generation/batches/use-node-batch.ts';
import { clipsByTime } from '../media-generation/clips/clip-order.ts';
import type { CanvasStore } from '../model/canvas-store.ts';
import { Button } from '../ui/controls/button.tsx';
import { type ClipRuns, shotBatchId } from './clip-runs.ts';
import './shot-list.css';

/**
 * Labels for both stored and batch statuses. A status without an entry shows an empty label,
 * though the row's data-status still carries the raw value.
 */
const STATES: Readonly<Record<string, string>> = {
  queued: '排队中',
  generating: '进行中',
  completed: '已完成',
  ready: '已完成',
  failed: '失败',
  error: '失败',
  recoverable_error: '任务待处理',
  status_unknown: '状态未知',
};

export const hasShots = ({ nodes }: CanvasDocument): boolean => nodes.some(({ type }) => type === 'clip');

/** The clips of a canvas in the order of their time, to be made all at once. */
export function ShotList({
  canvas,
  clips,
  onShow,
  onShowCanvas,
}: {
  canvas: CanvasStore;
  clips: ClipRuns;
  onShow: (nodeId: string) => void;
  /** There the film appears. */
  onShowCanvas: () => void;
}) {
  const t = useTranslate();
  const shots = useFromCanvas(canvas, useCallback(clipsByTime, []));
  const times = useFromCanvas(canvas, timesOf);
  // Filtering keeps the order of the shots, so the film receives the clips in time order. Clips
  // without a current asset id are left out, and an empty result disables the film button.
  const made = shots.filter(currentProjectMediaAssetId).map(({ id }) => id);
  const isLocked = useFromCanvas(canvas, ({ canvasLocked }) => canvasLocked === true);
  // The notice state belongs to the clip runs, which outlive a single canvas. That is why the
  // notice is compared with this canvas store before it is shown.
  const { notice } = useStore(clips.state);
  // The same id finds the running batch and stops it, so both must come from this one value.
  const id = shotBatchId(canvas);
  const batch = useNodeBatch(id);
  return (
    <section className="shot-list" aria-label={t('全部镜头')}>
      {batch ? (
        <Button
          disabled={batch.isStopping}
          actionId="shell.shots.stop"
          onClick={() => pageNodeBatches.stopNodeBatch(id)}
        >
          {t('正在生成 {at}/{count} · 停止', { at: batch.done + 1, count: batch.nodeIds.length })}
        </Button>
      ) : (
        <Button
          look="primary"
          actionId="shell.shots.generate-all"
          onClick={() => void clips.handleRunAllPipeline()}
        >
          {t('生成全部镜头')}
        </Button>
      )}
      <Button
        icon={Plus}
        disabled={isLocked}
        actionId="shell.shots.continue"
        onClick={() =>
          canvas.updateCanvas(appendContinuationClip, {
            action: 'canvas.clip.continue',
            summary: '接续最后一个镜头',
          })
        }
      >
        {t('接续最后一个镜头')}
      </Button>
      <Button
        icon={Scissors}
        disabled={isLocked || made.length === 0}
        actionId="shell.shots.to-film"
        onClick={() => {
          onShowCanvas();
          addToClip(...made);
        }}
      >
        {t('全部放进剪辑台')}
      </Button>
      {notice?.canvas === canvas && (
        <p role="alert" className="ui-message">
          {t(notice.reason)}
        </p>
      )}
      {notice?.canvas === canvas && notice.reason.code === 'clip_models_required' && shots[0] && (
        <Button actionId="shell.shots.choose-model" onClick={() => onShow(shots[0]!.id)}>
          {t('选择模型')}
        </Button>
      )}
      <ol>
        {shots.map((shot) => {
          const { title, clipTitle, status: stored = '' } = dataOf(shot);
          // The batch goes first: a clip that stored "failed" earlier reads "queued" while it
          // waits for its turn. Without a batch, or when the batch has nothing to say of the clip,
          // the stored status stands.
          const status = (batch && stateInBatch(batch, shot.id)) ?? stored;
          return (
            <li key={shot.id}>
              <button type="button" data-status={status} onClick={() => onShow(shot.id)}>
                <time>{times.get(shot.id)}</time>
                <span>{shownNodeTitle(title || clipTitle || '视频片段', 'clip', t)}</span>
                <small>{t(STATES[status] ?? '')}</small>
              </button>
            </li>
          );
        })}
      </ol>
    </section>
  );
}

/** What became of it in an earlier run says nothing while it is made or waits for that. */
function stateInBatch({ nodeIds, done, isStopping }: NodeBatch, id: string): string | undefined {
  // The count of done nodes is also the index of the one being made. With nodeIds a, b, c and done
  // 1, b is generating, c is queued and a falls back to its stored status. A clip outside the
  // batch has index -1 and matches neither test; once the batch is stopping, c no longer counts as
  // queued.
  const at = nodeIds.indexOf(id);
  if (at === done) return 'generating';
  return at > done && !isStopping ? 'queued' : undefined;
}

/**
 * Keyed by node id for the rows. A clip that the timeline projection leaves out has no entry, and
 * its time stays blank.
 */
const timesOf = (document: CanvasDocument): ReadonlyMap<string, string> =>
  new Map(
    buildStoryTimelineProjection(document).items.map(({ nodeId, startSec, endSec }) => [
      nodeId,
      `${clock(startSec)}–${clock(endSec)}`,
    ]),
  );

/**
 * Rounding comes before the split into minutes and seconds, so 59.6 becomes 1:00 and not 0:60.
 * Negative times show as 0:00, and there is no hour part: 3600 gives 60:00.
 */
function clock(time: number): string {
  const seconds = Math.max(0, Math.round(time));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
