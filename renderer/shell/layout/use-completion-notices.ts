import { useEffect, useRef } from 'react';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { canvasInsets } from '../../model/viewport/viewport-registry.ts';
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
  const card = document.querySelector(`[data-node-id="${CSS.escape(nodeId)}"]`)?.getBoundingClientRect();
  const canvas = document.getElementById('canvas-viewport');
  if (!card || !canvas) return false;
  const area = canvas.getBoundingClientRect();
  const isAcross = card.left >= area.left && card.right <= area.right;
  // What lies under the controls isn't seen.
  return isAcross && card.top >= area.top && card.bottom <= area.bottom - canvasInsets(canvas).bottom;
}

/** While the window is in front, the page itself tells of finished tasks, and leads to what came of them. */
export function useCompletionNotices(
  goToNode: (place: { projectId: string; canvasId: string; nodeId: string }) => void,
  nodeOf: (nodeId: string) => CanvasNode | undefined,
): void {
  const t = useTranslate();
  const newest = useRef({ goToNode, nodeOf, t });
  newest.current = { goToNode, nodeOf, t };
  useEffect(() => {
    const stops = [
      onCompletionNotice(({ kind, projectId, result }) => {
        const run = () => newest.current.goToNode({ projectId, ...result! });
        const { t: say } = newest.current;
        const node = result && newest.current.nodeOf(result.nodeId);
        const name = node && shownNodeTitle(nodeDisplayTitle(node), node.type, say);
        showToast(name ? say('“{name}”已完成', { name }) : (LABELS[kind] ?? '完成通知测试'), {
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
