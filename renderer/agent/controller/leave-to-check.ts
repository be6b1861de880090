// The user's leave to check again what a request has done. Only his own hand in the application gives it: no server does, and no
// tool of an agent.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { verificationSupplementCandidate } from '../../../config/contracts/agents/verifier-supplement.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isNonBlank, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { WayOn } from './ways-on.ts';

export type ReadRun = () => Promise<AgentControllerRun | undefined>;

const ATTEMPTS = 3;
/** Leave is given for what a request has done so far, and for nothing that came since. */
const IDENTITY = ['requestId', 'projectId', 'threadKey', 'provider', 'sequence'] as const;
const CHANGED = 'AGENT_VERIFIER_SUPPLEMENT_CANONICAL_CHANGED';

/** Answers the run as the project has it then. */
export async function withLeave(
  backend: LocalBackend,
  given: AgentControllerRun,
  way: WayOn,
  model: string | undefined,
  read: ReadRun,
): Promise<AgentControllerRun> {
  if (!backend.offers('projectAuthorizeAgentVerifierSupplement')) {
    throw failure('AGENT_VERIFIER_SUPPLEMENT_USER_INPUT_REQUIRED');
  }
  if (!isNonBlank(model)) throw failure('AGENT_VERIFIER_SUPPLEMENT_MODEL_REQUIRED');
  let run = given;
  for (let attempt = 1; ; attempt += 1) {
    const {
      projectId,
      requestId,
      threadKey,
      sequence: expectedSequence,
      verifierSupplementAdmission: unused,
    } = run;
    const amendment = {
      grantId: unused?.grantId,
      expectedSourceBinding: unused?.currentSourceBinding,
      expectedRevision: unused?.expectedRevision,
    };
    try {
      const answer = await backend.projectAuthorizeAgentVerifierSupplement({
        ...{ projectId, requestId, threadKey, expectedSequence, model },
        additionalHttp: way === 'more-leave' ? requestsFor(run) : 0,
        ...(way === 'unused-leave' && { amendment }),
      } as never);
      return objectOf(answer).run as AgentControllerRun;
    } catch (error) {
      const next = way === 'unused-leave' && failureOf(error).code === CHANGED ? await read() : undefined;
      if (next && IDENTITY.some((name) => next[name] !== run[name]))
        throw failure('AGENT_VERIFIER_SUPPLEMENT_IDENTITY');
      const now = next?.verifierSupplementAdmission;
      // A message that was saved meanwhile is no change of what is checked.
      const isSame = now?.eligible && now.expectedRevision !== unused?.expectedRevision;
      if (!next || !isSame || attempt === ATTEMPTS) throw error;
      run = next;
    }
  }
}

const requestsFor = (run: AgentControllerRun): number =>
  verificationSupplementCandidate(run)?.mode === 'settled-direct' ? 1 : 2;
