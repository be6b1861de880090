// Turns the clips of a canvas into films: all of them in their order, or a single one. Whoever opens another project meanwhile
// sees nothing of it there.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { type Failure, failure, failureOf } from '../../config/contracts/failure.ts';
import { textOf } from '../../config/contracts/json-values.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { GenerationOptions } from '../canvas-view/cards/canvas-cards.ts';
import { type FilmLengths, planBatch } from '../media-generation/batches/batch-plan.ts';
import { batchFailure, type NodeBatches } from '../media-generation/batches/node-batches.ts';
import { orderClips } from '../media-generation/clips/clip-order.ts';
import type { NodePatch } from '../media-generation/failures/failed-node.ts';
import { guardPersistenceMethods } from '../persistence/persistence-registry.ts';
import type { CommitNodeResult } from './node-result.ts';

type OnNode = (nodeId: string, patch: NodePatch) => void | Promise<void>;

/** Runs clips on ComfyUI. */
export interface ClipExecutionManager {
  executeSingleClip(
    document: CanvasDocument,
    clipId: string,
    onClipUpdate: OnNode,
    previousTailFrame: undefined,
    projectId: string,
    forPhone?: boolean,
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

interface Place {
  readonly projectId: string;
  readonly canvasId: string;
}

export interface ClipRunCollaborators {
  openCanvas(): ShownCanvas;
  canPrepareGeneration(): boolean;
  prepareDocument(document: CanvasDocument): Promise<CanvasDocument>;
  /** As it is stored by then. */
  readDocument(place: Place): Promise<CanvasDocument>;
  /** Made by the first run that needs it. */
  manager(): Promise<ClipExecutionManager>;
  /** Gives the shots without a model that of the others. */
  shareModel(): void;
  /** As the card itself does it, with whichever model it has. */
  generateCard(
    nodeId: string,
    node: CanvasNode | undefined,
    document: CanvasDocument,
    options: GenerationOptions,
  ): Promise<unknown>;
  readonly batches: Pick<NodeBatches, 'runNodeBatch' | 'nodeBatchOf'>;
  choose: Parameters<typeof planBatch>[2];
  lengthOf: (document: CanvasDocument) => FilmLengths;
  commitResult: CommitNodeResult;
  updateNode(nodeId: string, patch: NodePatch): void;
  alert(text: string): void;
}

export interface ClipRunState {
  /** Why films of a canvas weren't made, for its user. */
  readonly notice: { readonly canvas: ShownCanvas; readonly reason: Failure } | null;
}

export interface ClipRequest {
  readonly projectId: string;
  readonly document: CanvasDocument;
  readonly forPhone?: boolean;
}

export interface ClipRuns {
  readonly state: StoreApi<ClipRunState>;
  handleRunAllPipeline(): Promise<void>;
  handleGenerateSingleClip(clipId: string, request: ClipRequest): Promise<void>;
  /** Runs go on without their window: their films come into the clips that wait for them. */
  takeUpPendingClips(): Promise<void>;
}

interface RunUnderWay {
  readonly ended: Promise<unknown>;
  /** Its card says how it ended, and can be pressed again. */
  isShownAsOver: boolean;
}

const STUDIO = 'clip_studio';

/** Of the batch that makes all shots of a canvas. */
export const shotBatchId = ({ projectId, canvasId }: Place): string =>
  JSON.stringify(['shots', projectId, canvasId]);

export function createClipRuns(collaborators: ClipRunCollaborators): ClipRuns {
  const { openCanvas, manager, commitResult, batches } = collaborators;
  const state = createStore<ClipRunState>(() => ({ notice: null }));
  /** One at a time: the next may go on from its last frame. */
  let underWay: RunUnderWay | undefined;

  const tell = (canvas: ShownCanvas, error: unknown) => {
    if (openCanvas() === canvas) state.setState({ notice: { canvas, reason: failureOf(error) } });
  };

  /** Into the canvas where the run was begun, whichever is open. */
  const clipUpdates =
    (place: Place): OnNode =>
    (nodeId, patch) =>
      commitResult(place, nodeId, patch, { kind: 'video', operation: 'generate' });

  async function runAll(canvas: ShownCanvas): Promise<void> {
    const { projectId, canvasId } = canvas;
    const id = shotBatchId(canvas);
    collaborators.shareModel();
    const document = await collaborators.prepareDocument(canvas.getDocument());
    const { choose, lengthOf } = collaborators;
    const plan = await planBatch(document, orderClips(document).clips, choose, lengthOf(document));
    if (!plan || batches.nodeBatchOf(id)) return;
    const studio = document.nodes.find(({ type }) => type === STUDIO);
    const show = (patch: NodePatch) =>
      studio && openCanvas() === canvas && collaborators.updateNode(studio.id, patch);
    show({ status: 'rendering', progress: 10 });
    const faults = await batches.runNodeBatch({
      ...plan,
      id,
      projectId,
      readDocument: () => collaborators.readDocument({ projectId, canvasId }),
      async generate(nodeId, node, now) {
        while (underWay) await underWay.ended.catch(() => {});
        return collaborators.generateCard(nodeId, node, now, {
          scope: { projectId, canvasId },
          inBatch: true,
        });
      },
    });
    const { status, progress = 0 } = dataOf(studio);
    const before = status === 'ready' ? { status, progress } : { status: 'idle', progress: 0 };
    const failed = batchFailure(faults);
    show(failed ? before : { status: 'rendering', progress: 90 });
    if (failed) throw failed;
  }

  const runs: ClipRuns = {
    state,
    async handleRunAllPipeline() {
      if (!collaborators.canPrepareGeneration()) {
        return collaborators.alert('当前工程仍在准备中，尚未启动母带渲染。');
      }
      const canvas = openCanvas();
      state.setState({ notice: null });
      await runAll(canvas).catch((error) => tell(canvas, error));
    },
    async handleGenerateSingleClip(clipId, { projectId, document, forPhone }) {
      const before = underWay;
      if (before && !before.isShownAsOver) throw failure('clip_run_busy');
      const canvas = openCanvas();
      const canvasId = textOf(document.canonicalCanvasId) || canvas.canvasId;
      const work = async () => {
        // What is still noted of it would be taken for the run of this one.
        await before?.ended.catch(() => {});
        const execution = await manager();
        const update = clipUpdates({ projectId, canvasId });
        const onClipUpdate: OnNode = (nodeId, patch) => {
          own.isShownAsOver = patch.status !== 'generating';
          return update(nodeId, patch);
        };
        await execution.executeSingleClip(document, clipId, onClipUpdate, undefined, projectId, forPhone);
      };
      const own: RunUnderWay = { isShownAsOver: false, ended: Promise.resolve().then(work) };
      underWay = own;
      try {
        await own.ended;
      } finally {
        if (underWay === own) underWay = undefined;
      }
    },
    async takeUpPendingClips() {
      const { projectId, canvasId, getDocument } = openCanvas();
      const document = getDocument();
      const waiting = document.nodes.filter(isPendingClip);
      if (waiting.length === 0) return;
      const execution = await manager();
      const update = clipUpdates({ projectId, canvasId });
      await Promise.allSettled(
        waiting.map((clip) => execution.takeUpClip(document, clip, update, projectId)),
      );
    },
  };
  // Whoever quits ends the ComfyUI of this machine too, and with it a film that took an hour so far: he is told first.
  guardPersistenceMethods(runs, ['handleGenerateSingleClip'], 'window_work_under_way');
  return Object.freeze(runs);
}

/** Its run may still end well. */
export const isPendingClip = (node: CanvasNode): boolean =>
  node.type === 'clip' && Boolean(dataOf(node).pendingClipRun?.runId);
