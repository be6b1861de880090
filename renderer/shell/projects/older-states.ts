// Tells the user when a canvas comes back as an older state, because the newer one was damaged.
import { type Failure, failure } from '../../../config/contracts/failure.ts';
import type { RestoredState } from '../../../config/contracts/project-answers.ts';
import { type LocalBackend, withOperations } from '../../backend/local-backend.ts';

interface Opened {
  projectId: string;
  canvasId?: string;
  currentCanvasId?: string;
  restored?: RestoredState;
}

export interface OlderStateHost {
  notify(news: Failure): void;
  /** A point in time, as the user reads it. */
  timeText(time: number): string;
}

/** Answers the backend with its two ways of opening a canvas watched. Each older state is told of once. */
export function createOlderStateWatch({ notify, timeText }: OlderStateHost) {
  const told = new Set<string>();

  const watched =
    <Payload extends { canvasId?: string }, Answer extends Opened>(
      open: (payload: Payload) => Promise<Answer>,
    ) =>
    async (payload: Payload): Promise<Answer> => {
      const answer = await open(payload);
      const { projectId, restored, canvasId = payload.canvasId ?? answer.currentCanvasId } = answer;
      const state = JSON.stringify([projectId, canvasId, restored?.from]);
      if (restored && !told.has(state)) {
        told.add(state);
        const { from } = restored;
        notify(
          from === null
            ? failure('canvas_restored_empty')
            : failure('canvas_restored_older', { time: timeText(from) }),
        );
      }
      return answer;
    };

  return (backend: LocalBackend): LocalBackend =>
    withOperations(backend, {
      projectOpen: watched(backend.projectOpen),
      projectCanvasOpen: watched(backend.projectCanvasOpen),
    });
}
