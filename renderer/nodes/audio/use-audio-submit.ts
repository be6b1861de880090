/*
 * Starts a generation for one node with extra data laid over its own, and keeps the reason when
 * that fails. The extra data may still be on its way; a failure in finding it out, a locked canvas
 * and a missing generator all end the call before anything is started.
 */
import { useState } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { failure as coded, type Failure, failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import { canvasLockedMessage } from '../../canvas-engine/edits/canvas-lock.ts';
import { generationHere, useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { isCancellation, wasBegun } from '../../media-generation/failures/generation-failures.ts';
import { toolFailure } from '../media/generation-failure.ts';

export interface AudioSubmit {
  /** Why a tool did nothing. */
  readonly failure: Failure | null;
  /** Runs the node with this laid over its data, once it is found out. */
  submitAudioNodeGeneration(wanted: JsonObject | Promise<JsonObject>): Promise<void>;
}

export function useAudioSubmit(nodeId: string): AudioSubmit {
  const { editing, locked, host } = useCanvasCards();
  const [failure, setFailure] = useState<Failure | null>(null);
  return {
    failure,
    async submitAudioNodeGeneration(wanted) {
      const generate = generationHere({ editing, host });
      // The node is read before the wait, so edits made while the patch is being found out are not
      // part of what is sent.
      const node = nodesById(editing.getDocument()).get(nodeId);
      let patch: JsonObject;
      try {
        patch = await wanted;
        if (locked) throw canvasLockedMessage('generate');
        if (!generate) throw coded('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
      } catch (error) {
        setFailure(failureOf(error));
        return;
      }
      // For a tool the old message goes at once; for a plain generation it stays until the outcome
      // is known.
      const isAction = mediaActionSpec(patch.mediaActionId) !== undefined;
      if (isAction) setFailure(null);
      try {
        // The patch wins over the node's data: { speed: 1, text: 'a' } with { speed: 2 } runs as {
        // speed: 2, text: 'a' }. The document itself is not written here.
        await generate(nodeId, node && { ...node, data: { ...node.data, ...patch } });
        setFailure(null);
      } catch (error) {
        // Of a generation the node itself tells, unless that was never begun.
        const isRefused = !isCancellation(error) && !wasBegun(error);
        setFailure(isAction ? toolFailure(error) : isRefused ? failureOf(error) : null);
      }
    },
  };
}
