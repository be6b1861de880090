// How a 3D model that is still to be made comes onto the canvas.
import { Box } from 'lucide-react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { MODEL_GENERATION_PRESET } from '../../../canvas-engine/custom-nodes/custom-node-definition.ts';
import { customNodeSnapshotFields } from '../../../canvas-engine/custom-nodes/custom-node-snapshot.ts';
import { newNodeGeometry } from '../../../canvas-engine/edits/node-factory.ts';
import type { CanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import type { MenuEntry } from '../../../ui/surfaces/menu.tsx';
import { nodeBeside } from '../../media/derived-node.ts';

/** Without a file name: it gets that of its file. */
const newModelData = () => ({
  title: MODEL_GENERATION_PRESET.name,
  status: 'missing',
  ...customNodeSnapshotFields(MODEL_GENERATION_PRESET),
});

export const modelEntry = (onAdd: (node: CanvasNode) => void): MenuEntry => ({
  id: MODEL_GENERATION_PRESET.id,
  label: MODEL_GENERATION_PRESET.name,
  icon: Box,
  actionId: 'canvas.add.model',
  onSelect: () => onAdd(newNodeGeometry('file', undefined, newModelData())),
});

/** The model is made from the picture, whose node leads to it. Answers its node. */
export function createModelFromImage(
  { editing, edits }: Pick<CanvasCards, 'editing' | 'edits'>,
  image: CanvasNode,
): string {
  const { node, edges } = nodeBeside(editing.getDocument(), image, 'file', newModelData());
  edits.addNodes([node], edges);
  return node.id;
}
