// Turns the clips of a canvas into films: all of them in their order, or a single one. A window runs them for one canvas at a
// time; whoever opens another project meanwhile sees nothing of it there.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { NodePatch } from '../../media-generation/failures/failed-node.ts';
import type { MediaOperationRecord } from '../../media-generation/operations/media-operations.ts';
import { guardPersistenceMethods } from '../../persistence/persistence-registry.ts';
import type { ExecutionManagerHolder } from './execution-manager-holder.ts';
import type { CommitNodeResult } from './node-result.ts';

type OnNode = (nodeId: string, patch: NodePatch) => void | Promise<void>;

/** Runs clips on ComfyUI. */
export interface ClipExecutionManager {
  updateConfig(
    serviceUrl: string,
    cloudApiKey: string,
    cloudBaseUrl: string,
    launchArgs: string,
    managedRoot: string,
    options: JsonObject,
  ): void;
  getComfyService(): { setCallbacks(callbacks: ComfyServiceCallbacks): void };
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

export interface ComfyServiceCallbacks {
  onStatusChange(connected: boolean): void;
  onProgress(progress: { percentage: number }): void;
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
  /** The connection to ComfyUI that this machine uses, over what the canvas remembers. */
  connectionSettings(): Promise<JsonObject>;
  manager: ExecutionManagerHolder<ClipExecutionManager>;
  commitResult: CommitNodeResult;
  updateNode(nodeId: string, patch: NodePatch): void;
  publishOperation(nodeId: string, projectId: string, record: MediaOperationRecord): void;
  clearOperation(nodeId: string, operationId: string): void;
  alert(text: string): void;
}

export interface ClipRunState {
  readonly isComfyOnline: boolean;
  /** What keeps the media service from working, for the user. */
  readonly comfyConfigNotice: Failure | null;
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

const NOT_READY = '媒体服务尚未准备好，任务与当前设置已保留。';
const UNDER_WAY: readonly unknown[] = ['generating', 'queued'];
const ENDED: readonly unknown[] = ['completed', 'failed'];
const SERVICE_OPTIONS = [
  'inferenceServiceMode',
  'remoteComfyIp',
  'remoteComfyPort',
  'remoteComfyHttps',
  'remoteComfyTokenEnv',
];
const progressId = (nodeId: string) => `clip-progress:${nodeId}`;

export function createClipRuns(collaborators: ClipRunCollaborators): ClipRuns {
  const { openCanvas, manager, commitResult, canPrepareGeneration } = collaborators;
  const state = createStore<ClipRunState>(() => ({
    isComfyOnline: false,
    comfyConfigNotice: null,
    pipelineCanvas: null,
  }));
  let run: RunScope | null = null;

  const isShown = ({ canvas, canvasId }: RunScope) => openCanvas() === canvas && canvas.canvasId === canvasId;
  const tell = ({ canvas }: RunScope, error: unknown) => {
    if (openCanvas() === canvas) state.setState({ comfyConfigNotice: failureOf(error) });
  };

  function onProgress({ percentage: progress }: { percentage: number }): void {
    if (!run || !isShown(run)) return;
    const { projectId, canvasId, canvas } = run;
    const clip = canvas
      .getDocument()
      .nodes.find(({ type, data }) => type === 'clip' && UNDER_WAY.includes(data.status));
    if (!clip) return;
    collaborators.publishOperation(clip.id, projectId, {
      operationId: progressId(clip.id),
      actionId: 'video.generate',
      canvasId,
      progress,
      status: 'running',
      stage: 'comfy-submitted',
      cancelable: false,
    });
  }

  async function applyExecutionSettings(
    execution: ClipExecutionManager,
    document: CanvasDocument,
  ): Promise<void> {
    try {
      const settings = { ...objectOf(document.settings), ...(await collaborators.connectionSettings()) };
      const { localComfyUrl, cloudApiKey, cloudBaseUrl, comfyLaunchArgs, comfyuiManagedRoot } = settings;
      execution.updateConfig(
        textOf(localComfyUrl),
        textOf(cloudApiKey),
        textOf(cloudBaseUrl),
        textOf(comfyLaunchArgs),
        textOf(comfyuiManagedRoot),
        Object.fromEntries(SERVICE_OPTIONS.map((option) => [option, settings[option]])),
      );
      state.setState({ comfyConfigNotice: null });
    } catch (error) {
      state.setState({ comfyConfigNotice: failureOf(new Error(NOT_READY)) });
      throw error;
    }
    execution.getComfyService().setCallbacks({
      onStatusChange: (isComfyOnline) => state.setState({ isComfyOnline }),
      onProgress,
    });
  }

  /** Into the canvas where the run was begun, whichever is open. */
  const clipUpdates =
    ({ projectId, canvasId }: RunScope): OnNode =>
    async (nodeId, patch) => {
      await commitResult({ projectId, canvasId }, nodeId, patch, { kind: 'video', operation: 'generate' });
      if (ENDED.includes(patch.status)) collaborators.clearOperation(nodeId, progressId(nodeId));
    };

  function begin(projectId: string, { canonicalCanvasId }: CanvasDocument): RunScope {
    const canvas = openCanvas();
    run = { canvas, projectId, canvasId: textOf(canonicalCanvasId) || canvas.canvasId };
    return run;
  }
  const configured = (document: CanvasDocument) =>
    manager.get((execution) => applyExecutionSettings(execution, document));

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
        const execution = await configured(document);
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
      if (run && remote) throw new Error('桌面端已有片段渲染任务。');
      if (run) return;
      const { projectId, getDocument } = openCanvas();
      const own = begin(remote?.projectId ?? projectId, remote?.document ?? getDocument());
      try {
        const document = remote?.document ?? (await collaborators.prepareDocument(getDocument()));
        const execution = await configured(document);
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
      const execution = await configured(document);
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
export const isPendingClip = ({ type, data }: CanvasNode): boolean =>
  type === 'clip' && textOf(objectOf(data.pendingClipRun).runId) !== '';
