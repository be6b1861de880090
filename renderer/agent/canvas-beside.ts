// The canvas beside a conversation, for whoever has to know whose words stand there: also while its user looks at another one.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../backend/local-backend.ts';
import type { AgentPlace } from './agent-place.ts';

type Place = Pick<AgentPlace, 'projectId' | 'canvasId' | 'nodes' | 'canvasSettings'>;

export function createCanvasBeside(
  { projectId, canvasId, nodes, canvasSettings }: Place,
  backend: () => Pick<LocalBackend, 'projectOpen'>,
) {
  /** As the project had it when it was last looked at. */
  let stored: Pick<CanvasDocument, 'nodes' | 'settings'> = { nodes: [] };
  const isInSight = () => canvasSettings() !== undefined;
  return Object.freeze({
    nodes: () => (isInSight() ? nodes() : stored.nodes),
    settings: () => canvasSettings() ?? stored.settings,
    async look(): Promise<void> {
      if (!isInSight()) ({ document: stored } = await backend().projectOpen({ projectId, canvasId }));
    },
  });
}
