// A request that was left when its window closed, or has stopped, and that another provider goes on with: all that was done and
// said comes along, under an id of its own.
import { type AgentControllerRun, CONTINUATION } from '../../../config/contracts/agents/controller-runs.ts';
import { canContinueWithProvider } from '../../../config/contracts/agents/provider-threads.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { equalJson, isObject, objectOf } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import { createRunLog } from './run-log.ts';

type Backend = Pick<LocalBackend, 'projectAgentRun' | 'projectCheckpointAgentController'>;

/** The run itself where it hangs on its own provider, or where the project can't be written. */
export async function continuedWith(
  provider: string,
  run: AgentControllerRun,
  backend: Backend,
  checkpointController: CheckpointController,
): Promise<AgentControllerRun> {
  const interrupted = { status: 'outcome-unknown' } as const;
  const isLeft = run.status === 'running';
  const isOpen = canContinueWithProvider(isLeft ? { ...run, ...interrupted } : run);
  if (provider === run.provider || !isOpen) return run;
  let source = run;
  try {
    if (isLeft)
      source = await createRunLog(run, checkpointController).event('run.interrupted', undefined, interrupted);
    return await continueControllerWithProvider(source, provider, backend);
  } catch {
    return source;
  }
}

export async function continueControllerWithProvider(
  run: AgentControllerRun,
  provider: string,
  backend: Backend,
): Promise<AgentControllerRun> {
  if (provider === run.provider || !canContinueWithProvider(run)) return run;
  const next = continuedControllerRun(run, provider, newRequestId());
  await writeVerifiedContinuationCheckpoint(next, backend);
  return next;
}

export function continuedControllerRun(
  { checkpointFailure: _, ...source }: AgentControllerRun,
  provider: string,
  requestId: string,
): AgentControllerRun {
  const isNew = provider !== source.provider && requestId !== source.requestId;
  if (!isNew || !canContinueWithProvider(source)) throw failure('AGENT_PROVIDER_CONTINUATION_UNAVAILABLE');
  const from = { requestId: source.requestId, provider: source.provider, sequence: source.sequence };
  const sequence = source.sequence + 1;
  const { stage, events } = source;
  const detail = { ...from, provider };
  return {
    ...source,
    requestId,
    provider,
    continuedFrom: from,
    sequence,
    events: [...events, { sequence, at: Date.now(), type: 'controller.continued', stage, detail }],
  };
}

/** The project has all that came before, and makes the same run of it. */
async function writeVerifiedContinuationCheckpoint(run: AgentControllerRun, backend: Backend): Promise<void> {
  const { kind, requestId, projectId, provider, sequence, continuedFrom, events } = run;
  const state = { kind, requestId, projectId, provider, sequence, continuedFrom };
  const bootstrap = { checkpointFormat: CONTINUATION, state, event: events.at(-1) };
  try {
    const answer = await backend.projectCheckpointAgentController({
      projectId,
      expectedSequence: 0,
      run: bootstrap,
    } as never);
    if (objectOf(answer).ok !== true) throw failure('AGENT_PROVIDER_CONTINUATION_CHECKPOINT_FAILED');
  } catch (error) {
    // It may have arrived, and only its answer was lost.
    const stored = await backend.projectAgentRun({ projectId, requestId }).catch(() => undefined);
    const isSame = isObject(stored) && equalJson({ ...stored, kind }, withoutAbsentMembers(run));
    if (!isSame) throw error;
  }
}

const withoutAbsentMembers = (run: AgentControllerRun): unknown => JSON.parse(JSON.stringify(run));

export const newRequestId = () => `controller_${Date.now()}_${randomUUID().replaceAll('-', '')}`;
