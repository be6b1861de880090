// Asks the user about one action. What he sees was checked before, and is looked at again before anything is done.
import { agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import {
  mustAskEachTime,
  productDeletionRequired,
  productDeletionTargets,
} from '../../../config/contracts/agents/product-approval.ts';
import {
  changesIfLed,
  isCostlier,
  programOf,
  startsProgram,
  trustChanges,
} from '../../../config/contracts/agents/trust-changes.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject } from '../../../config/contracts/json-values.ts';
import { openedAs } from '../../../config/contracts/values/opened-as.ts';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';
import { basisOfFiles, type MethodPreview } from '../methods/agent-method.ts';
import type { IntentEdits } from '../methods/canvas/canvas-intents.ts';
import type { ActionStep } from './action-record.ts';
import type { ActionWork } from './action-work.ts';
import type { ApprovalGrants } from './approval-grants.ts';
import type { ApprovalChoice, ApprovalQuestions } from './approval-questions.ts';
import type { BindApproval } from './approved-dispatch.ts';
import type { ReceiptError } from './tool-receipt.ts';

export interface ApprovalHost {
  /** What the page hasn't saved yet comes first. */
  savePage(projectId: string): Promise<void>;
  isClosing(): boolean;
  readonly bindApproval?: BindApproval;
  /** The files that a program runs which such a call adds, each with its path on the first line. */
  startedWith?(projectId: string, params: JsonObject): Promise<readonly string[]>;
}

export type ApprovalWord =
  /** Nobody was asked: it could not be done anyway. */
  | { readonly refused: ReceiptError }
  /** If not allowed, the action's record says why. */
  | {
      readonly isAllowed: boolean;
      readonly documentHash?: string | undefined;
      readonly edits?: IntentEdits | undefined;
    };

export const STOPPED_BY_USER = { code: 'AGENT_REQUEST_CANCELLED', message: '用户已取消当前请求。' };
export const DECLINED = { code: 'APPROVAL_DECLINED', message: 'user declined the tool call' };
/** There is more to read, and what is known already may be enough. */
export const LEFT_CLOSED = {
  code: 'AGENT_ADDRESS_DECLINED',
  message:
    'The user does not want this address to be opened. Go on without it. For this message open only what he has written himself, what a search has found and what a page that you have read links to; tell him what you could not read.',
};
const CLOSING = { code: 'AGENT_APP_CLOSING', message: 'Fabrio正在退出，审批已取消' };
const EXPIRED = {
  code: 'STALE_APPROVAL',
  message: 'runtime connection changed; approval must be requested again',
};
const CHANGED = {
  code: 'STALE_PROJECT_AUTHORITY',
  message: 'canvas changed after approval was requested',
};

const OTHERWISE = {
  code: 'GENERATION_SETTINGS_CHANGED',
  message: 'What would be made has changed since the user agreed. Nothing was done: make the call anew.',
};

/** He will be asked again, when his words are heard. */
export const ADJUSTED = {
  code: 'AGENT_STEERING_PENDING',
  message:
    'The user has neither agreed nor declined, but added something. Nothing was done: apply what he has added, and make the call anew.',
};

const cancelled = (error: ReceiptError): ActionStep => ({
  status: 'cancelled',
  canonicalState: 'cancelled',
  error,
});
const withdrawn = (error: ReceiptError): ActionStep => ({ ...cancelled(error), status: 'invalidated' });

/** Most pages can be found without a question. */
export const UNSHOWN = {
  code: 'AGENT_ADDRESS_UNSHOWN',
  message:
    'Not opened yet: nobody has shown you this address, and the user would have to be asked about it. Open the front page of that site and follow its links, or find the page with web.search. If only this very address will do, make the same call again: he is asked then.',
};

export async function askUser(
  host: ApprovalHost,
  questions: ApprovalQuestions,
  work: ActionWork,
  grants: Pick<ApprovalGrants, 'isGrantable' | 'grant'>,
): Promise<ApprovalWord> {
  const { record, call, askWithinMs, agreedTo, order, sends } = work;
  const { actionId, callId, method, params } = record.now();
  const first = await lookAt(host, work);
  if ('code' in first) return { refused: first };
  const { documentHash: hash } = first;
  // His rules are about the tool, not about what it would carry away.
  if (first.isAllowed && !sends) return { isAllowed: true, documentHash: hash };
  if (agreedTo !== undefined)
    return hash === agreedTo ? { isAllowed: true, documentHash: hash } : { refused: OTHERWISE };
  let edits: IntentEdits | undefined;
  let shown: Partial<MethodPreview> = first;

  const validateApprovedDispatch = host.bindApproval?.(record.now());

  const putToUser = () => {
    const { documentHash } = shown;
    return record.advance({
      status: 'awaiting-approval',
      canonicalState: 'awaiting-approval',
      ...(documentHash && { authorityDocumentHash: documentHash }),
    });
  };

  async function decided(): Promise<ActionStep> {
    if (host.isClosing()) return withdrawn(CLOSING);
    const { targets = [], files = [], mayAllowForGood = false, intent, call: called } = shown;
    const waits = askWithinMs
      ? AbortSignal.any([call.signal, AbortSignal.timeout(askWithinMs)])
      : call.signal;
    const isDeletion = shown.deletes === true || productDeletionRequired(method, params);
    const question = {
      ...{ actionId, callId, method, files, mayAllowForGood, isDeletion },
      targets: targets.map(({ title, ...target }) => ({ ...target, title: withVisibleOrder(title) })),
      ...(intent && { intent }),
      ...(called && { call: called }),
      ...(shown.forAnyArguments && { forAnyArguments: true }),
      ...(shown.wasAllowed && { wasAllowed: true }),
      ...(shown.forTheSame && { forTheSame: true }),
      ...(order && {
        order: {
          ...order,
          text: withVisibleOrder(order.text),
          sent: order.sent?.map((medium) => ({ ...medium, title: withVisibleOrder(medium.title) })),
        },
      }),
      mayAllowAll: grants.isGrantable(method, params),
      hasChanged: shown !== first,
      isAdjustable: shown.asksAgain === true,
      // A yes that is only written may answer something else that the agent was led to ask, by a letter on a card perhaps.
      wantsPress:
        order !== undefined ||
        !isTakenBack(method, params, targets) ||
        (await call.hasReadOthers?.()) === true,
    };
    const decision = await questions.ask(question, waits);
    const choice = decision?.choice;
    edits = decision?.edits;
    if (choice === 'deny' || choice === 'adjusted') {
      await passedOn(work, 'deny');
      if (choice === 'adjusted') return withdrawn(ADJUSTED);
      return sends && agentTool(method) ? withdrawn(LEFT_CLOSED) : cancelled(DECLINED);
    }
    const now = choice && (await lookAt(host, work));
    if (!now || call.signal.aborted) return endedBy(waits);
    if ('code' in now) return withdrawn(now);
    const lost = await validateApprovedDispatch?.();
    if (lost) return withdrawn(lost);
    // The user has agreed to what he saw, and to nothing else.
    if (now.documentHash !== shown.documentHash) {
      if (!now.asksAgain) return withdrawn(now.ifChanged ? faultIn(failure(now.ifChanged)) : CHANGED);
      shown = now;
      return (await putToUser()) ? decided() : withdrawn(CHANGED);
    }
    const fault = await passedOn(work, choice);
    if (fault) return withdrawn(fault);
    if (choice === 'always') grants.grant(method, params);
    return { status: 'awaiting-approval', canonicalState: 'approved' };
  }

  if (!(await putToUser())) return { isAllowed: false };
  const { targets = [], intent } = first;
  work.onQuestion?.({ actionId, preview: { targets, ...(intent && { intent }) } });
  const step = await decided();
  return {
    isAllowed: (await record.advance(step)) && step.canonicalState === 'approved',
    documentHash: shown.documentHash,
    edits,
  };
}

/** By its user, with the next step back; and nothing is paid for, nor trusted from then on. */
const isTakenBack = (
  method: string,
  params: JsonObject,
  targets: NonNullable<MethodPreview['targets']>,
): boolean =>
  agentTool(method)?.proof === 'ledger' && !mustAskEachTime(method, params) && !targets.some(isCostlier);

/** Why whoever carries it out didn't take the user's word. */
const passedOn = (
  { method, call, record }: ActionWork,
  choice: ApprovalChoice,
): Promise<ReceiptError | undefined> =>
  Promise.resolve(method.answered?.(choice, call, record.now().params)).then(() => undefined, faultIn);

const faultIn = (given: unknown): ReceiptError => ({
  code: failureOf(given).code,
  message: messageOf(given),
});

/** The user has stopped the request, or whoever asked no longer waits. */
const endedBy = ({ reason }: AbortSignal): ActionStep =>
  (reason as Error).name === 'AbortError' ? cancelled(STOPPED_BY_USER) : withdrawn(EXPIRED);

/** What it would do now, or why it can't be done. */
async function lookAt(
  { savePage, startedWith }: ApprovalHost,
  { method, record, call, sends, order }: ActionWork,
): Promise<Partial<MethodPreview> | ReceiptError> {
  const { params, projectId } = record.now();
  try {
    await savePage(projectId);
    // Without any it is free by now.
    if (order) return { targets: [], documentHash: (await method.orderOf?.(params, call))?.digest ?? '' };
    const seen: Partial<MethodPreview> = (await method.preview?.(params, call)) ?? {};
    const { method: name } = method.declaration;
    const { program, targets = [] } = seen;
    // By its command nobody knows what a program does: the agent may have written it a moment ago.
    const isStarted = program ? isNonBlank(program.command) : startsProgram(name, params);
    // Files are named by whoever has looked at them, or can't be deleted.
    if ((targets.length > 0 && !program && !isStarted) || seen.files) return seen;
    const sent = sends && !seen.call?.includes(sends) ? [{ id: sends, title: openedAs(sends) }] : [];
    const named = [
      ...(targets.length > 0 ? targets : namedTargets(name, params)),
      ...(program ? programOf(program) : []),
    ];
    const files = isStarted ? ((await startedWith?.(projectId, program ?? params)) ?? []) : [];
    const told = files.map((title, at) => ({ id: `file-${at}`, title }));
    return { ...seen, targets: [...sent, ...named, ...told], ...basisOfFiles(files) };
  } catch (thrown) {
    return faultIn(thrown);
  }
}

function namedTargets(method: string, params: JsonObject) {
  const changes = trustChanges(method, params);
  const told = changesIfLed(method, params).filter(
    ({ title }) => !changes.some((change) => change.title === title),
  );
  const deleted = productDeletionTargets(method, params).map(({ id }) => ({ id, title: id }));
  return [...changes, ...told, ...deleted];
}
