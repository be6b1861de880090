// Which card's editor is open on a canvas. The window remembers it, so that a start finds it again.
import { forget, recall, remember } from '../../backend/stored-text.ts';

export interface CanvasPlace {
  readonly projectId: string;
  readonly canvasId: string;
}

const CHANGED = 'quillion:open-plugin-node';

const keyOf = ({ projectId, canvasId }: CanvasPlace) => `quillion.open-plugin-node:${projectId}:${canvasId}`;

export const openPluginNodeOf = (place: CanvasPlace): string | null => recall(keyOf(place));

/** Opens the card's editor; its canvas shows it when it is in sight. */
export function openPluginNode(place: CanvasPlace, nodeId: string): void {
  remember(keyOf(place), nodeId);
  announce(place);
}

export function closePluginNode(place: CanvasPlace): void {
  forget(keyOf(place));
  announce(place);
}

export function onOpenPluginNodeChanged(place: CanvasPlace, listener: () => void): () => void {
  const take = (event: Event) => {
    const { projectId, canvasId } = (event as CustomEvent<CanvasPlace>).detail;
    if (projectId === place.projectId && canvasId === place.canvasId) listener();
  };
  window.addEventListener(CHANGED, take);
  return () => window.removeEventListener(CHANGED, take);
}

function announce({ projectId, canvasId }: CanvasPlace): void {
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: { projectId, canvasId } }));
}
