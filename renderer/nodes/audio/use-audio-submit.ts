import { useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure as coded, type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { canvasLockedMessage } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { mediaActionSpec } from '../../media-actions/registry/media-actions.ts';
import { toolFailure } from '../media/generation-failure.ts';

export interface AudioSubmit {
  /** Why a tool did nothing. */
  readonly failure: Failure | null;
  tell(problem: unknown): void;
  /** Runs the node as it is stored, or with this laid over its data. */
  submitAudioNodeGeneration(patch?: Record<string, unknown>): Promise<void>;
}

export function useAudioSubmit(nodeId: string): AudioSubmit {
  const { editing, locked, host } = useCanvasCards();
  const [failure, setFailure] = useState<Failure | null>(null);
  return {
    failure,
    tell: (problem) => setFailure(failureOf(problem)),
    async submitAudioNodeGeneration(patch) {
      const isAction = mediaActionSpec(patch?.mediaActionId) !== undefined;
      if (isAction) setFailure(null);
      const { onGenerateMedia } = host;
      try {
        if (locked) throw canvasLockedMessage('generate');
        if (!onGenerateMedia) throw coded('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
      } catch (error) {
        setFailure(failureOf(error));
        return;
      }
      try {
        await onGenerateMedia(
          nodeId,
          patch && patchedNode(nodesById(editing.getDocument()).get(nodeId), patch),
        );
        setFailure(null);
      } catch (error) {
        // Of a generation the node itself tells.
        setFailure(isAction ? toolFailure(error) : null);
      }
    },
  };
}

const patchedNode = (node: CanvasNode | undefined, patch: Record<string, unknown>): CanvasNode | undefined =>
  node && { ...node, data: { ...node.data, ...patch } };
