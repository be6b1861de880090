// One worker thread seen from the thread that started it: calls in, answers out, and nothing left behind at its end.
import { randomUUID } from 'node:crypto';
import { Worker } from 'node:worker_threads';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { withDocumentText } from '../../../config/contracts/transfer/lazy-document.ts';
import { createSharedMemoryNotice } from '../canvases/shared-memory.ts';
import { releaseWorkerLocks } from '../projects/project-lock.ts';
import { encodeAuditCapability } from '../writes/host-write-guards.ts';
import type {
  DocumentApart,
  ProjectWorkerMessage,
  WorkerAnswer,
  WorkerCall,
  WorkerSettings,
} from './worker-messages.ts';

export interface RepositoryWorker {
  call(method: string, args: readonly unknown[]): Promise<unknown>;
  terminate(): Promise<unknown>;
}

export interface RepositoryWorkerOptions {
  projectsRoot: string;
  idleMs?: number;
  onChanged: (event: ProjectChangeEvent) => void;
  /** The worker has no call in flight and holds no project: its engine's memory comes back when it ends. */
  onIdle: () => void;
  onEnd: () => void;
}

interface PendingCall {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/** The worker keeps the process alive while it has a call to answer, and not longer. */
export function startRepositoryWorker(options: RepositoryWorkerOptions): RepositoryWorker {
  const { projectsRoot, idleMs, onChanged, onIdle, onEnd } = options;
  const workerToken = randomUUID();
  const workerData: WorkerSettings = { projectsRoot, idleMs, workerToken };
  const worker = new Worker(new URL('./worker-entry.ts', import.meta.url), { workerData });
  worker.unref();
  const pending = new Map<number, PendingCall>();
  let lastId = 0;
  let isIdle = false;

  let lastBytes: Uint8Array = new Uint8Array();
  const noteSharedMemory = createSharedMemoryNotice();

  const withDocument = <Given>(record: Given, { documentVersion }: DocumentApart): Given =>
    documentVersion ? withDocumentText(record as Given & object, lastBytes, documentVersion) : record;

  const settle = () => {
    if (pending.size > 0) return;
    worker.unref();
    if (isIdle) onIdle();
  };

  const receive = (answer: WorkerAnswer) => {
    const call = pending.get(answer.id);
    if (!call) return;
    pending.delete(answer.id);
    if ('failure' in answer) {
      call.reject(Object.assign(thrown(answer.failure), { stack: answer.stack }));
    } else {
      // The call that came after the last release may have loaded a project again.
      if (answer.memory && Object.values(answer.memory).some((count) => count > 0)) isIdle = false;
      call.resolve(withDocument(answer.result, answer));
    }
    settle();
  };

  const failPending = (error: Error) => {
    for (const call of pending.values()) call.reject(error);
    pending.clear();
  };

  worker.on('message', (message: ProjectWorkerMessage) => {
    if ('documentBytes' in message && message.documentBytes) {
      lastBytes = message.documentBytes;
      noteSharedMemory(lastBytes.length);
    }
    if ('id' in message) receive(message);
    else if (message.type === 'changed') onChanged(withDocument(message.event, message));
    else {
      isIdle = true;
      settle();
    }
  });
  worker.on('error', (error: Error) => {
    onEnd();
    failPending(error);
  });
  worker.on('exit', (code) => {
    // The markers carry the id of this process, so no one would ever take their owner for dead.
    releaseWorkerLocks(projectsRoot, workerToken);
    onEnd();
    failPending(failure('project_repository_worker_exited', { exitCode: code }));
  });

  return Object.freeze({
    call(method: string, args: readonly unknown[]) {
      lastId += 1;
      const id = lastId;
      return new Promise<unknown>((resolve, reject) => {
        pending.set(id, { resolve, reject });
        worker.ref();
        try {
          worker.postMessage(messageOf(id, method, args));
        } catch (error) {
          pending.delete(id);
          settle();
          reject(error as Error);
        }
      });
    },
    terminate: () => worker.terminate(),
  });
}

function messageOf(id: number, method: string, args: readonly unknown[]): WorkerCall {
  const auditCapability = encodeAuditCapability(method, args);
  if (GUARDED_METHODS.has(method)) return { id, method, args: args.slice(0, 3), auditCapability };
  const [projectId, request, ...rest] = args;
  if (method !== 'transact' || !isObject(request)) return { id, method, args: [...args], auditCapability };
  const { document, ...members } = request;
  const documentText = JSON.stringify(document);
  return { id, method, args: [projectId, members, ...rest], documentText, auditCapability };
}

/** Their fourth argument is a capability, which no message can carry; the envelope names it instead. */
const GUARDED_METHODS: ReadonlySet<string> = new Set([
  'restoreGeneratedOutputBasis',
  'validateGeneratedOutputState',
]);
