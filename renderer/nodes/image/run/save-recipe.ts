// Keeps with a node what its last tool was run with.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failureOf, thrown } from '../../../../config/contracts/failure.ts';
import { equalJson, withoutAbsent } from '../../../../config/contracts/json-values.ts';
import {
  dataOf,
  type NodeData,
  readNodeData,
  type Stored,
} from '../../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend, type LocalBackend } from '../../../backend/local-backend.ts';
import type { CanvasEditing } from '../../../model/canvas-editing.ts';

export interface RecipeStore {
  /** Of the node's canvas. */
  backend: LocalBackend | undefined;
  projectId: string;
  /** This window's own edit: its answer is no news. */
  storing<Answer extends object>(work: () => Promise<Answer>): Promise<Answer>;
}

const ATTEMPTS = 4;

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

/** To be taken when the run begins: the user may be on another canvas when it ends. */
export function recipeStoreOf({ projectId, canvasId, storing }: CanvasEditing): RecipeStore {
  return { backend: getLocalBackend({ projectId, canvasId }), projectId, storing };
}

/** Leaves alone what has overtaken the run: a card that was out of sight knows of none, and opens another tool. */
export async function saveImageToolRecipe(
  { backend, projectId, storing }: RecipeStore,
  nodeId: string,
  recipe: Stored<NodeData>,
  atStart: NodeData,
): Promise<void> {
  const { projectOpen, projectCanonicalPatch } = backend ?? {};
  if (!projectOpen || !projectCanonicalPatch) throw new Error('MEDIA_IMAGE_RECIPE_SAVE_FAILED');
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const { document, revision } = await projectOpen({ projectId });
    const index = document.nodes.findIndex(({ id }) => id === nodeId);
    const node: CanvasNode | undefined = document.nodes[index];
    if (!node) throw new Error('MEDIA_SOURCE_NODE_NOT_FOUND');
    if (isOvertaken(dataOf(node), readNodeData(recipe), atStart)) return;
    const answer = await storing(() =>
      projectCanonicalPatch({
        projectId,
        expectedRevision: revision,
        action: 'media.image.recipe',
        patch: [
          {
            op: 'replace',
            path: `/nodes/${index}/data`,
            value: withoutAbsent({ ...node.data, ...recipe }),
          },
        ],
        summary: node.type === 'image' ? '保存图片工具配方' : '保存视频工具配方',
        payload: { nodeId },
      }),
    );
    if (answer.ok) return;
    const { code } = failureOf(answer);
    if (code !== 'revision_conflict')
      throw code ? thrown(answer) : new Error('MEDIA_IMAGE_RECIPE_SAVE_FAILED');
  }
  throw new Error('MEDIA_IMAGE_RECIPE_SAVE_CONFLICT');
}
