/*
 * Shows a toast for each completion notice that arrives while the hook is mounted. The toast names
 * the node if it is on the shown canvas, and otherwise goes by the kind of the notice. It offers
 * the way to the node unless the whole card is in sight, which is reckoned from the document and
 * the viewport. The subscription is made once and reaches the current callbacks through a ref.
 */
import { useEffect, useRef } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import {
  canvasModeOf,
  isCollapsedGroup,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { canvasToScreenPoint } from '../../model/viewport/viewport-math.ts';
import { canvasInsets, readCanvasViewportSnapshot } from '../../model/viewport/viewport-registry.ts';
import { installCompletionAudioUnlock, onCompletionNotice } from '../../settings/completion-notices.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { readCompletionPreferences } from '../../ui/notices/task-completion.ts';
import { showToast } from '../../ui/notices/toasts.ts';

const LABELS: Readonly<Record<string, string>> = {
  agent: 'Agent 任务已完成',
  media: '媒体任务已完成',
  test: '完成通知测试',
};

/** Whoever looks at the result needs no way there. From far away a card is only drawn, so its place is reckoned. */
function isInSight(projectId: string, nodeId: string, shown: CanvasDocument): boolean {
  const nodes = nodesById(shown);
  const node = nodes.get(nodeId);
  const group = nodes.get(node?.parentId ?? '');
  const view = readCanvasViewportSnapshot(projectId)?.viewport;
  const canvas = document.getElementById('canvas-viewport');
  // Whatever can't be reckoned counts as out of sight, so the toast then offers the way there.
  // That covers a node of another canvas, a missing viewport, and a card inside a collapsed group.
  if (!node || !view || !canvas || (group && isCollapsedGroup(group))) return false;
  const mode = canvasModeOf(shown);
  const { x, y } = nodePosition(node, mode);
  const { width, height } = nodeBoxSize(node, mode);
  const from = canvasToScreenPoint(x, y, view);
  const to = canvasToScreenPoint(x + width, y + height, view);
  const { clientWidth, clientHeight } = canvas;
  // What lies under the controls isn't seen.
  const lowest = clientHeight - canvasInsets(canvas).bottom;
  // The whole card has to fit: on a canvas 1000 wide, a card reaching from 900 to 1100 on the
  // screen isn't in sight.
  return from.x >= 0 && to.x <= clientWidth && from.y >= 0 && to.y <= lowest;
}

/** While the window is in front, the page itself tells of finished tasks, and leads to what came of them. */
export function useCompletionNotices(
  goToNode: (place: { projectId: string; canvasId: string; nodeId: string }) => void,
  shownCanvas: () => CanvasDocument,
): void {
  const t = useTranslate();
  const newest = useRef({ goToNode, shownCanvas, t });
  // Written at each render, because the effect below runs only once and would otherwise keep the
  // first callbacks and the first language.
  newest.current = { goToNode, shownCanvas, t };
  useEffect(() => {
    const stops = [
      onCompletionNotice(({ kind, projectId, result }) => {
        // The toast gets this function only when there is a result, which is what the assertion
        // rests on.
        const run = () => newest.current.goToNode({ projectId, ...result! });
        const { t: say } = newest.current;
        const shown = newest.current.shownCanvas();
        const node = result && nodesById(shown).get(result.nodeId);
        const name = node && shownNodeTitle(nodeDisplayTitle(node), node.type, say);
        showToast(name ? say('“{name}”已完成', { name }) : (LABELS[kind] ?? '完成通知测试'), {
          tone: 'success',
          ...(result && !isInSight(projectId, result.nodeId, shown) && { action: { label: '查看', run } }),
        });
      }),
      installCompletionAudioUnlock(() => readCompletionPreferences(readApplicationSettings({})).sound),
    ];
    // Both the subscription and the audio unlock are undone on unmount, so a remount doesn't show
    // each toast twice.
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
