// Runs in the worker thread that holds a process's projects, and serves the calls of its proxy.
import { randomUUID } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import { failureOf } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { handOver, storedBytesOf } from '../canvases/stored-documents.ts';
import { restoreAuditCapability } from '../writes/host-write-guards.ts';
import { createDocumentVersions } from './document-versions.ts';
import { createProjectStoreManager } from './manager.ts';
import type { ProjectMemoryState } from './memory-lifecycle.ts';
import type { ProjectWorkerMessage, WorkerCall, WorkerSettings } from './worker-messages.ts';

/**
 * The answers to drain and close carry no memory; those to other calls do.
 */
interface Served {
  result: unknown;
  memory?: ProjectMemoryState;
}

type Operation = (...args: unknown[]) => Promise<unknown>;

const { projectsRoot, idleMs, workerToken } = workerData as WorkerSettings;
const post = (message: ProjectWorkerMessage) => parentPort!.postMessage(message);
/**
 * By handle. An entry stays until its import succeeds or it is forgotten, and until then its
 * project counts as awaited and the worker does not report itself idle.
 */
const bases = new Map<unknown, { token: unknown; projectId: unknown }>();
/**
 * Holds the ordinary calls alone. If drain or close were in it, they would wait for themselves.
 */
const inFlight = new Set<Promise<void>>();
const versionOf = createDocumentVersions();
let isClosing = false;

const manager = createProjectStoreManager(projectsRoot, {
  workerToken,
  memoryLifecycle: {
    ...(Number.isFinite(idleMs) && { idleMs }),
    onReleased: reportIdle,
    // A basis holds for the open store alone: a model may work for longer than anybody looks at the project.
    isAwaited: (projectId) => [...bases.values()].some((basis) => basis.projectId === projectId),
  },
});
/**
 * The handles come last, so their versions of the basis operations replace the manager's, and a
 * token does not leave this thread as a result.
 */
const operations = { ...manager, ...withBasisHandles() } as unknown as Record<string, Operation | undefined>;
manager.onChanged((event) => postRecord(event, (record) => ({ type: 'changed', event: record })));

parentPort!.on('message', (call: WorkerCall) => {
  if (call.method === 'drain') void answer(call, drain);
  else if (call.method === 'close') void answer(call, close);
  else {
    // The callback uses work before the line is finished, which holds because finally runs it
    // later, once the answer is out.
    const work = answer(call, () => serve(call)).finally(() => inFlight.delete(work));
    inFlight.add(work);
  }
});

/**
 * The posting is inside the try as well, so a result that can't be cloned reaches the caller as a
 * failure and doesn't leave the call open.
 */
async function answer({ id }: WorkerCall, work: () => Promise<Served>): Promise<void> {
  try {
    const { result, memory } = await work();
    postRecord(result, (record) => ({ id, result: record, memory }));
  } catch (error) {
    post({ id, failure: failureOf(error), ...(error instanceof Error && { stack: error.stack }) });
  }
}

async function serve({ method, args, documentText, auditCapability }: WorkerCall): Promise<Served> {
  if (isClosing) throw new Error('project_repository_closed');
  // Own members only: a name like 'toString', which objects inherit, is refused as an unknown
  // method.
  const operation = Object.hasOwn(operations, method) ? operations[method] : undefined;
  if (!operation || method === 'onChanged') throw new Error('project_repository_method_invalid');
  // The document came as text beside the request, and goes back into the second argument, from
  // which it was taken.
  if (documentText !== undefined) {
    const document = JSON.parse(documentText);
    handOver(document);
    (args[1] as JsonObject).document = document;
  }
  const result = await operation(...restoreAuditCapability(method, args, auditCapability));
  return { result, memory: await manager.memoryState() };
}

// The document that went out last. After a write it is in the event and in the answer.
let lastSent: string | undefined;

/** Posts an answer or event, its document apart from it where the store keeps that: as bytes, or not at all. */
function postRecord<Given>(record: Given, messageOf: (record: Given) => ProjectWorkerMessage): void {
  const documentBytes = isObject(record) ? storedBytesOf(record.document) : undefined;
  if (documentBytes === undefined) {
    post(messageOf(record));
    return;
  }
  const { projectId, document } = record as unknown as ProjectChangeEvent;
  const documentVersion = versionOf(projectId, document!);
  // The other side keeps the last bytes it was given. After a write the event brings them, and the
  // answer with the same version id goes without.
  const isKnown = documentVersion.id === lastSent;
  const message = { ...messageOf({ ...record, document: undefined }), documentVersion };
  if (isKnown) post(message);
  else post({ ...message, documentBytes });
  // Set after the posting, so a message that failed to go out doesn't make the next one leave out
  // its bytes.
  lastSent = documentVersion.id;
}

async function drain(): Promise<Served> {
  // Checked again after the wait, as further calls may have arrived during it.
  while (inFlight.size > 0) await Promise.all(inFlight);
  return { result: { drained: true } };
}

async function close(): Promise<Served> {
  // Set before the wait: later calls are refused, so the drain comes to an end, and the manager
  // closes after the calls already under way.
  isClosing = true;
  await drain();
  manager.close();
  return { result: { closed: true } };
}

async function reportIdle(released: string[]): Promise<void> {
  const memory = await manager.memoryState();
  // One project released while another is still loaded leaves a count above zero, and nothing is
  // posted.
  const isIdle = bases.size === 0 && Object.values(memory).every((count) => count === 0);
  if (isIdle) post({ type: 'idle', released });
}

/** The basis of a generation stays here; a random handle stands for it outside. */
function withBasisHandles(): Record<string, Operation> {
  const keep =
    (operation: Operation): Operation =>
    async (projectId, ...args) => {
      const handle = randomUUID();
      // The token is awaited before the entry is made, so an operation that fails leaves no handle
      // behind.
      bases.set(handle, { token: await operation(projectId, ...args), projectId });
      return handle;
    };
  return {
    captureGeneratedOutputBasis: keep(manager.captureGeneratedOutputBasis as Operation),
    restoreGeneratedOutputBasis: keep(manager.restoreGeneratedOutputBasis as Operation),
    async importGeneratedAsset(projectId, handle, payload) {
      const basis = bases.get(handle);
      if (!basis || basis.projectId !== projectId) throw new Error('generated_output_basis_invalid');
      const result = await (manager.importGeneratedAsset as Operation)(projectId, basis.token, payload);
      // Dropped on success alone, so after a refused import the same handle can be used again.
      if ((result as { ok?: unknown } | undefined)?.ok === true) bases.delete(handle);
      return result;
    },
    async forgetGeneratedOutputBasis(handle) {
      bases.delete(handle);
    },
  };
}
