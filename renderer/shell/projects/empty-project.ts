import { isObject, listOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';

/** Whether nobody has made or said anything in it yet. */
export async function isEmptyProject(backend: LocalBackend, projectId: string): Promise<boolean> {
  const [{ document }, { canvases }, { assets }, conversations] = await Promise.all([
    backend.projectOpen({ projectId }),
    backend.projectCanvasList({ projectId }),
    backend.projectReadModels({ projectId }),
    backend.projectAgentConversations({ projectId }) as Promise<unknown>,
  ]);
  const isSpoken = listOf(conversations).some(
    (conversation) => !isObject(conversation) || listOf(conversation.messages).length > 0,
  );
  return document.nodes.length === 0 && canvases.length <= 1 && Object.keys(assets).length === 0 && !isSpoken;
}
