// That a turn with a provider carries what the running request prepared for it, and no other's.
import { hash } from 'node:crypto';
import {
  type ControllerContextSnapshot,
  controllerContextBindingText,
  controllerContextHumanMessages,
  controllerContextSnapshot,
  controllerContextThreadKey,
} from '../../../config/contracts/agents/controller-context.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import {
  assertControllerSteering,
  effectiveControllerUserText,
} from '../../../config/contracts/agents/steering.ts';
import { isSameText, isWholeNumber, objectOf } from '../../../config/contracts/json-values.ts';

export interface ControllerTurn {
  readonly controllerContext: unknown;
  readonly projectId: string;
  readonly threadKey: string;
  readonly provider: string;
  readonly systemPrompt: string;
  readonly prompt: string;
}

/**
 * Finds the stored run, compares it with the snapshot and the turn, then checks the user's words
 * and finally the digest. The snapshot is returned only if all of them agree.
 */
export async function verifiedControllerContext(
  turn: ControllerTurn,
  runOf: (requestId: string) => Promise<AgentControllerRun | null>,
): Promise<ControllerContextSnapshot & { sequence: number }> {
  const mismatch = () => new Error('AGENT_CONTROLLER_CONTEXT_BINDING_MISMATCH');
  const snapshot = controllerContextSnapshot(turn.controllerContext);
  const { sequence } = objectOf(turn.controllerContext);
  const run = await runOf(snapshot.rootRequestId);
  // Only the newest preparation counts: if contexts were prepared at sequences 4 and 9, a turn
  // that still carries 4 is refused.
  const prepared = run?.events.findLast(({ type }) => type === 'provider.context.prepared');
  if (!run || !prepared || !isWholeNumber(sequence) || sequence < 1 || prepared.sequence !== sequence) {
    throw mismatch();
  }
  const { detail, stage } = prepared;
  // Run, snapshot, turn and prepared event have to agree pairwise. The time of the first event is
  // among them, so a context from an earlier run of the same name doesn't fit.
  const isBound =
    run.status === 'running' &&
    run.projectId === snapshot.projectId &&
    run.projectId === turn.projectId &&
    run.threadKey === snapshot.threadKey &&
    controllerContextThreadKey(run.threadKey) === turn.threadKey &&
    run.provider === turn.provider &&
    run.stage === snapshot.stage &&
    String(run.events[0]?.at) === snapshot.startedAt &&
    run.providerTurnCount === snapshot.providerTurnCount &&
    stage === snapshot.stage &&
    detail?.providerTurnCount === snapshot.providerTurnCount;
  if (!isBound) throw mismatch();
  assertControllerSteering(run);
  // The user's words are worked out again from the stored run instead of being believed from the
  // snapshot, and have an error of their own.
  const isHis =
    isSameText(snapshot.humanMessages, controllerContextHumanMessages(run)) &&
    snapshot.sections.request === effectiveControllerUserText(run);
  if (!isHis) throw new Error('AGENT_CONTROLLER_HUMAN_CONTEXT_MISMATCH');
  // The digest recorded at preparation covers both prompts too, so a prompt that was changed
  // afterwards no longer matches.
  const text = controllerContextBindingText(snapshot, turn.systemPrompt, turn.prompt);
  if (hash('sha256', text) !== detail.digest) throw mismatch();
  return { ...snapshot, sequence };
}
