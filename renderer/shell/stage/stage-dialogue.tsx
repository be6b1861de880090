import { useCallback } from 'react';
import { useCanvasDocument } from '../../canvas-view/cards/use-canvas-document.ts';
import { AudioDialogueWorkspaceHost } from '../../dialogue/workspace/audio-dialogue-workspace-host.tsx';
import { collectConnectedMediaInputs } from '../../media/connected-media-inputs.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { useGenerationModelOptions } from '../../model-routes/use-generation-model-options.ts';

/** Dialogues of the open canvas are edited above it. */
export function StageDialogue({ canvas }: { canvas: CanvasStore }) {
  const document = useCanvasDocument(canvas);
  const { generationModelOptions } = useGenerationModelOptions(document.settings ?? NO_SETTINGS);
  const select = useCallback((_: unknown, groupId: string) => canvas.setSelection([groupId]), [canvas]);
  return (
    <AudioDialogueWorkspaceHost
      document={document}
      projectId={canvas.projectId}
      models={generationModelOptions}
      disabled={document.canvasLocked === true}
      connectedInputs={(nodeId) => collectConnectedMediaInputs(document, nodeId)}
      onSaved={select}
    />
  );
}

const NO_SETTINGS = {};
