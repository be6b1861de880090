// Keeps with a node what its last tool was run with.
import { nodesById, withNode } from '../../../config/canvas-model/document/document-index.ts';
import { TOOL_SETTINGS_KEPT } from '../../../config/contracts/audit-actions.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { renamed, thrown } from '../../../config/contracts/failure.ts';
import { equalJson, withoutAbsent } from '../../../config/contracts/json-values.ts';
import {
  dataOf,
  type NodeData,
  readNodeData,
  type Stored,
} from '../../../config/contracts/node-data/node-data.ts';
import { editStoredCanvas, type StoredPlace } from '../../model/saving/edit-stored-canvas.ts';

/** Somebody has changed the settings since the run began, or has another tool open by now. */
function isOvertaken(now: NodeData, recipe: NodeData, atStart: NodeData): boolean {
  // What the page holds as absent isn't stored at all.
  const settingsOf = ({ editorSettings = {} }: NodeData) => withoutAbsent(editorSettings);
  const isStored = (data: NodeData) => equalJson(settingsOf(now), settingsOf(data));
  const { editorTool } = now;
  return (
    (!isStored(atStart) && !isStored(recipe)) || Boolean(editorTool && editorTool !== atStart.editorTool)
  );
}

/** Leaves alone what has overtaken the run: a card that was out of sight knows of none, and opens another tool. */
export async function saveToolRecipe(
  place: StoredPlace,
  { id: nodeId, type }: Pick<CanvasNode, 'id' | 'type'>,
  recipe: Stored<NodeData>,
  atStart: NodeData,
): Promise<void> {
  await editStoredCanvas(
    place,
    (document) => {
      const node = nodesById(document).get(nodeId);
      if (!node) throw new Error('MEDIA_SOURCE_NODE_NOT_FOUND');
      if (isOvertaken(dataOf(node), readNodeData(recipe), atStart)) return document;
      const { imageActionProducts } = readNodeData(recipe);
      const products = imageActionProducts && {
        // Another tool may have kept its own meanwhile.
        imageActionProducts: { ...dataOf(node).imageActionProducts, ...imageActionProducts },
      };
      return withNode(document, node, {
        ...node,
        data: withoutAbsent({ ...node.data, ...recipe, ...products }),
      });
    },
    {
      action: TOOL_SETTINGS_KEPT,
      summary: type === 'image' ? '保存图片工具配方' : '保存视频工具配方',
      payload: { nodeId },
    },
  ).catch((error) => {
    throw thrown(renamed(error, { revision_conflict: 'MEDIA_IMAGE_RECIPE_SAVE_CONFLICT' }));
  });
}
