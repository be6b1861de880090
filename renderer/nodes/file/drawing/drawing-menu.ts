// What the add menu offers for drawings.
import { PenLine } from 'lucide-react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  DRAWING_ANIMATION_PRESET,
  defaultDrawingScene,
} from '../../../../config/contracts/drawingAnimation.ts';
import { customNodeSnapshotFields } from '../../../canvas-engine/custom-nodes/custom-node-snapshot.ts';
import { newNodeGeometry } from '../../../canvas-engine/edits/node-factory.ts';
import type { MenuEntry } from '../../../ui/surfaces/menu.tsx';

/**
 * Adds the node as soon as it is selected, with no question in between.
 */
export const drawingEntry = (onAdd: (node: CanvasNode) => void): MenuEntry => ({
  id: DRAWING_ANIMATION_PRESET.id,
  label: DRAWING_ANIMATION_PRESET.name,
  icon: PenLine,
  actionId: 'canvas.add.drawing-animation',
  onSelect() {
    const title = DRAWING_ANIMATION_PRESET.name;
    const fields = customNodeSnapshotFields(DRAWING_ANIMATION_PRESET);
    // The order of the spread matters: preset fields come after the title and could replace it,
    // while the scene comes last and can't be replaced by them. The scene is asked for at each
    // selection, not once for the menu.
    onAdd(newNodeGeometry('file', undefined, { title, ...fields, drawingScene: defaultDrawingScene() }));
  },
});
