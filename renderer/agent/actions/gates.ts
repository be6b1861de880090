// Whether a call may run. Each call of each request passes these gates in this order, whoever makes it, and the first that refuses it
// is why it isn't done. What is refused anyway is never put to the user: he is asked last.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { HIDDEN } from '../answers/receipt-secrets.ts';
import { makesMedia } from '../controller/evidence/media-delivery.ts';
import { refusedMaking } from '../controller/evidence/validation-only.ts';
import { ownedToolAllowed } from '../controller/roles.ts';
import { isAlike, refusedRepeat } from '../controller/settled-results.ts';
import { FORBIDDEN, faultOf } from '../controller/tool-results.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { AgentMethod } from '../methods/agent-method.ts';
import type { NormalizedToolCall } from '../turns/tool-calls.ts';
import { STOPPED_BY_USER } from './action-approval.ts';
import type { ActionWork } from './action-work.ts';
import { begunCalls } from './begun-calls.ts';
import type { GuardVerdict } from './tool-loop-guard.ts';
import type { ReceiptError, ToolReceipt } from './tool-receipt.ts';

/** What a request knows of itself; a helper, and a look of the workspace's own, know nothing of it. */
export interface JudgedRequest {
  run(): AgentControllerRun;
  readonly tools: Pick<RequestTools, 'isVisible'>;
  /** With the card that the user's own words mean; fails where they mean another one. */
  bindMediaTarget?(method: string, params: JsonObject): Promise<JsonObject>;
  /** What came of the very same call, where it needn't be made again. Fails when nobody can tell. */
  settled(call: NormalizedToolCall): Promise<ControllerToolResult | undefined>;
  /** With a prompt as its model has to be told, or why that can't be had. */
  prompted(call: NormalizedToolCall): Promise<{ readonly params: JsonObject | null } | Refusal>;
  /** What the user has said to it already, by the digest of what he saw, and the call as he has changed it. */
  agreed(call: NormalizedToolCall): Promise<Pick<Passed, 'agreedTo' | 'call'> | Refusal>;
}

/** A call before the gates, and how far it has come. */
export interface JudgedCall {
  readonly call: NormalizedToolCall;
  readonly method: AgentMethod | undefined;
  readonly signal: AbortSignal;
  readonly request: JudgedRequest | undefined;
  /** Why the request carries out nothing more. */
  stopped(): ReceiptError | undefined;
  /** Counts it, unless it was made too often. */
  count(call: NormalizedToolCall): GuardVerdict;
  /** What the user's words forbid. */
  forbidden(method: string): ReceiptError | undefined;
  /** From here on it is on record. Its user is asked, where he decides about it, and the canvas has to be still the same then. */
  approved(asked: JudgedCall): Promise<Approval>;
  readonly fingerprint?: string;
  readonly agreedTo?: string;
  readonly work?: ActionWork;
}

interface Known {
  readonly known: ControllerToolResult;
}

export type Approval = Refusal | Known | { readonly work: ActionWork };

export interface Refusal {
  readonly refused: ReceiptError;
  readonly status?: ToolReceipt['status'];
}

type Passed = Partial<Pick<JudgedCall, 'call' | 'fingerprint' | 'agreedTo' | 'work'>>;
type Verdict = Refusal | Known | Passed | undefined;
type Gate = (asked: JudgedCall) => Verdict | Promise<Verdict>;

/** Arguments that the tool doesn't take. */
const unfitError = ({ error }: NormalizedToolCall['validation']): ReceiptError => ({
  code: 'INVALID_PARAMS',
  message: `Not executed; native arguments failed the declared schema: ${error ?? 'they are no JSON object'}`,
});
export const REPEATED = {
  code: 'AGENT_LOOP_BLOCKED',
  message:
    'Not executed: this tool fingerprint reached the repetition limit. Its outcome is known, not missing or unknown. Inspect the earlier recorded results; do not repeat this fingerprint.',
};
const REPEATED_UNFIT = {
  ...REPEATED,
  message:
    'Not executed: these same invalid parameters reached the existing semantic repetition limit. Do not issue this fingerprint again; correct the parameters or proceed to the next authorized action. No media was written.',
};
const HIDES_SECRET = {
  code: 'INVALID_PARAMS',
  message: `${HIDDEN} stands for a secret that was hidden from you. Writing it would destroy the secret: change only the text around it.`,
};

const wanted: Gate = ({ signal, stopped }) => {
  const refused = signal.aborted ? STOPPED_BY_USER : stopped();
  return refused && { refused, status: 'cancelled' };
};

/** To whoever works on the request now, and for its way. */
const offered: Gate = ({ call, request }) =>
  request && !ownedToolAllowed(request.run(), call.method, request.tools)
    ? { refused: FORBIDDEN, status: 'failed' }
    : undefined;

/** Where the user's words and the call disagree about the card, the tool itself says so, and the model corrects it. */
const onItsCard: Gate = async ({ call, request }) => {
  const { method, params, validation } = call;
  const isOfMedia = makesMedia(method) && params && validation.ok;
  if (!isOfMedia || !request?.bindMediaTarget) return undefined;
  return { call: { ...call, params: await request.bindMediaTarget(method, params).catch(() => params) } };
};

/** What may have cost money isn't ordered again, and nothing is made for who only wants it checked. */
const affordable: Gate = ({ call, request }) => {
  const refused = request && (refusedMaking(request.run(), call) ?? refusedRepeat(request.run(), call));
  return refused && { refused };
};

const notYetDone: Gate = async ({ call, request }) => {
  try {
    const known = await request?.settled(call);
    return known && { known };
  } catch (error) {
    return { refused: faultOf(error) };
  }
};

const prompted: Gate = async ({ call, request }) => {
  const checked = await request?.prompted(call);
  return checked && 'params' in checked ? { call: { ...call, ...checked } } : checked;
};

/** Also what can't be had at all is asked for only so often. */
function notTooOften({ call, count, request }: JudgedCall): Refusal | Passed {
  const { ok, fingerprint } = count(call);
  if (ok) return { fingerprint };
  return { refused: isUnfit(call, request) ? REPEATED_UNFIT : REPEATED };
}

/** Whether its parameters are why it was made so often. */
const isUnfit = (call: NormalizedToolCall, request: JudgedRequest | undefined): boolean =>
  request !== undefined &&
  (!call.validation.ok ||
    begunCalls(request.run().events).some(
      (made) => isAlike(made, call) && made.heard?.error?.code === 'INVALID_PARAMS',
    ));

const known: Gate = ({ call, method }) => {
  const message = call.validation.error ?? `unknown tool: ${call.method}`;
  return method ? undefined : { refused: { code: 'AGENT_TOOL_UNAVAILABLE', message } };
};

const fitting: Gate = ({ call: { params, validation } }) =>
  validation.ok && params !== null ? undefined : { refused: unfitError(validation), status: 'failed' };

const allowed: Gate = ({ call, forbidden }) => {
  const refused = forbidden(call.method);
  return refused && { refused };
};

/** Whoever writes back what he has read would destroy the key that was hidden from him. */
const sparesSecrets: Gate = ({ call, method }) =>
  method?.mutates && JSON.stringify(call.params).includes(HIDDEN) ? { refused: HIDES_SECRET } : undefined;

const agreed: Gate = ({ call, request }) => request?.agreed(call);

const approved: Gate = (asked) => asked.approved(asked);

const GATES: readonly Gate[] = [
  wanted,
  offered,
  onItsCard,
  affordable,
  notYetDone,
  prompted,
  notTooOften,
  known,
  fitting,
  allowed,
  sparesSecrets,
  agreed,
  // It may have been stopped while its user was asked.
  wanted,
  approved,
];

/** The call as it may be made, or why it isn't. */
export async function throughGates(asked: JudgedCall): Promise<JudgedCall | Refusal | Known> {
  let passed = asked;
  for (const gate of GATES) {
    const verdict = await gate(passed);
    if (!verdict) continue;
    if ('known' in verdict) return verdict;
    if ('refused' in verdict) {
      const isCounted = gate === wanted || gate === notTooOften || passed.fingerprint !== undefined;
      const tooOften = isCounted ? verdict : notTooOften(passed);
      return 'refused' in tooOften ? tooOften : verdict;
    }
    passed = { ...passed, ...verdict };
  }
  return passed;
}
