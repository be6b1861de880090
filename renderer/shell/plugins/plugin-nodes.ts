// Puts plug-ins on the open canvas. The plug-in service makes their nodes, one after the other: each on the revision that
// the one before it left, which the canvas store takes from every answer.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { registerExitGuard, registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';

export interface PluginNodes {
  /** Answers nothing when no node was made, which the user was told. */
  handleInstantiatePlugin(
    pluginId: string,
    position: Point,
    sourceNodeIds: readonly string[],
    trim?: unknown,
  ): Promise<{ nodeId: string } | undefined>;
  dispose(): void;
}

const UNANSWERED = /^local_backend_(?:unreachable|timeout)$/;

type Instantiated = StoredWrite & { nodeId?: string };

export function createPluginNodes(
  canvas: Pick<CanvasStore, 'projectId' | 'getState' | 'writeInStore'>,
  backend: LocalBackend,
  alert: (problem: Failure) => unknown,
): PluginNodes {
  const queue = createQueue();
  const dispose = registerPersistenceParticipant({
    scope: { projectId: canvas.projectId, resource: 'plugins' },
    flush: queue.flush,
  });

  return Object.freeze<PluginNodes>({
    async handleInstantiatePlugin(pluginId, position, sourceNodeIds, trim) {
      const release = registerExitGuard('window_work_under_way');
      try {
        const { writeInStore } = canvas;
        if (canvas.getState().status !== 'ready' || !writeInStore || !backend.offers('pluginInstantiate')) {
          throw new Error('PLUGIN_SERVICE_UNAVAILABLE');
        }
        const request = { pluginId, position, sourceNodeIds, ...(trim !== undefined && { trim }) };
        const { nodeId } = await queue.enqueue(() =>
          writeInStore(
            async (basis) => (await backend.pluginInstantiate({ ...basis, ...request })) as Instantiated,
          ),
        );
        return nodeId ? { nodeId } : undefined;
      } catch (error) {
        const reason = failureOf(error);
        const isThere = reason.code !== 'PLUGIN_SERVICE_UNAVAILABLE';
        alert(isThere ? finding('plugin_instantiation_failed', { reason }) : reason);
        return undefined;
      } finally {
        release();
      }
    },
    dispose,
  });
}

function createQueue() {
  let last: Promise<void> = Promise.resolve();
  let failed: { error: unknown } | null = null;
  return {
    enqueue<Result>(run: () => Promise<Result>): Promise<Result> {
      const task = last.then(run);
      const settle = (failure: typeof failed) => {
        failed = failure;
      };
      last = task.then(
        () => settle(null),
        (error) => settle(UNANSWERED.test(failureOf(error).code) ? { error } : null),
      );
      return task;
    },
    /** Waits for all of them. Fails once when the last one got no answer: nobody knows whether it was stored. */
    async flush(): Promise<void> {
      for (let awaited: unknown; awaited !== last; await awaited) awaited = last;
      const given = failed;
      failed = null;
      if (given) throw given.error;
    },
  };
}
