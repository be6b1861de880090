/*
 * Lists the clips of one canvas in time order and lets one button have them all made. The rows
 * come from the canvas document, while progress and the reason of a failure come from the store in
 * ClipRuns. A click only sets the run going: its outcome returns through that store and through
 * the data of the clips.
 */
import { useCallback } from 'react';
import { useStore } from 'zustand';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useFromCanvas } from '../../canvas-view/cards/use-canvas-document.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { clipsByTime } from '../../media-generation/clips/clip-order.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { Button } from '../../ui/controls/button.tsx';
import type { ClipRuns } from './clip-runs.ts';
import './shot-list.css';

/**
 * Several statuses share one text, and a status that is missing here shows as an empty one.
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
}: {
  canvas: CanvasStore;
  clips: ClipRuns;
  onShow: (nodeId: string) => void;
}) {
  const t = useTranslate();
  const shots = useFromCanvas(canvas, useCallback(clipsByTime, []));
  const { pipelineCanvas, comfyConfigNotice } = useStore(clips.state);
  // Compared by identity, so a reopened project, being another canvas, doesn't show as busy; its
  // button still stays disabled until the earlier run ends.
  const isRunning = pipelineCanvas === canvas;
  return (
    <section className="shot-list" aria-label={t('全部镜头')}>
      <Button
        look="primary"
        busy={isRunning}
        disabled={pipelineCanvas !== null}
        actionId="shell.shots.generate-all"
        onClick={() => void clips.handleRunAllPipeline()}
      >
        {t(isRunning ? '正在生成镜头' : '生成全部镜头')}
      </Button>
      {comfyConfigNotice?.canvas === canvas && <p role="alert">{t(comfyConfigNotice.reason)}</p>}
      <ol>
        {shots.map((shot) => {
          const { status = '', title, clipTitle } = dataOf(shot);
          return (
            <li key={shot.id}>
              <button type="button" data-status={status} onClick={() => onShow(shot.id)}>
                <time>{timesOf(shot)}</time>
                <span>{title || clipTitle || t('视频片段')}</span>
                <small>{t(STATES[status] ?? '')}</small>
              </button>
            </li>
          );
        })}
      </ol>
    </section>
  );
}

function timesOf(shot: CanvasNode): string {
  const { startTime, endTime, duration } = dataOf(shot);
  const at = (value: unknown) => {
    // Rounds before minutes are split off, so 59.7 becomes 1:00 and not 0:60. Missing, unreadable
    // and negative values become 0.
    const seconds = Math.max(0, Math.round(Number(value) || 0));
    return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
  };
  // Without an endTime the end is start plus duration: 58 and 7.6 give 65.6, shown as 0:58–1:06.
  return `${at(startTime)}–${at(endTime ?? Number(startTime) + Number(duration ?? 0))}`;
}
