import { equalJson, type JsonObject } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { type NodeDraft, useNodeDraft } from '../frame/use-node-draft.ts';

/** The settings of a node's tools: panels see each step of a slider, the node keeps them as one undo step. */
export function useToolSettings(node: ProjectedNode): NodeDraft<JsonObject> {
  const { projectId } = useCanvasCards().editing;
  const { update } = useNodeEdits(node.id);
  return useNodeDraft({
    projectId,
    stored: dataOf(node).editorSettings ?? {},
    save: (editorSettings) => update({ editorSettings }),
    label: '工具设置',
    isSame: equalJson,
  });
}
