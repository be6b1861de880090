/*
 * Gives a card one runner for its image tools: it gathers the place, the generate function and the
 * media route, runs the action and keeps the outcome as a message to show. The promise gives true
 * when the action went through, and false when it failed or was refused because of a lock or
 * another run.
 */
import { useCallback, useRef, useState } from 'react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { generationHere, useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { placeOf } from '../../../model/saving/edit-stored-canvas.ts';
import { resolveNodeMediaRoute } from '../../../model-routes/media-routes.ts';
import { toolFailure } from '../../media/generation-failure.ts';
import { runImageToolAction } from '../../media/run-image-tool.ts';

export interface ImageToolRunner {
  isRunning: boolean;
  /** What went wrong, or what happened in place of what was asked for. */
  message: Failure | string;
  /** Does nothing while another tool of the card runs. */
  run: (node: CanvasNode, actionId: string, tool?: string, settings?: JsonObject) => Promise<boolean>;
  tell: (error: unknown) => void;
  clear: () => void;
}

export function useImageToolRun(): ImageToolRunner {
  const { editing, host, locked } = useCanvasCards();
  const [isRunning, setRunning] = useState(false);
  const [message, setMessage] = useState<Failure | string>('');
  // A ref, since state changes only with the next render: two clicks before it would both get past
  // the check.
  const isBusy = useRef(false);
  const run = async (node: CanvasNode, actionId: string, tool?: string, settings?: JsonObject) => {
    // A refused run leaves the message as it was.
    if (isBusy.current || locked) return false;
    isBusy.current = true;
    setRunning(true);
    const place = placeOf(editing);
    const generate = generationHere({ editing, host });
    const route = resolveNodeMediaRoute(node, objectOf(editing.getDocument().settings), 'image');
    try {
      // The former message stays until the action has ended.
      setMessage(await runImageToolAction({ node, actionId, tool, settings, route, place, generate }));
      return true;
    } catch (error) {
      // Where toolFailure has nothing to tell, the message is emptied and only the false result
      // shows that the run failed.
      setMessage(toolFailure(error) ?? '');
      return false;
    } finally {
      isBusy.current = false;
      setRunning(false);
    }
  };
  // These two keep their identity between renders and can be dependencies of effects; `run` is
  // made anew each time.
  const clear = useCallback(() => setMessage(''), []);
  const tell = useCallback((error: unknown) => setMessage(failureOf(error)), []);
  return { isRunning, message, run, tell, clear };
}
