import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { DrawingScene } from '../../../../config/contracts/drawingAnimation.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { type CanvasCards, generationHere } from '../../../canvas-view/cards/canvas-cards.ts';
import { renderStoredMotion } from '../../../drawing/motion/save-motion-project.ts';
import { mediaActionNodePatch } from '../../../media-actions/registry/media-action-patches.ts';
import { toolFailure } from '../../media/generation-failure.ts';

const ACTION = 'video.draw-animation';

/** Makes a film of the drawing, or of the script that is all it has; it lands beside it. Absent where nothing can be made. */
export function drawingFilmOf(
  cards: Pick<CanvasCards, 'editing' | 'host'>,
  node: CanvasNode,
): ((scene: DrawingScene) => Promise<void>) | undefined {
  if (!cards.host.onGenerateMedia) return undefined;
  const { projectId, canvasId } = cards.editing;
  const backend = getLocalBackend();
  return async (scene) => {
    if (backend.offers('remoteDesktopNodeAction')) {
      // On the phone the drawing is only seen: the stored one is meant.
      const action = { projectId, canvasId, nodeId: node.id, action: 'render-stored-motion' };
      await backend.remoteDesktopNodeAction(action);
      return;
    }
    // Its editor may have saved a newer script by now.
    const stored = nodesById(cards.editing.getDocument()).get(node.id) ?? node;
    const { motionProject, narrationSource: over } = dataOf(stored);
    if (motionProject && scene.layers.length === 0) {
      await renderStoredMotion({ projectId, canvasId }, stored);
      return;
    }
    // Who has put it over a film means to see both.
    const editorSettings = { scene, ...(over && { over }) };
    const data = { ...node.data, ...mediaActionNodePatch(ACTION), editorSettings };
    try {
      await generationHere(cards)!(node.id, { ...node, data });
    } catch (error) {
      throw toolFailure(error);
    }
  };
}
