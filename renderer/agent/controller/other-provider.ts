// A request that was left when its window closed, or has stopped, and that another provider goes on with: all that was done and said comes along,
// under an id of its own.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { canContinueWithProvider } from '../../../config/contracts/agents/provider-threads.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { WriteCheckpoint } from '../journal/controller-checkpoints.ts';
import { createRunLog } from './run-log.ts';

/** The run itself where it hangs on its own provider, or where the project can't be written. */
export async function continuedWith(
  provider: string,
  run: AgentControllerRun,
  write: WriteCheckpoint,
): Promise<AgentControllerRun> {
  const interrupted = { status: 'outcome-unknown' } as const;
  const isLeft = run.status === 'running';
  const isOpen = canContinueWithProvider(isLeft ? { ...run, ...interrupted } : run);
  if (provider === run.provider || !isOpen) return run;
  let source = run;
  try {
    if (isLeft) source = await createRunLog(run, write).event('run.interrupted', undefined, interrupted);
    const next = takenOver(source, provider);
    await write(next, next.toolResults?.length ?? 0);
    return next;
  } catch {
    return source;
  }
}

function takenOver(source: AgentControllerRun, provider: string): AgentControllerRun {
  const { requestId, stage, events } = source;
  const sequence = source.sequence + 1;
  const detail = { requestId, provider, sequence: source.sequence };
  return {
    ...source,
    requestId: newRequestId(),
    provider,
    continuedFrom: { requestId, provider: source.provider, sequence: source.sequence },
    sequence,
    events: [...events, { sequence, at: Date.now(), type: 'controller.continued', stage, detail }],
  };
}

export const newRequestId = () => `controller_${Date.now()}_${randomUUID().replaceAll('-', '')}`;
