/*
 * Makes the clips of a canvas on ComfyUI, each by one run of the server. A window that is closed, an answer
 * that is lost or a second click therefore never makes a second film: whoever comes next goes on with the same run.
 */
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { comfyClipRunId } from '../../../config/contracts/comfy/comfy-clip-run-identity.ts';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { dataOf, type NodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasScope } from '../../backend/canvas-scope.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { failedNode } from '../failures/failed-node.ts';
import { describeGenerationFailure } from '../failures/generation-failures.ts';
import type { ClipOfRun } from '../generation-request.ts';
import { followNodeRun } from '../recovery/awaited-runs.ts';
import { type Clip, clipPredecessors, clipsByTime, isChained } from './clip-order.ts';
import { clipForRun } from './clip-request.ts';
import { type ClipOutputs, type ClipTailFrame, clipOutputsOf, tailReference } from './clip-tail.ts';
import { createLifecycleClient, type LifecycleAuthority, type PendingClipRun } from './lifecycle-client.ts';

export type NodeUpdate = (nodeId: string, change: Stored<NodeData>) => unknown;

export interface ExecutionManagerOptions {
  readonly lifecycleAuthority?: LifecycleAuthority;
  readonly runIdFactory?: () => string;
  readonly announce?: (notice: { kind: 'media'; projectId: string; taskId: string }) => unknown;
  backendOf(scope?: CanvasScope): LocalBackend;
  /** Makes the film of a clip and brings it into the clip. */
  generate(scope: CanvasScope, clip: Clip, document: CanvasDocument, run: ClipOfRun): Promise<unknown>;
}

interface ClipToRun {
  readonly projectId: string;
  readonly document: CanvasDocument;
  readonly clip: Clip;
  /** Of the clip that it goes on from. */
  readonly tailFrame: ClipTailFrame | undefined;
  /** What an earlier window has begun. */
  readonly pending: PendingClipRun | undefined;
  /** The server has heard of it. */
  readonly isSubmitted: boolean;
  readonly forPhone: boolean | undefined;
}

const UNKNOWN = ['outcome-unknown', 'submitted'];
const FRUITLESS: readonly string[] = ['unknown', 'failed', 'cancelling', 'cancelled'];

const newRunId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

export function createExecutionManager(options: ExecutionManagerOptions) {
  const { lifecycleAuthority, runIdFactory = newRunId } = options;
  const lifecycle = createLifecycleClient({
    authority: lifecycleAuthority ?? options.backendOf(),
    ...(options.announce && { announce: options.announce }),
  });
  /** A second click joins the first. */
  const underWay = new Map<string, Promise<ClipOutputs>>();

  async function readRun({ projectId }: CanvasScope, runId: string): Promise<ComfyRunReceipt | undefined> {
    try {
      return await options.backendOf({ projectId }).comfyRunStatus({ projectId: projectId!, runId });
    } catch (error) {
      if (failureOf(error).code === 'comfy_run_not_found') return undefined;
      throw error;
    }
  }

  /** Of a film that was made before. */
  async function madeBefore(scope: CanvasScope, clip: Clip): Promise<ClipOutputs | undefined> {
    const { provenance, assetId } = dataOf(clip);
    const runId = provenance?.runId;
    const run = runId ? await readRun(scope, runId) : undefined;
    // Another film may have been put into the clip since.
    const isShown = run?.materializedOutputs?.some((output) => output.assetId === assetId);
    return run?.status === 'succeeded' && isShown ? clipOutputsOf(run) : undefined;
  }

  async function begin(
    projectId: string,
    canvasId: string | undefined,
    clipId: string,
  ): Promise<PendingClipRun> {
    const taskId = `node:${clipId}:run:${runIdFactory()}`;
    const runId = comfyClipRunId(projectId, taskId);
    const assetId = `clip-film:${runId}`;
    await lifecycle.generationStart(projectId, taskId, assetId, clipId);
    const state = { ...(canvasId && { canvasId }), comfySubmissionRunId: runId };
    await lifecycle.generationTransition(projectId, taskId, 'running', state);
    return { taskId, runId, assetId };
  }

  /** A run that may still end well keeps its task: the next start goes on with it. */
  async function noteFailure(projectId: string, pending: PendingClipRun, error: unknown): Promise<boolean> {
    const { taskId, assetId = '' } = pending;
    const { status } = describeGenerationFailure(error) ?? {};
    const isOpen = UNKNOWN.includes(status ?? '') || status === 'settlement';
    await (isOpen
      ? lifecycle.generationTransition(projectId, taskId, 'status_unknown')
      : lifecycle.fail(projectId, taskId, assetId, messageOf(error))
    ).catch((reason) => console.warn('[clips] the failure could not be recorded', reason));
    return isOpen;
  }

  async function runClip(
    { projectId, document, clip, tailFrame, isSubmitted, forPhone, ...known }: ClipToRun,
    onClipUpdate: NodeUpdate,
  ): Promise<ClipOutputs> {
    const { canonicalCanvasId: canvasId } = document;
    const scope = { projectId, ...(canvasId && { canvasId }) };
    const backend = options.backendOf(scope);
    let { pending } = known;
    try {
      const node = isSubmitted ? clip : await clipForRun(backend, document, clip, tailFrame);
      pending ??= await begin(projectId, canvasId, clip.id);
      const { taskId, runId } = pending;
      await onClipUpdate(clip.id, {
        status: 'generating',
        generationStatus: 'generating',
        progress: 0,
        errorMessage: '',
        generationFailure: undefined,
        pendingClipRun: { runId, taskId },
      });
      const tail = tailFrame && { tail: tailReference(tailFrame) };
      if (isSubmitted && backend) await followNodeRun(backend, scope, clip, runId, clip.id);
      else
        await options.generate(scope, node, document, {
          taskId,
          ...tail,
          isChained: isChained(document, clip),
          ...(forPhone && { forPhone }),
        });
    } catch (error) {
      const isOpen = pending !== undefined && (await noteFailure(projectId, pending, error));
      const failed = failedNode(clip, error, describeGenerationFailure(error));
      await onClipUpdate(clip.id, {
        ...failed,
        ...(failed.status === 'error' && { status: 'failed' }),
        generationStatus: 'failed',
        ...(!isOpen && { pendingClipRun: undefined }),
      });
      throw error;
    }
    const { taskId, runId, assetId = '' } = pending;
    await onClipUpdate(clip.id, {
      status: 'completed',
      generationStatus: 'completed',
      progress: 100,
      pendingClipRun: undefined,
    });
    // The film's own record belongs to the run; this one only kept its place.
    const done = { comfyRunId: runId };
    await lifecycle
      .finalize(projectId, taskId, assetId, done, { hidden: true })
      .catch((reason) => console.warn('[clips] the end could not be recorded', reason));
    const run = await readRun(scope, runId);
    return run ? clipOutputsOf(run) : { isMade: false };
  }

  /** What a window that is gone may have begun, and whether the server has heard of it. */
  async function pendingOf(document: CanvasDocument, clip: Clip, projectId: string) {
    const pending = await lifecycle.pendingClipRun(projectId, clip.id, document.canonicalCanvasId);
    const run = pending && (await readRun({ projectId }, pending.runId));
    const isAwaited = Boolean(dataOf(clip).pendingClipRun?.runId);
    if (!pending || !run || isAwaited || !FRUITLESS.includes(run.status)) {
      return { pending, isSubmitted: run !== undefined };
    }
    // Its user has cleared it away, and nothing is known to come of it.
    const { taskId, assetId = '' } = pending;
    await lifecycle.fail(projectId, taskId, assetId, 'COMFY_RUN_OUTCOME_UNKNOWN');
    return { pending: undefined, isSubmitted: false };
  }

  async function executeSingleClip(
    document: CanvasDocument,
    clipId: string,
    onClipUpdate: NodeUpdate,
    previousTailFrame?: ClipTailFrame,
    projectId = 'default',
    forPhone?: boolean,
  ): Promise<ClipOutputs> {
    const clip = clipsByTime(document).find(({ id }) => id === clipId);
    if (!clip) throw new Error('MEDIA_SOURCE_NODE_NOT_FOUND');
    const key = JSON.stringify([projectId, document.canonicalCanvasId, clipId]);
    const running = underWay.get(key);
    if (running) return running;
    const made = (async () => {
      const { pending, isSubmitted } = await pendingOf(document, clip, projectId);
      // What is under way was begun with its frame.
      const isBegun = previousTailFrame !== undefined || isSubmitted;
      const before = isBegun ? undefined : clipPredecessors(document, clipId).get(clipId);
      const tailFrame = previousTailFrame ?? (before && (await madeBefore({ projectId }, before))?.tailFrame);
      return runClip({ projectId, document, clip, tailFrame, pending, isSubmitted, forPhone }, onClipUpdate);
    })();
    underWay.set(key, made);
    try {
      return await made;
    } finally {
      underWay.delete(key);
    }
  }

  return Object.freeze({
    executeSingleClip,
    lifecycle,

    /** Begins nothing: a clip whose run never reached the server waits for it no more. */
    async takeUpClip(
      document: CanvasDocument,
      clip: Clip,
      onClipUpdate: NodeUpdate,
      projectId: string,
    ): Promise<void> {
      const { isSubmitted } = await pendingOf(document, clip, projectId);
      if (isSubmitted) {
        await executeSingleClip(document, clip.id, onClipUpdate, undefined, projectId);
        return;
      }
      const status = dataOf(clip).assetId ? 'completed' : 'idle';
      await onClipUpdate(clip.id, { status, generationStatus: undefined, pendingClipRun: undefined });
    },
  });
}
