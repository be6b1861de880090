// A request as the page holds it beside its conversation: all that it did, but of large values only their beginning, and how its
// check could be made up for.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  canRecoverCommittedDrawingReadback,
  canRetryCommittedDrawingVerifier,
  canRetrySettledDirectVerifier,
} from '../../../../config/contracts/agents/drawing-readback.ts';
import {
  unconsumedVerifierSupplementCandidate,
  verificationRecoveryCandidate,
  verificationSupplementCandidate,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';
import { boundedPreviewValue } from '../stored-message.ts';

export type ReadbackRecovery = 'verifier-supplement' | 'drawing' | 'drawing-verifier' | 'verifier';

/**
 * What readbackRecoveryOf finds is added to the run here, and is missing when none of its checks
 * hold.
 */
export interface ControllerRunPreview extends AgentControllerRun {
  readonly readbackRecovery?: ReadbackRecovery;
  readonly loadedSkills?: readonly unknown[];
}

/**
 * The order decides: the first check that holds names the way, so a run that passes both the
 * supplement check and a drawing check gets 'verifier-supplement'.
 */
function readbackRecoveryOf(run: AgentControllerRun): ReadbackRecovery | undefined {
  if (verificationSupplementCandidate(run)) return 'verifier-supplement';
  if (canRecoverCommittedDrawingReadback(run)) return 'drawing';
  if (canRetryCommittedDrawingVerifier(run)) return 'drawing-verifier';
  // These three lead to the same way, so they share one name and their order doesn't matter.
  const isCheckable =
    canRetrySettledDirectVerifier(run) ||
    verificationRecoveryCandidate(run) ||
    unconsumedVerifierSupplementCandidate(run);
  return isCheckable ? 'verifier' : undefined;
}

export function projectAgentControllerRunPreview(given: AgentControllerRun): ControllerRunPreview {
  // A preview may be given back in. Its earlier readbackRecovery is taken off first, because the
  // spread below sets one only when there is one, and an outdated value would otherwise stay.
  const { readbackRecovery: _, ...run } = given as ControllerRunPreview;
  // Judged on the run with its values still whole, before the details and results are cut below.
  const readbackRecovery = readbackRecoveryOf(run);
  const bounded = <Value>(values: readonly Value[]) =>
    values.map((value) => boundedPreviewValue(value) as Value);
  // Events without a detail stay the same objects, and lists that the run doesn't have stay absent
  // instead of becoming empty.
  return {
    ...run,
    ...(readbackRecovery && { readbackRecovery }),
    events: run.events.map((event) =>
      event.detail ? { ...event, detail: objectOf(boundedPreviewValue(event.detail)) } : event,
    ),
    ...(run.toolResults && { toolResults: bounded(run.toolResults) }),
    ...(run.loadedSkills && { loadedSkills: bounded(run.loadedSkills) }),
  };
}
