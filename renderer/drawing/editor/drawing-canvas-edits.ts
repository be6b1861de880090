// How an edited drawing gets back into its node.
import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';

export interface StoredDrawing {
  canvasId: string;
  nodeId: string;
  scene: DrawingScene;
  /** Tells the edits of one editor apart: each is a step of the history, however fast they follow each other. */
  edit: number;
}

/** False where it may not be written, or says nothing new. */
export function storeDrawing(
  editing: CanvasEditing,
  { canvasId, nodeId, scene, edit }: StoredDrawing,
): boolean {
  // A copy of the canvas has nodes of the same names.
  if (editing.canvasId !== canvasId) return false;
  return editing.updateCanvas(
    (before) => (before.canvasLocked ? before : withNodeData(before, nodeId, { drawingScene: scene })),
    { action: 'canvas.drawing.edit', summary: '编辑绘图动画', payload: { nodeId, edit } },
  );
}
