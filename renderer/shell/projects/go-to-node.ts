/*
 * Compares the open canvas with the node's place, has the right canvas opened if they differ, and
 * then asks the viewport to focus on the node.
 */
import { requestCanvasFocus } from '../../model/viewport/viewport-registry.ts';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import type { Workspace } from '../workspace.ts';

export interface NodePlace {
  projectId: string;
  canvasId: string;
  nodeId: string;
}

/** Brings a node into view, on whichever canvas it stands. */
export async function goToNode(
  { open }: Pick<Workspace, 'open'>,
  { handleOpenCanvas }: Pick<SidebarOperations, 'handleOpenCanvas'>,
  { projectId, canvasId, nodeId }: NodePlace,
): Promise<void> {
  const { canvas } = open.getState();
  const isShown = canvas.projectId === projectId && canvas.canvasId === canvasId;
  // If `handleOpenCanvas` gives a falsy answer, no focus is requested.
  if (isShown || (await handleOpenCanvas({ projectId }, canvasId))) requestCanvasFocus(projectId, [nodeId]);
}
