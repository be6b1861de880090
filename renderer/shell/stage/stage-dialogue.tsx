/*
 * Places the audio dialogue workspace above the open canvas and feeds it that canvas's document,
 * model options and connected media. After a save, the group is only selected if its box overlaps
 * the visible part of the canvas; otherwise onShow is called. The test uses the saved document
 * that comes with the group id, not the one of the last render.
 */
import { useCallback } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { rectsOverlap } from '../../../config/canvas-model/geometry/derived-placement.ts';
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { useCanvasDocument } from '../../canvas-view/cards/use-canvas-document.ts';
import { AudioDialogueWorkspaceHost } from '../../dialogue/workspace/audio-dialogue-door.tsx';
import { collectConnectedMediaInputs } from '../../media/connected-media-inputs.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { shownViewport } from '../../model/viewport/canvas-camera.ts';
import { visibleCanvasBox } from '../../model/viewport/viewport-math.ts';
import { useGenerationModelOptions } from '../../model-routes/use-generation-model-options.ts';

export interface StageDialogueProps {
  canvas: CanvasStore;
  /** Selects the nodes and brings them into view. */
  onShow: (nodeIds: readonly string[]) => void;
}

/** Dialogues of the open canvas are edited above it. */
export function StageDialogue({ canvas, onShow }: StageDialogueProps) {
  const document = useCanvasDocument(canvas);
  const { generationModelOptions } = useGenerationModelOptions(document.settings ?? NO_SETTINGS);
  // A group that found no room where its node was may lie out of sight.
  const show = useCallback(
    (saved: CanvasDocument, groupId: string) =>
      isInView(canvas, saved, groupId) ? canvas.setSelection([groupId]) : onShow([groupId]),
    [canvas, onShow],
  );
  return (
    <AudioDialogueWorkspaceHost
      document={document}
      projectId={canvas.projectId}
      models={generationModelOptions}
      disabled={document.canvasLocked === true}
      connectedInputs={(nodeId) => collectConnectedMediaInputs(document, nodeId)}
      onSaved={show}
    />
  );
}

/**
 * One shared object, so that a document without settings passes the same reference at each render,
 * where a literal in the call would be new every time.
 */
const NO_SETTINGS = {};

function isInView(canvas: CanvasStore, saved: CanvasDocument, nodeId: string): boolean {
  const node = nodesById(saved).get(nodeId);
  // Here document is the page, while in StageDialogue the same name holds the canvas document.
  const area = document.getElementById('canvas-viewport');
  // Without a node or a viewport element there is nothing to compare; true then leads to a plain
  // selection and leaves the view where it is.
  if (!node || !area) return true;
  const mode = canvasModeOf(saved);
  const { clientWidth, clientHeight } = area;
  const view = visibleCanvasBox(shownViewport(canvas), { width: clientWidth, height: clientHeight });
  const { width, height } = nodeBoxSize(node, mode);
  // Box and view come with width and height but are compared by w and h, so both are renamed.
  const box = { ...nodePosition(node, mode), w: width, h: height };
  return rectsOverlap(box, { ...view, w: view.width, h: view.height });
}
