// The manager that the host and the server hold. All work on projects runs on one worker thread, so that neither a large
// project nor a slow disk ever holds up a window or a request.
import { resolve } from 'node:path';
import type { ProjectStoreManager } from './manager.ts';
import type { ProjectChangeListener } from './method-table.ts';
import { type RepositoryWorker, startRepositoryWorker } from './repository-worker.ts';

export interface WorkerProjectStoreManager extends ProjectStoreManager {
  workerState(): { generation: number; running: boolean };
  /** Waits until no call is in flight. New calls are still accepted meanwhile. */
  drain(): Promise<{ drained: true; activeTasks?: 0 }>;
  /** Finishes the calls in flight and refuses later ones: for good, or until `resume`. */
  close(options?: { recoverable?: boolean }): Promise<{ closed: true }>;
  resume(): Promise<{ resumed: true }>;
  /** Ends a worker that takes too long to close. */
  abortClose(): Promise<{ stopped: true }>;
}

interface Closing {
  recoverable: boolean;
  worker?: RepositoryWorker;
  isSettled: boolean;
  result: Promise<{ closed: true }>;
}

export function createWorkerProjectStoreManager(
  rootDirectory: string,
  { idleMs }: { idleMs?: number } = {},
): WorkerProjectStoreManager {
  const projectsRoot = resolve(rootDirectory);
  const listeners = new Set<ProjectChangeListener>();
  let generation = 0;
  let current: RepositoryWorker | undefined;
  let closing: Closing | undefined;

  const start = (): RepositoryWorker => {
    generation += 1;
    const forget = () => {
      if (current === worker) current = undefined;
    };
    const worker = startRepositoryWorker({
      projectsRoot,
      idleMs,
      onChanged(event) {
        for (const listener of listeners) {
          try {
            listener(event);
          } catch (error) {
            // The write is done; the other listeners still have to learn of it.
            console.error('PROJECT_CHANGE_LISTENER_FAILED', error);
          }
        }
      },
      onIdle() {
        if (current !== worker || closing) return;
        forget();
        void worker.terminate();
      },
      onEnd: forget,
    });
    return worker;
  };

  const call = async (method: string, args: readonly unknown[]): Promise<unknown> => {
    if (closing) throw new Error('project_repository_closed');
    current ??= start();
    return current.call(method, args);
  };

  const closeWorker = async (worker: RepositoryWorker | undefined, recoverable: boolean) => {
    try {
      await worker?.call('close', []);
      return { closed: true as const };
    } finally {
      if (!recoverable) listeners.clear();
      await worker?.terminate();
    }
  };

  const own = Object.freeze({
    ...withBasisTokens(call, () => current),

    onChanged(listener: ProjectChangeListener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    workerState: () => ({ generation, running: current !== undefined }),

    async drain() {
      if (closing) throw new Error('project_repository_closed');
      if (!current) return { drained: true as const, activeTasks: 0 as const };
      return (await current.call('drain', [])) as { drained: true };
    },

    close({ recoverable = false } = {}) {
      if (!closing) {
        const worker = current;
        const started: Closing = {
          recoverable,
          worker,
          isSettled: false,
          result: closeWorker(worker, recoverable).finally(() => {
            started.isSettled = true;
          }),
        };
        closing = started;
      }
      return closing.result;
    },

    async resume() {
      if (!closing?.recoverable) throw new Error('project_repository_resume_not_allowed');
      await closing.result.catch(() => {});
      closing = undefined;
      return { resumed: true as const };
    },

    async abortClose() {
      if (!closing?.recoverable) throw new Error('project_repository_abort_close_not_allowed');
      if (!closing.isSettled) await closing.worker?.terminate();
      await closing.result.catch(() => {});
      return { stopped: true as const };
    },
  });

  // Every other operation is the worker's. It finds them by name, so that this thread loads no store.
  return new Proxy(own, {
    get(members, name) {
      const isOwn = name in members || typeof name === 'symbol' || name === 'then' || name === 'dispose';
      return isOwn ? Reflect.get(members, name) : (...args: unknown[]) => call(name, args);
    },
  }) as unknown as WorkerProjectStoreManager;
}

interface Basis {
  readonly handle: unknown;
  readonly worker: RepositoryWorker;
  readonly projectId: unknown;
}

type Call = (method: string, args: readonly unknown[]) => Promise<unknown>;

/**
 * What a generation was based on never leaves the worker. The caller gets an empty token in its place, which names
 * nothing outside this thread and can't be forged from data.
 */
function withBasisTokens(call: Call, currentWorker: () => RepositoryWorker | undefined) {
  const bases = new WeakMap<object, Basis>();
  // A generation that came to nothing just drops its token; its project must not stay in memory for it.
  const dropped = new FinalizationRegistry<Pick<Basis, 'handle' | 'worker'>>(({ handle, worker }) => {
    if (worker === currentWorker()) worker.call('forgetGeneratedOutputBasis', [handle]).catch(() => {});
  });

  const issue =
    (method: string) =>
    async (...args: unknown[]): Promise<unknown> => {
      const answer = call(method, args);
      const worker = currentWorker();
      const handle = await answer;
      const token = Object.freeze({});
      if (worker) {
        bases.set(token, { handle, worker, projectId: args[0] });
        dropped.register(token, { handle, worker });
      }
      return token;
    };

  return {
    captureGeneratedOutputBasis: issue('captureGeneratedOutputBasis'),
    restoreGeneratedOutputBasis: issue('restoreGeneratedOutputBasis'),
    async importGeneratedAsset(projectId: unknown, token: unknown, payload: unknown): Promise<unknown> {
      const basis = bases.get(token as object);
      if (!basis || basis.worker !== currentWorker() || basis.projectId !== projectId) {
        throw new Error('generated_output_basis_invalid');
      }
      const answer = await call('importGeneratedAsset', [projectId, basis.handle, payload]);
      // A refused import may be tried again; a successful one spends its basis.
      if ((answer as { ok?: unknown } | undefined)?.ok === true) bases.delete(token as object);
      return answer;
    },
  };
}
