// Keeps with a node what its last tool was run with.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failureOf, thrown } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../../config/contracts/local-backend-api.ts';

export interface RecipeStore {
  /** Of the node's canvas. */
  backend: Pick<LocalBackend, 'projectOpen' | 'projectCanonicalPatch'> | undefined;
  projectId: string;
  /** This window's own edit: its answer is no news. */
  storing<Answer extends object>(work: () => Promise<Answer>): Promise<Answer>;
}

const ATTEMPTS = 4;

/** Leaves alone the settings that somebody has changed since the run began, and another tool that is open by now. */
export async function saveImageToolRecipe(
  { backend, projectId, storing }: RecipeStore,
  nodeId: string,
  recipe: JsonObject,
  atStart: CanvasNode['data'],
): Promise<void> {
  const { projectOpen, projectCanonicalPatch } = backend ?? {};
  if (!projectOpen || !projectCanonicalPatch) throw new Error('MEDIA_IMAGE_RECIPE_SAVE_FAILED');
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const { document, revision } = await projectOpen({ projectId });
    const index = document.nodes.findIndex(({ id }) => id === nodeId);
    const node: CanvasNode | undefined = document.nodes[index];
    if (!node) throw new Error('MEDIA_SOURCE_NODE_NOT_FOUND');
    const stored = objectOf(node.data.editorSettings);
    // What the page holds as absent isn't stored at all.
    const isStored = (settings: unknown) => equalJson(stored, withoutAbsent(objectOf(settings)));
    if (!isStored(atStart.editorSettings) && !isStored(recipe.editorSettings)) return;
    const { editorTool } = node.data;
    if (editorTool && editorTool !== atStart.editorTool) return;
    const answer = await storing(() =>
      projectCanonicalPatch({
        ...{ projectId, expectedRevision: revision, action: 'media.image.recipe' },
        patch: [
          {
            op: 'replace',
            path: `/nodes/${index}/data`,
            value: withoutAbsent({ ...node.data, ...recipe }),
          },
        ],
        ...{ summary: '保存图片工具配方', payload: { nodeId } },
      }),
    );
    if (answer.ok) return;
    const { code } = failureOf(answer);
    if (code !== 'revision_conflict')
      throw code ? thrown(answer) : new Error('MEDIA_IMAGE_RECIPE_SAVE_FAILED');
  }
  throw new Error('MEDIA_IMAGE_RECIPE_SAVE_CONFLICT');
}
