import { isObject, listOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';

/** Whether nobody has made or said anything in it yet. */
export async function isEmptyProject(backend: LocalBackend, projectId: string): Promise<boolean> {
  // Before anything else is asked of it: one that only came into being by being used has no canvas until then.
  const { document } = await backend.projectOpen({ projectId });
  const [{ canvases }, { assets }, conversations] = await Promise.all([
    backend.projectCanvasList({ projectId }),
    backend.projectReadModels({ projectId }),
    backend.projectAgentConversations({ projectId }) as Promise<unknown>,
  ]);
  const isSpoken = listOf(conversations).some(
    (conversation) => !isObject(conversation) || listOf(conversation.messages).length > 0,
  );
  return document.nodes.length === 0 && canvases.length <= 1 && Object.keys(assets).length === 0 && !isSpoken;
}
