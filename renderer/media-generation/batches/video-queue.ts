// Makes the films of several nodes one after another. The first that isn't confirmed ends the queue: nothing is paid for
// blindly.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failure, failureOf } from '../../../config/contracts/failure.ts';
import { betweenGestures } from '../../persistence/between-gestures.ts';
import { pause } from '../../persistence/pause.ts';
import {
  flushPersistenceScope,
  isPersistencePreparing,
  registerExitGuard,
} from '../../persistence/persistence-registry.ts';
import { hasNodeMedia, planVideoQueue } from './plan-video-queue.ts';

export interface VideoQueueState {
  readonly phase: 'running' | 'stopping' | 'stopped' | 'succeeded' | 'failed';
  readonly nodeIds: readonly string[];
  /**
   * Counts only films whose media was found in the stored document afterwards; those that had one
   * already go to skipped.
   */
  readonly completed: number;
  readonly skipped: number;
  readonly message: string;
  readonly currentNodeId?: string;
  /** Why it ended. */
  readonly cause?: Failure;
}

export interface VideoQueueRequest {
  readonly projectId: string;
  readonly nodeIds: readonly string[];
  readDocument(): Promise<CanvasDocument>;
  generate(nodeId: string, node: CanvasNode, document: CanvasDocument): Promise<unknown>;
}

const LOOK_MS = 200;
const BUSY = '视频队列仍在执行，请先停止队列并等待当前任务结束。';

/** What is on the screen, once it is stored. */
export async function readStored(
  projectId: string,
  readDocument: () => Promise<CanvasDocument>,
): Promise<CanvasDocument> {
  // Drafts are checkpointed and the canvas is flushed before the read. In the other order the
  // document could lack the latest edits.
  await betweenGestures(() =>
    flushPersistenceScope({ projectId, resource: 'canvas' }, { checkpointDrafts: true }),
  );
  return readDocument();
}

/** Who is about to quit and then stays finds his queue at work: what is refused meanwhile is begun afterwards. */
async function onceItStays(begin: () => Promise<unknown>): Promise<void> {
  for (;;) {
    // Waits for as long as the window prepares to close, looking again every 200 ms.
    while (isPersistencePreparing()) await pause(LOOK_MS);
    try {
      await begin();
      return;
    } catch (error) {
      // Only a refusal because of that saving is tried again. Any other failure goes to the caller
      // at once, so an order that may have been sent isn't repeated.
      if (failureOf(error).code !== 'window_awaits_saving') throw error;
    }
    await pause(LOOK_MS);
  }
}

export function createVideoQueues() {
  // A state outlives its run so that the outcome can still be shown, while an entry in stops
  // exists only during the run.
  const states = new Map<string, VideoQueueState>();
  const stops = new Map<string, () => void>();
  const listeners = new Set<() => void>();
  const isActive = (projectId: string) =>
    ['running', 'stopping'].includes(states.get(projectId)?.phase ?? '');

  async function runVideoQueue(request: VideoQueueRequest): Promise<void> {
    const { projectId, nodeIds, readDocument, generate } = request;
    // The running state is set below before the first wait, so a second start for the project
    // can't slip in between.
    if (isActive(projectId)) return;
    const publish = (change: Partial<VideoQueueState>) => {
      // Each change makes a new object, by which subscribers that compare snapshots notice it. The
      // listeners are copied first, so one may unsubscribe while it is being told.
      states.set(projectId, { ...states.get(projectId)!, ...change });
      for (const listener of [...listeners]) listener();
    };
    const release = registerExitGuard(BUSY);
    let isStopped = false;
    // Changes are merged into the state that is there. Without this, the cause and current node of
    // an earlier run would show up in the new one.
    states.delete(projectId);
    publish({ phase: 'running', nodeIds, completed: 0, skipped: 0, message: '正在排队生成视频。' });
    // Only sets a flag and tells the listeners; the order at work isn't broken off.
    stops.set(projectId, () => {
      isStopped = true;
      publish({ phase: 'stopping', message: '当前视频结束后停止，后续视频不会提交。' });
    });
    const read = () => readStored(projectId, readDocument);
    const count = (name: 'completed' | 'skipped') => publish({ [name]: states.get(projectId)![name] + 1 });

    try {
      // The whole selection is checked before the first order, so an obstacle at the last film is
      // found before anything is made.
      const { missingPrompt, retained, unsupported } = planVideoQueue(await read(), nodeIds);
      if ([missingPrompt, retained, unsupported].some(({ length }) => length > 0)) {
        throw failure('video_queue_changed');
      }
      for (const nodeId of nodeIds) {
        if (isStopped) break;
        const document = await read();
        // Asked again because the stop may have come while the document was being stored and read.
        if (isStopped) break;
        const find = ({ nodes }: CanvasDocument) => nodes.find(({ id }) => id === nodeId);
        const node = find(document);
        if (!node) throw failure('video_queue_node_gone');
        // A film that got its media since the queue was started is counted and not ordered a
        // second time.
        if (hasNodeMedia(node)) {
          count('skipped');
          continue;
        }
        // The node is judged anew as it now stands. One that is no longer a film gives an empty
        // plan, which isn't ready either.
        if (!planVideoQueue(document, [nodeId]).ready) {
          throw failure('video_queue_node_unready');
        }
        publish({ currentNodeId: nodeId });
        await onceItStays(() => generate(nodeId, node, document));
        // That generate returned isn't proof enough: the stored node must now hold media, or the
        // queue ends here.
        const made = find(await read());
        if (!made || !hasNodeMedia(made)) throw failure('video_queue_result_unclear');
        count('completed');
      }
      // A stop during the last film still ends as stopped, even though no film was left to make.
      publish({
        currentNodeId: undefined,
        ...(isStopped
          ? { phase: 'stopped', message: '队列已停止，已生成素材和原任务已保留。' }
          : { phase: 'succeeded', message: '视频队列已完成。' }),
      });
    } catch (error) {
      // A failure after a stop counts as stopped but keeps its cause. The current node isn't
      // cleared, so the state still points to the film at which the queue ended.
      publish({
        cause: failureOf(error),
        ...(isStopped
          ? { phase: 'stopped', message: '队列已停止，原任务和参数已保留。' }
          : { phase: 'failed', message: '当前视频未完成，后续任务已停止；请检查原节点和原任务。' }),
      });
    } finally {
      // From here on a call to stop this project's queue does nothing, and the window may close
      // again as far as this queue is concerned.
      stops.delete(projectId);
      release();
    }
  }

  return Object.freeze({
    runVideoQueue,
    isVideoQueueActive: isActive,
    videoQueueOf: (projectId: string): VideoQueueState | undefined => states.get(projectId),
    /** The film that is being made is still finished. */
    stopVideoQueue: (projectId: string): void => stops.get(projectId)?.(),
    subscribeVideoQueues(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
}

export const { runVideoQueue, isVideoQueueActive, videoQueueOf, stopVideoQueue, subscribeVideoQueues } =
  createVideoQueues();
