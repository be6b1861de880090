// Stored words are never the user's own: only what this installation has begun itself goes on by itself.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { createRunLog } from '../../controller/run-log.ts';
import type { CheckpointController } from '../../journal/controller-checkpoints.ts';

/** A request, or a message that waits in a conversation. */
export const isBegunHere = (
  { projectAgentWorkIsOwn }: LocalBackend,
  projectId: string,
  of: string,
  id = of,
): Promise<boolean> => projectAgentWorkIsOwn({ projectId, of, id });

/** Who has any other request go on means what was asked for: no call, question or yes that it brings along is his. Its model is asked. */
export const withoutForeignWords = (
  run: AgentControllerRun,
  checkpointController: CheckpointController,
): Promise<AgentControllerRun> =>
  createRunLog(run, checkpointController).event('run.interrupted', undefined, {
    status: 'running',
    pending: undefined,
  });
