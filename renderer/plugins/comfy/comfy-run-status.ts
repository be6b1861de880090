// What a workflow editor shows of a run, and the way from its submission to its results on the canvas.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { type ComfyRunReceipt, isTerminalRun } from '../../../config/contracts/comfy/comfy-run.ts';
import { failure, failureOf, thrown } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';

export type ComfyRunPhase =
  | 'offline'
  | 'ready'
  | 'queued'
  | 'running'
  | 'cancelling'
  | 'cancellation-unknown'
  | 'submission-unknown'
  | 'completed'
  | 'cancelled'
  | 'error';

export interface ComfyEditorRunStatus {
  readonly connected: boolean;
  readonly phase: ComfyRunPhase;
  readonly promptId: string | undefined;
  readonly progress: number;
  readonly lastHistory: JsonObject | undefined;
  readonly outputs: readonly unknown[];
  readonly error: unknown;
}

/** Of the run that an editor shows. */
export interface ComfyRunIdentity {
  readonly projectId: string;
  readonly canvasId: string;
  readonly nodeId: string;
  readonly editSessionId: string;
  readonly runId: string;
  readonly promptId: string | undefined;
}

export const NO_RUN: ComfyEditorRunStatus = Object.freeze({
  connected: false,
  phase: 'offline',
  promptId: undefined,
  progress: 0,
  lastHistory: undefined,
  outputs: [],
  error: undefined,
});

/** Told of the status; what comes of a run that is no longer shown is dropped. */
export type TellStatus = (status: Partial<ComfyEditorRunStatus>) => void;

const PHASES = { succeeded: 'completed', failed: 'error', cancelled: 'cancelled' } as const;
/**
 * Bounds a single wait of 30 minutes, not the run: awaitComfyRunAndPromote asks again as long as
 * the run is still working.
 */
const LONG_WAIT_MS = 1_800_000;
const UNKNOWN_WAIT_MS = 5000;
const CANCEL_WAIT_MS = 300_000;
/**
 * Fixed marks for the stages, not measured progress; a finished run stays at 95 until its outputs
 * are promoted.
 */
const PROGRESS = { queued: 5, running: 15, made: 95, done: 100 };
export const RUNNING = { phase: 'running', progress: PROGRESS.running } as const;

/**
 * Undefined means the run has not reached a known end, as with 'running'. The own-property check
 * keeps inherited names such as 'toString' from passing as a status.
 */
export const terminalPhase = ({ status }: Pick<ComfyRunReceipt, 'status'>): ComfyRunPhase | undefined =>
  Object.hasOwn(PHASES, status) ? PHASES[status as keyof typeof PHASES] : undefined;

/** An answer for another run would put its results on the wrong card. */
export function requireOwnAnswer(
  run: ComfyRunReceipt,
  { runId, projectId }: ComfyRunIdentity,
): ComfyRunReceipt {
  // The run id must match, while a project id may be absent from the answer and counts against it
  // only when it differs.
  const isOwn = run.runId === runId && (run.projectId === undefined || run.projectId === projectId);
  if (!isOwn) throw new Error('COMFY_RUN_IDENTITY_MISMATCH');
  return run;
}

/**
 * Reports the present state, waits for the end, then promotes the outputs. A cancelled run
 * resolves with nothing promoted; a failed or unclear one rejects after its phase has been told.
 */
export async function awaitComfyRunAndPromote(
  identity: ComfyRunIdentity,
  backend: LocalBackend,
  tell: TellStatus,
  placeOfResult: () => Point,
): Promise<{ terminal: ComfyRunReceipt; promoted: readonly unknown[] }> {
  const { projectId, runId } = identity;
  if (!backend.offers('comfyRunWait', 'comfyOutputPromote')) throw failure('comfy_editor_recovery_missing');
  let { promptId } = identity;
  if (backend.offers('comfyRunStatus')) {
    const run = requireOwnAnswer(await backend.comfyRunStatus({ projectId, runId }), identity);
    // The id the caller already holds wins; the backend's answer only fills a gap.
    promptId ??= run.promptId;
    if (promptId && (run.status === 'running' || run.status === 'queued')) {
      tell({ connected: true, phase: run.status, promptId, progress: PROGRESS[run.status] });
    }
  }
  // Without a prompt id the first wait lasts only 5 seconds. If it times out and the answer still
  // has no prompt id, isStillWorking is false and the run ends below as unknown.
  const timeoutMs = promptId ? LONG_WAIT_MS : UNKNOWN_WAIT_MS;
  let answer = await backend.comfyRunWait({ projectId, runId, timeoutMs });
  while (isStillWorking(answer)) {
    answer = await backend.comfyRunWait({ projectId, runId, timeoutMs: LONG_WAIT_MS });
  }
  // The failed answer is sorted out first, so its own error is thrown rather than an identity
  // mismatch.
  const terminal = requireOwnAnswer(requireAnswer(answer, 'comfy_editor_end_unchecked'), identity);
  const phase = terminalPhase(terminal);
  // Even a 'succeeded' answer counts as unknown when it lacks a prompt id.
  if (!phase || !terminal.promptId) {
    tell({ phase: 'submission-unknown' });
    throw failure('comfy_editor_outcome_unknown');
  }
  const { outputs, history: lastHistory } = terminal;
  if (phase !== 'completed') {
    tell({ phase, promptId: terminal.promptId, progress: PROGRESS.done, lastHistory });
    if (phase === 'cancelled') return { terminal, promoted: [] };
    throw failure('comfy_editor_run_failed', { reason: failureText(terminal) });
  }
  // Outputs are shown before they are promoted. Should the promotion reject, the progress stays at
  // 95, since nothing further is told.
  tell({ phase, promptId: terminal.promptId, progress: PROGRESS.made, outputs, lastHistory });
  // The place is asked for only now, after a wait that may have taken hours, so it fits the canvas
  // as it is at the end.
  const answered = await backend.comfyOutputPromote({ projectId, runId, position: placeOfResult() });
  const promoted = 'outputs' in answered ? answered.outputs : [];
  tell({ progress: PROGRESS.done });
  return { terminal, promoted };
}

/** Only the time to wait is over: long films take hours. */
const isStillWorking = ({ timedOut, promptId, status, failure: lost }: ComfyRunReceipt): boolean =>
  timedOut === true && Boolean(promptId) && !lost && (status === 'queued' || status === 'running');

/**
 * Asks for the cancellation, and waits for the end only if the first answer is not already final.
 * The signal and isCurrent are checked once, before any request; a later abort does not interrupt
 * the work.
 */
export async function cancelComfyRunAndWait(
  identity: ComfyRunIdentity,
  isCurrent: () => boolean,
  backend: LocalBackend,
  tell: TellStatus,
  signal?: AbortSignal,
): Promise<JsonObject> {
  signal?.throwIfAborted();
  if (!isCurrent()) throw new Error('COMFY_RUN_IDENTITY_MISMATCH');
  if (!backend.offers('comfyRunCancel', 'comfyRunWait')) throw failure('comfy_editor_interrupt_missing');
  const { projectId, runId } = identity;
  const unknown = () => new Error('COMFY_CANCELLATION_OUTCOME_UNKNOWN');
  // A rejected request leaves open whether the run was stopped, so the status says so before the
  // original error goes on to the caller.
  const orUnknown = async <Answer>(work: Promise<Answer>): Promise<Answer> => {
    try {
      return await work;
    } catch (error) {
      tell({ phase: 'cancellation-unknown', error: failureOf(unknown()) });
      throw error;
    }
  };
  // The outputs and error keys are left out altogether when there is nothing to say, so the
  // partial status does not carry them as undefined.
  const apply = (run: ComfyRunReceipt, phase: ComfyRunPhase) =>
    tell({
      phase,
      progress: PROGRESS.done,
      lastHistory: run.history,
      ...(Array.isArray(run.outputs) && { outputs: run.outputs }),
      ...(phase === 'error' && { error: run.failure?.exceptionMessage || run.error || 'Comfy 运行失败' }),
    });

  const cancelled = await orUnknown(backend.comfyRunCancel({ projectId, runId, allowGlobalInterrupt: true }));
  // Strict: an answer without ok: true is a failure here, whereas the wait below fails only on ok:
  // false.
  requireAnswer(cancelled, 'comfy_editor_interrupt_failed', true);
  const phase = terminalPhase(cancelled);
  // The run may have ended by the time the cancellation is answered, even as 'completed'; that end
  // is reported as it is.
  if (phase) {
    apply(cancelled, phase);
    return { ...cancelled, phase };
  }
  tell({ phase: 'cancelling' });
  const terminal = await orUnknown(backend.comfyRunWait({ projectId, runId, timeoutMs: CANCEL_WAIT_MS }));
  requireAnswer(terminal, 'comfy_editor_end_unchecked');
  const end = terminalPhase(terminal);
  // Still no end after the 5 minutes of CANCEL_WAIT_MS: the outcome is told as unknown and thrown,
  // not taken for a cancellation.
  if (!end) {
    tell({ phase: 'cancellation-unknown', error: failureOf(unknown()) });
    throw unknown();
  }
  apply(terminal, end);
  // Later spreads win, so fields of the final answer replace those of the cancellation, and phase
  // replaces both.
  return { ...cancelled, ...terminal, phase: end, terminal };
}

/** The status of a run that was found again. */
export function statusOfFoundRun(run: ComfyRunReceipt): ComfyEditorRunStatus {
  const { status, promptId, history: lastHistory, materializedOutputs, outputs } = run;
  // Ends are mapped first; 'unknown' becomes 'submission-unknown', and other statuses such as
  // 'queued' serve as the phase unchanged.
  const phase = terminalPhase(run) ?? (status === 'unknown' ? 'submission-unknown' : status);
  return {
    connected: true,
    phase: phase as ComfyRunPhase,
    promptId,
    progress: isTerminalRun(run) ? PROGRESS.done : status === 'running' ? PROGRESS.running : PROGRESS.queued,
    lastHistory,
    outputs: materializedOutputs ?? outputs,
    error: undefined,
  };
}

/**
 * Returns the answer itself when it is good, so calls can be nested. With no ok field it passes by
 * default and throws when isStrict is set.
 */
export function requireAnswer<Answer extends object>(
  answer: Answer,
  otherwise: string,
  isStrict = false,
): Answer {
  const { ok, error } = answer as { ok?: unknown; error?: unknown };
  if (ok !== false && (!isStrict || ok === true)) return answer;
  // The answer's own error goes before the general code in otherwise.
  throw error ? thrown(answer) : failure(otherwise);
}

/**
 * Gives 'Type: message' when an exception type is known, otherwise the bare status, such as
 * 'failed'.
 */
function failureText({ failure: failed, status }: ComfyRunReceipt): string {
  const { exceptionType, exceptionMessage = '' } = failed ?? {};
  return exceptionType ? `${exceptionType}: ${exceptionMessage}` : status;
}
