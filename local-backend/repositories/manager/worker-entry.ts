// Runs in the worker thread that holds a process's projects, and serves the calls of its proxy.
import { randomUUID } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import { failureOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { handOver, storedTextOf } from '../canvases/stored-documents.ts';
import { restoreAuditCapability } from '../writes/host-write-guards.ts';
import { createDocumentVersions } from './document-versions.ts';
import { createProjectStoreManager } from './manager.ts';
import type { DocumentApart, ProjectWorkerMessage, WorkerCall, WorkerSettings } from './worker-messages.ts';

type Operation = (...args: unknown[]) => Promise<unknown>;

const { projectsRoot, idleMs, workerToken } = workerData as WorkerSettings;
const post = (message: ProjectWorkerMessage) => parentPort!.postMessage(message);
const bases = new Map<unknown, { token: unknown; projectId: unknown }>();
const inFlight = new Set<Promise<void>>();
const versionOf = createDocumentVersions();
let isClosing = false;

const manager = createProjectStoreManager(projectsRoot, {
  workerToken,
  memoryLifecycle: { ...(Number.isFinite(idleMs) && { idleMs }), onReleased: reportIdle },
});
const operations = { ...manager, ...withBasisHandles() } as unknown as Record<string, Operation | undefined>;
manager.onChanged((event) => {
  const [record, document] = withoutStoredDocument(event);
  post({ type: 'changed', event: record, ...document });
});

parentPort!.on('message', (call: WorkerCall) => {
  if (call.method === 'drain') void answer(call, drain);
  else if (call.method === 'close') void answer(call, close);
  else {
    const work = answer(call, () => serve(call)).finally(() => inFlight.delete(work));
    inFlight.add(work);
  }
});

async function answer({ id }: WorkerCall, work: () => Promise<object>): Promise<void> {
  try {
    post({ id, result: undefined, ...(await work()) });
  } catch (error) {
    post({ id, failure: failureOf(error), ...(error instanceof Error && { stack: error.stack }) });
  }
}

async function serve({ method, args, documentText, auditCapability }: WorkerCall): Promise<object> {
  if (isClosing) throw new Error('project_repository_closed');
  const operation = Object.hasOwn(operations, method) ? operations[method] : undefined;
  if (!operation || method === 'onChanged') throw new Error('project_repository_method_invalid');
  if (documentText !== undefined) {
    const document = JSON.parse(documentText);
    handOver(document);
    (args[1] as JsonObject).document = document;
  }
  const answer = await operation(...restoreAuditCapability(method, args, auditCapability));
  const [result, document] = withoutStoredDocument(answer);
  return { result, ...document, memory: await manager.memoryState() };
}

// The document that went out last. After a write it is in the event and in the answer, and a large one takes its time.
let lastSent: string | undefined;

/** The document of an answer or event apart, as text, where the store keeps it. */
function withoutStoredDocument<Given>(record: Given): [record: Given, document?: DocumentApart] {
  const documentText = isObject(record) ? storedTextOf(record.document) : undefined;
  if (documentText === undefined) return [record];
  const { projectId, document } = record as unknown as ProjectChangeEvent;
  const documentVersion = versionOf(projectId, document!);
  const isKnown = documentVersion.id === lastSent;
  lastSent = documentVersion.id;
  return [
    { ...record, document: undefined },
    { documentVersion, ...(!isKnown && { documentText }) },
  ];
}

async function drain(): Promise<object> {
  while (inFlight.size > 0) await Promise.all(inFlight);
  return { result: { drained: true } };
}

async function close(): Promise<object> {
  isClosing = true;
  await drain();
  manager.close();
  return { result: { closed: true } };
}

async function reportIdle(released: string[]): Promise<void> {
  const memory = await manager.memoryState();
  const isIdle = bases.size === 0 && Object.values(memory).every((count) => count === 0);
  if (isIdle) post({ type: 'idle', released });
}

/** The basis of a generation stays here; a random handle stands for it outside. */
function withBasisHandles(): Record<string, Operation> {
  const keep =
    (operation: Operation): Operation =>
    async (projectId, ...args) => {
      const handle = randomUUID();
      bases.set(handle, { token: await operation(projectId, ...args), projectId });
      return handle;
    };
  return {
    captureGeneratedOutputBasis: keep(manager.captureGeneratedOutputBasis as Operation),
    restoreGeneratedOutputBasis: keep(manager.restoreGeneratedOutputBasis as Operation),
    async importGeneratedAsset(projectId, handle, payload) {
      const basis = bases.get(handle);
      if (!basis || basis.projectId !== projectId) throw new Error('generated_output_basis_invalid');
      const result = await manager.importGeneratedAsset(projectId, basis.token, payload);
      if ((result as { ok?: unknown } | undefined)?.ok === true) bases.delete(handle);
      return result;
    },
  };
}
