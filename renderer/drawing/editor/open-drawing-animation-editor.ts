// Whoever wants a drawing edited says so on the window; the editor itself is loaded with the first one.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { openedOnDesktop } from '../../backend/open-on-desktop.ts';
import type { ConnectedInputIndex } from '../../media/connected-input-index.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';

const OPEN_EVENT = 'canvas:open-drawing-animation';

/** The card that opens the editor, as far as the editor needs it. */
export interface DrawingEditorCard {
  node: CanvasNode;
  projectId: string;
  canvasId: string;
  editing: CanvasEditing;
  /** Tells the pictures of the canvas. */
  inputs: ConnectedInputIndex;
  /** Absent where no film can be made. */
  saveFilm?: (scene: DrawingScene) => Promise<void>;
}

export type DrawingEditorMode = 'edit' | 'styles';

export interface DrawingEditorRequest {
  props: DrawingEditorCard;
  scene: DrawingScene;
  mode: DrawingEditorMode;
}

export function openDrawingAnimationEditor(
  props: DrawingEditorCard,
  scene: DrawingScene,
  mode: DrawingEditorMode = 'edit',
): void {
  if (openedOnDesktop(props, props.node.id, mode)) return;
  const detail: DrawingEditorRequest = { props, scene, mode };
  window.dispatchEvent(new CustomEvent(OPEN_EVENT, { detail }));
}

export function onDrawingEditorRequest(take: (request: DrawingEditorRequest) => void): () => void {
  const listener = (event: Event) => take((event as CustomEvent<DrawingEditorRequest>).detail);
  window.addEventListener(OPEN_EVENT, listener);
  return () => window.removeEventListener(OPEN_EVENT, listener);
}
