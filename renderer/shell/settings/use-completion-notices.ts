/*
 * Subscribes to completion notices for as long as the component is mounted and shows each as a
 * toast. A notice with a result also gets a button to its node, unless that card is already fully
 * visible in the canvas viewport.
 */
import { useEffect, useRef } from 'react';
import { installCompletionAudioUnlock, onCompletionNotice } from '../../settings/completion-notices.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { readCompletionPreferences } from '../../ui/notices/task-completion.ts';
import { showToast } from '../../ui/notices/toasts.ts';

const LABELS: Readonly<Record<string, string>> = {
  agent: 'Agent 任务已完成',
  media: '媒体任务已完成',
  test: '完成通知测试',
};

/** Whoever looks at the result needs no way there. */
function isInSight(nodeId: string): boolean {
  // The id is escaped because a quote or backslash in it would break the selector.
  const card = document.querySelector(`[data-node-id="${CSS.escape(nodeId)}"]`)?.getBoundingClientRect();
  const area = document.getElementById('canvas-viewport')?.getBoundingClientRect();
  // A card that isn't in the page counts as out of sight, so the button is offered.
  if (!card || !area) return false;
  // The whole card must fit: one that sticks out by a pixel on either side is not in sight.
  const isAcross = card.left >= area.left && card.right <= area.right;
  return isAcross && card.top >= area.top && card.bottom <= area.bottom;
}

/** While the window is in front, the page itself tells of finished tasks, and leads to what came of them. */
export function useCompletionNotices(
  goToNode: (place: { projectId: string; canvasId: string; nodeId: string }) => void,
): void {
  // The effect subscribes once, so it reads the callback through this ref and calls the latest one
  // without subscribing again.
  const newest = useRef(goToNode);
  newest.current = goToNode;
  useEffect(() => {
    const stops = [
      onCompletionNotice(({ kind, projectId, result }) => {
        const run = () => newest.current({ projectId, ...result! });
        showToast(LABELS[kind] ?? '完成通知测试', {
          tone: 'success',
          ...(result && !isInSight(result.nodeId) && { action: { label: '查看', run } }),
        });
      }),
      installCompletionAudioUnlock(() => readCompletionPreferences(readApplicationSettings({})).sound),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
