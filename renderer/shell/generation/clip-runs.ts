// Turns the clips of a canvas into films: all of them in their order, or a single one. A window runs them for one canvas at a
// time; whoever opens another project meanwhile sees nothing of it there.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failure, failureOf } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { NodePatch } from '../../media-generation/failures/failed-node.ts';
import { guardPersistenceMethods } from '../../persistence/persistence-registry.ts';
import type { CommitNodeResult } from './node-result.ts';

type OnNode = (nodeId: string, patch: NodePatch) => void | Promise<void>;

/** Runs clips on ComfyUI. */
export interface ClipExecutionManager {
  executeAllPipeline(
    document: CanvasDocument,
    onClipUpdate: OnNode,
    onNodeUpdate: OnNode,
    projectId: string,
  ): Promise<void>;
  executeSingleClip(
    document: CanvasDocument,
    clipId: string,
    onClipUpdate: OnNode,
    previousTailFrame: undefined,
    projectId: string,
  ): Promise<unknown>;
  /** Goes on with what an earlier window has begun, and begins nothing. */
  takeUpClip(
    document: CanvasDocument,
    clip: CanvasNode,
    onClipUpdate: OnNode,
    projectId: string,
  ): Promise<void>;
}

/** The canvas that a window shows. Opening a project makes another one, also for the same project. */
export interface ShownCanvas {
  readonly projectId: string;
  readonly canvasId: string;
  getDocument(): CanvasDocument;
}

export interface ClipRunCollaborators {
  openCanvas(): ShownCanvas;
  canPrepareGeneration(): boolean;
  prepareDocument(document: CanvasDocument): Promise<CanvasDocument>;
  /** Made by the first run that needs it. */
  manager(): Promise<ClipExecutionManager>;
  commitResult: CommitNodeResult;
  updateNode(nodeId: string, patch: NodePatch): void;
  alert(text: string): void;
}

export interface ClipRunState {
  /** Why the films of a canvas can't be made, for its user. */
  readonly comfyConfigNotice: { readonly canvas: ShownCanvas; readonly reason: Failure } | null;
  /** Where all clips are being made. */
  readonly pipelineCanvas: ShownCanvas | null;
}

interface RunScope {
  readonly canvas: ShownCanvas;
  readonly projectId: string;
  readonly canvasId: string;
}

export interface RemoteClipRequest {
  readonly projectId: string;
  readonly document: CanvasDocument;
}

export interface ClipRuns {
  readonly state: StoreApi<ClipRunState>;
  handleRunAllPipeline(): Promise<void>;
  handleGenerateSingleClip(clipId: string, remote?: RemoteClipRequest): Promise<void>;
  /** Runs go on without their window: their films come into the clips that wait for them. */
  takeUpPendingClips(): Promise<void>;
}

export function createClipRuns(collaborators: ClipRunCollaborators): ClipRuns {
  const { openCanvas, manager, commitResult, canPrepareGeneration } = collaborators;
  const state = createStore<ClipRunState>(() => ({
    comfyConfigNotice: null,
    pipelineCanvas: null,
  }));
  let run: RunScope | null = null;

  const isShown = ({ canvas, canvasId }: RunScope) => openCanvas() === canvas && canvas.canvasId === canvasId;
  const tell = ({ canvas }: RunScope, error: unknown) => {
    if (openCanvas() === canvas) state.setState({ comfyConfigNotice: { canvas, reason: failureOf(error) } });
  };

  /** Into the canvas where the run was begun, whichever is open. */
  const clipUpdates =
    ({ projectId, canvasId }: RunScope): OnNode =>
    (nodeId, patch) =>
      commitResult({ projectId, canvasId }, nodeId, patch, { kind: 'video', operation: 'generate' });

  function begin(projectId: string, { canonicalCanvasId }: CanvasDocument): RunScope {
    const canvas = openCanvas();
    state.setState({ comfyConfigNotice: null });
    run = { canvas, projectId, canvasId: textOf(canonicalCanvasId) || canvas.canvasId };
    return run;
  }

  const runs: ClipRuns = {
    state,
    async handleRunAllPipeline() {
      if (!canPrepareGeneration()) {
        return collaborators.alert('当前工程仍在准备中，尚未启动母带渲染。');
      }
      if (run) return;
      const { projectId, getDocument } = openCanvas();
      const own = begin(projectId, getDocument());
      state.setState({ pipelineCanvas: own.canvas });
      try {
        const document = await collaborators.prepareDocument(getDocument());
        const execution = await manager();
        const onNode: OnNode = (nodeId, patch) => {
          if (isShown(own)) collaborators.updateNode(nodeId, patch);
        };
        await execution.executeAllPipeline(document, clipUpdates(own), onNode, projectId);
      } catch (error) {
        tell(own, error);
      } finally {
        run = null;
        state.setState({ pipelineCanvas: null });
      }
    },
    async handleGenerateSingleClip(clipId, remote) {
      if (!remote && !canPrepareGeneration()) {
        return collaborators.alert('当前工程仍在准备中，尚未启动片段渲染。');
      }
      if (run && remote) throw failure('clip_run_busy');
      if (run) return;
      const { projectId, getDocument } = openCanvas();
      const own = begin(remote?.projectId ?? projectId, remote?.document ?? getDocument());
      try {
        const document = remote?.document ?? (await collaborators.prepareDocument(getDocument()));
        const execution = await manager();
        await execution.executeSingleClip(document, clipId, clipUpdates(own), undefined, own.projectId);
      } catch (error) {
        tell(own, error);
        if (remote) throw error;
      } finally {
        run = null;
      }
    },
    async takeUpPendingClips() {
      const { projectId, canvasId, getDocument } = openCanvas();
      const document = getDocument();
      const waiting = document.nodes.filter(isPendingClip);
      if (waiting.length === 0) return;
      const execution = await manager();
      const update = clipUpdates({ canvas: openCanvas(), projectId, canvasId });
      await Promise.allSettled(
        waiting.map((clip) => execution.takeUpClip(document, clip, update, projectId)),
      );
    },
  };
  // Whoever quits ends the ComfyUI of this machine too, and with it a film that took an hour so far: he is told first.
  const orders = ['handleRunAllPipeline', 'handleGenerateSingleClip'] as const;
  guardPersistenceMethods(runs, orders, 'window_work_under_way');
  return Object.freeze(runs);
}

/** Its run may still end well. */
export const isPendingClip = (node: CanvasNode): boolean =>
  node.type === 'clip' && Boolean(dataOf(node).pendingClipRun?.runId);
