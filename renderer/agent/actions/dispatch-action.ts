// Does what one call asks for, and proves it by what the project says. What was stopped gets a moment to tell how it ended.
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { describeGenerationFailure } from '../../media-generation/failures/generation-failures.ts';
import { isOutcomeUnknown, type MethodCall } from '../methods/agent-method.ts';
import type { ActionRecord, ActionStep } from './action-record.ts';
import type { ActionWork } from './action-work.ts';
import { evidenceOf, newestEntries } from './project-evidence.ts';
import { readSurfaceEvidence } from './surface-evidence.ts';
import type { ToolReceipt } from './tool-receipt.ts';

export interface DispatchHost {
  /** What the page hasn't saved yet comes first. */
  savePage(projectId: string): Promise<void>;
  /** Answers how to let the window close again. */
  guardExit(message: string): () => void;
}

const EXIT_MESSAGE = '对话任务仍在进行，请完成后重试退出。';
/** How long a stopped tool may take to tell how it ended. */
const STOP_GRACE_MS = 3000;
const AUDIT_AGAIN_MS = [2000, 10_000, 60_000];

const UNCONFIRMED: ActionStep = {
  status: 'outcome-unknown',
  canonicalState: 'unknown-after-dispatch',
  error: {
    code: 'CANCEL_ACK_REQUIRED',
    message: 'dispatch was already sent; cancellation requires an exact surface abort acknowledgement',
  },
};
const PROOF_REFUSED = /^agent_action_\w+_evidence_invalid$/;
const NOTHING_PROVEN = {
  result: undefined,
  surfaceHistoryRef: undefined,
  surfaceCanonicalRevision: undefined,
};
const STOPPED: ActionStep = {
  status: 'cancelled',
  canonicalState: 'cancelled',
  error: { code: 'SURFACE_ABORT_ACK', message: 'The tool was stopped before it changed anything.' },
};

/** Once the project knows of it. What can't be confirmed stays unknown; nobody repeats it by himself. */
export async function dispatchAction(host: DispatchHost, work: ActionWork): Promise<ToolReceipt> {
  const { record, call } = work;
  if (!(await record.advance({ status: 'running', canonicalState: 'dispatched' }))) return record.receipt();
  let seen: Pick<ToolReceipt, 'contentItems'> = {};
  const ended = execute(host, work, (contentItems) => {
    seen = { contentItems };
  });
  const stop = stoppedFor(call.signal, STOP_GRACE_MS);
  const isLate = await Promise.race([ended.then(() => false), stop.promise]);
  stop.forget();
  if (isLate) {
    await record.advance(UNCONFIRMED);
    void ended.then(() => work.onLateReceipt?.(record.receipt()));
  }
  return { ...record.receipt(), ...seen };
}

/** Ends with its record, however it went. */
async function execute(
  host: DispatchHost,
  { method, record, call, onLateReceipt }: ActionWork,
  show: (contentItems: NonNullable<ToolReceipt['contentItems']>) => void,
): Promise<void> {
  const { params, projectId } = record.now();
  const { mutates } = method;
  let release: (() => void) | undefined;
  try {
    release = host.guardExit(EXIT_MESSAGE);
    if (mutates) await host.savePage(projectId);
    call.signal.throwIfAborted();
    const result = await method.execute(params, call);
    const { data, contentItems } = result;
    if (contentItems) show(contentItems);
    const evidence = mutates ? readSurfaceEvidence(data, record.now()) : undefined;
    const { historyRef, canonicalRevision, registrySettlement } = evidence ?? {};
    const end: ActionStep = {
      status: 'succeeded',
      canonicalState: 'completed',
      // A dry run has changed nothing, and needs no proof.
      mutates: evidence !== undefined,
      result: data,
      ...(historyRef && { surfaceHistoryRef: historyRef }),
      ...(canonicalRevision && { surfaceCanonicalRevision: canonicalRevision }),
      ...(registrySettlement && { registrySettlement }),
      error: undefined,
    };
    if (!(await record.advance(end))) void auditLater(record, end, onLateReceipt);
  } catch (thrown) {
    const proven = mutates ? await provenStep(record, call) : undefined;
    const isSettled = proven && ((await record.advance(proven)) || !isRefusedAsProof(record.now()));
    if (!isSettled) await record.advance({ ...NOTHING_PROVEN, ...endOf(thrown, call.signal) });
  } finally {
    release?.();
  }
}

/** It is done, and only the project couldn't be written: that is tried again, and nothing else. */
async function auditLater(
  record: ActionRecord,
  end: ActionStep,
  onLateReceipt: ActionWork['onLateReceipt'],
): Promise<void> {
  for (const wait of AUDIT_AGAIN_MS) {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer: { unref?(): void } | number = setTimeout(resolve, wait);
    // It keeps no program from ending.
    if (typeof timer === 'object') timer.unref?.();
    await promise;
    if (await record.advance(end)) return onLateReceipt?.(record.receipt());
  }
}

/** What it had written by then is only the beginning of what it was to do. */
const isRefusedAsProof = ({ error }: AgentAction): boolean => PROOF_REFUSED.test(error?.message ?? '');

/** The change may be there, and only the answer was lost. */
async function provenStep(record: ActionRecord, { backend }: MethodCall): Promise<ActionStep | undefined> {
  const action = record.now();
  const entries = await newestEntries(backend, action.projectId).catch(() => []);
  return evidenceOf(action, entries);
}

function endOf(thrown: unknown, signal: AbortSignal): ActionStep {
  if (signal.aborted && (thrown as Error).name === 'AbortError') return STOPPED;
  const error = { code: failureOf(thrown).code, message: messageOf(thrown) };
  if (isOutcomeUnknown(thrown)) return { ...UNCONFIRMED, error };
  // How far it had come decides whether it may be tried again.
  const result = describeGenerationFailure(thrown);
  return { status: 'failed', canonicalState: 'failed', error, ...(result && { result }) };
}

/** Completes once a signal has been aborted for this long. */
function stoppedFor(signal: AbortSignal, ms: number) {
  const { promise, resolve } = Promise.withResolvers<true>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = () => {
    timer = setTimeout(resolve, ms, true);
  };
  if (signal.aborted) wait();
  else signal.addEventListener('abort', wait, { once: true });
  const forget = () => {
    clearTimeout(timer);
    signal.removeEventListener('abort', wait);
  };
  return { promise, forget };
}
