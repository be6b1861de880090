// The way of the working copy into the store: each edit is a step of the history, written in order and one at a time.

import {
  prepareStoredHash,
  storedCanvasHash,
  storedCanvasHashNow,
} from '../../../config/canvas-model/document/authority-hash.ts';
import { sameCanvasDocument } from '../../../config/canvas-model/document/canvas-values.ts';
import { canvasPatch } from '../../../config/canvas-model/merge/canvas-patch.ts';
import { mergeKeepingLocal } from '../../../config/canvas-model/merge/document-merge.ts';
import { keepIdentities } from '../../../config/canvas-model/merge/kept-identities.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { isOvertaken, onNewest } from '../../../config/contracts/on-newest.ts';
import type { ProjectSnapshot, StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import { idleTime } from '../../backend/idle-time.ts';
import type { CanvasEditIntent } from '../canvas-editing.ts';
import type { CanvasCopies, CanvasSaveFailure, PendingStep } from '../canvas-state.ts';
import type { IncomingChanges } from '../project/incoming-changes.ts';
import { canvasSaveFailure } from './canvas-save-failure.ts';
import { createCanvasSyncQueue } from './canvas-sync-queue.ts';

export interface CanvasWritesOptions {
  copies: CanvasCopies;
  incoming: IncomingChanges;
  backend: LocalBackend;
  /** Called when no write waits any more. */
  onIdle(): void;
  /** A write failed that may succeed later. */
  onFailure(): void;
}

export interface CanvasWrites {
  /** Edits of one group within a short time become one step. */
  record(document: CanvasDocument, intent: CanvasEditIntent, group?: string): Promise<void>;
  /** Tells the store that this canvas is open now. */
  activate(intent: CanvasEditIntent): Promise<void>;
  /** False when there is nothing to step to; fails when the step could not be taken. */
  historyStep(action: 'undo' | 'redo'): Promise<boolean>;
  /** Runs the work while no edit is on its way: answers that cross would seem to contradict each other. */
  inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer>;
  /** The writes under way. Fails with what was not stored in the end. */
  readPending(): Promise<void>;
  wake(): void;
  /** The page may be gone right after: what waits is sent at once. */
  leave(): void;
  /** The intent of the newest edit that could not be stored. */
  takeFailedIntent(): CanvasEditIntent | undefined;
}

const EDIT_WINDOW_MS = 400;
/** Time for the change to be drawn first. */
const HASH_AFTER_MS = 200;
const MAX_ATTEMPTS = 6;
const UNSETTLED = 'canvas_basis_changed';

const hasUser = (): boolean => globalThis.document?.hasFocus?.() ?? true;

export function createCanvasWrites(options: CanvasWritesOptions): CanvasWrites {
  const { copies, incoming, backend } = options;
  const { projectId, state } = copies;
  const queue = createCanvasSyncQueue(options.onIdle);
  let pending: Promise<void> = Promise.resolve();
  let hasFailed = false;
  let failedIntent: CanvasEditIntent | undefined;
  let hashed: CanvasDocument | undefined;
  let isHashDue = false;

  /** Runs one write after the others. What fails is kept as the canvas's failure. */
  function enqueue(
    work: () => Promise<void>,
    delay: { delayGroup?: string; delayMs?: number; discard?(): void } = {},
  ): Promise<void> {
    const { epoch } = state.getState();
    const run = () => (isCurrent(epoch) ? incoming.during(work) : Promise.resolve());
    const drained = queue.enqueue({ run, ...delay });
    hasFailed = false;
    pending = drained.catch((error) => {
      // A later write may have stored what an earlier one could not.
      if (!state.getState().failure) return;
      hasFailed = true;
      throw error;
    });
    pending.catch(() => {});
    return pending;
  }

  /**
   * A write names the digest of the stored document, which for a large canvas takes longer than all the rest. So it is made
   * soon after the last write, and the next one can leave at once, also when the page is being closed. A window that only
   * follows the work of others makes none before somebody turns to it: choosing a card is a change, too. A canvas that was just
   * opened is gone through while the page rests: its cards come first.
   */
  async function prepareHash(): Promise<void> {
    for (let isReady = false; !isReady; ) {
      const isIdle = await idleTime();
      isReady = !copies.stored || prepareStoredHash(copies.stored.document, isIdle);
    }
    hashStored();
  }
  function hashStored(): void {
    isHashDue = false;
    hashed = copies.stored?.document;
    if (hashed) void storedCanvasHash(projectId, hashed);
  }
  state.subscribe(() => {
    if (isHashDue || copies.stored?.document === hashed || !hasUser()) return;
    isHashDue = true;
    setTimeout(() => void prepareHash(), HASH_AFTER_MS);
  });

  let isLeaving = false;
  let hurry = () => {};
  function leave(): void {
    isLeaving = true;
    // The page stays after all when it gets to this.
    setTimeout(() => {
      isLeaving = false;
    });
    hurry();
    wake();
  }
  /** A page that is being left has no later turn in which the platform's digest could come. */
  const digestOf = (document: CanvasDocument): Promise<string> =>
    new Promise((resolve, reject) => {
      let isKnown = false;
      const take = (digest: string) => {
        isKnown = true;
        resolve(digest);
      };
      storedCanvasHash(projectId, document).then(take, reject);
      hurry = () => isKnown || take(storedCanvasHashNow(projectId, document));
      if (isLeaving) queueMicrotask(hurry);
    });
  const wake = () => void queue.flush().catch(() => {});

  const isCurrent = (epoch: number): boolean => state.getState().epoch === epoch;

  function fail(error: unknown, detail: Partial<CanvasSaveFailure> = {}): never {
    const reason = canvasSaveFailure(error);
    state.setState(({ failure }) => ({
      status: 'error',
      failure: { ...failure, ...detail, reason },
    }));
    options.onFailure();
    throw failure(reason.code, reason.values, { cause: error });
  }

  async function write(step: PendingStep): Promise<void> {
    const { epoch, canvasId } = state.getState();
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
      const { stored } = copies;
      if (!stored || !copies.steps.includes(step)) return;
      if (sameCanvasDocument(step.after, stored.document)) {
        confirm(step);
        return;
      }
      const answer = await send(step, stored.document, stored.revision, canvasId).catch((error) => {
        if (!isCurrent(epoch)) return null;
        failedIntent = step.intent;
        return fail(error);
      });
      if (!answer || !isCurrent(epoch)) return;
      if (answer.ok) {
        takeIn(step, answer, canvasId);
        return;
      }
      incoming.take(answer.current, 'others', stored.revision);
      const { failure } = state.getState();
      if (failure?.conflictBase) {
        failedIntent = step.intent;
        throw thrown(failure.reason);
      }
    }
    failedIntent = step.intent;
    fail(new Error(UNSETTLED));
  }

  async function send(step: PendingStep, basis: CanvasDocument, expectedRevision: number, canvasId: string) {
    const expectedCanvasDocumentHash = await digestOf(basis);
    step.sent = true;
    const answer = await backend.projectCanonicalPatch({
      projectId,
      canvasId,
      expectedRevision,
      expectedCanvasDocumentHash,
      patch: canvasPatch(basis, step.after),
      ...step.intent,
    });
    if (!answer.ok && !answer.current) throw thrown(answer);
    return answer;
  }

  /** The answer may hold more than was sent: the store keeps documents in a form of its own. */
  function takeIn(step: PendingStep, answer: StoreWriteResult, canvasId: string): void {
    const sent = step.after;
    const received = { ...answer.document, canonicalCanvasId: canvasId };
    const document = keepIdentities(received, [sent, copies.stored!.document]);
    const { revision, ledgerId } = answer;
    copies.stored = { document, revision, ledgerId };
    confirm(step);
    state.setState(({ projectRevision }) => ({ projectRevision: Math.max(projectRevision, revision) }));
    if (sameCanvasDocument(sent, document)) return;
    for (const later of copies.steps) later.after = mergeKeepingLocal(sent, later.after, document);
    state.setState(({ document: local }) => ({ document: mergeKeepingLocal(sent, local, document) }));
  }

  /** The stored document holds this step and all before it. */
  function confirm(step: PendingStep): void {
    copies.steps.splice(0, copies.steps.indexOf(step) + 1);
    const { failure } = state.getState();
    if (failure?.activation) return;
    failedIntent = undefined;
    state.setState({ failure: null, status: 'ready' });
  }

  async function writeActivation({ payload, ...intent }: CanvasEditIntent): Promise<void> {
    const { epoch, canvasId } = state.getState();
    let target = payload;
    const answer = await onNewest(
      () => ({ stored: copies.stored, expectedRevision: state.getState().projectRevision }),
      async ({ stored, expectedRevision }) => {
        if (!stored) return undefined;
        // The canvas may have been read anew while its news still wait: the document sent is the older one then.
        const named = target?.expectedCanvasRevision;
        const isNamed = Number.isSafeInteger(named);
        if (isNamed)
          target = { ...target, expectedCanvasRevision: Math.min(named as number, stored.revision) };
        // Only a write that is bound to no canvas makes the one that it names the active one. What is on that the store
        // knows: of a large canvas it would take seconds to read that again, in which nobody else gets an answer.
        const opening = isNamed
          ? { patch: [{ op: 'add' as const, path: '/canonicalCanvasId', value: canvasId }] }
          : { canvasId, patch: [{ op: 'replace' as const, path: '', value: stored.document }] };
        const answer = await backend.projectCanonicalPatch({
          projectId,
          ...opening,
          expectedRevision,
          ...intent,
          payload: target,
        });
        if (!isCurrent(epoch)) return undefined;
        if (answer.ok) {
          incoming.take(answer, 'own');
          return answer;
        }
        incoming.take(answer.current, 'others', expectedRevision);
        const { canvasRevision } = answer.current as ProjectSnapshot;
        if (canvasRevision !== undefined) target = { ...target, expectedCanvasRevision: canvasRevision };
        return answer;
      },
    );
    if (!answer) return;
    if (!answer.ok) throw new Error(UNSETTLED);
    const { failure } = state.getState();
    if (!failure?.activation) return;
    const { activation: _, ...contradiction } = failure;
    // A contradiction that came to light on the way is still to be settled.
    if (failure.conflictBase) state.setState({ failure: contradiction });
    else state.setState({ failure: null, status: 'ready' });
  }

  /** False when there is nothing to step to. */
  async function takeHistoryStep(action: 'undo' | 'redo'): Promise<boolean> {
    const { epoch, canvasId } = state.getState();
    const newest = () => {
      const { failure, projectRevision } = state.getState();
      // The history ends before the edits that are not stored: a step would undo another one.
      if (failure) throw thrown(failure.reason);
      return projectRevision;
    };
    const answer = await onNewest(newest, async (expectedRevision) => {
      const answer = await backend.projectCanvasHistoryStep({
        projectId,
        canvasId,
        action,
        expectedRevision,
      });
      if (!isCurrent(epoch)) return undefined;
      if (answer.ok) incoming.take(answer, 'own');
      else if (isOvertaken(answer)) incoming.take(answer.current, 'others', expectedRevision);
      return answer;
    });
    if (!answer || answer.ok) return answer !== undefined;
    if (answer.error === 'history_empty') return false;
    throw isOvertaken(answer) ? new Error(UNSETTLED) : thrown(answer);
  }

  return Object.freeze<CanvasWrites>({
    record(document, intent, group) {
      const step: PendingStep = { after: document, intent, sent: false };
      const leave = () => {
        copies.steps = copies.steps.filter((other) => other !== step);
      };
      const delay = group === undefined ? {} : { delayGroup: group, delayMs: EDIT_WINDOW_MS, discard: leave };
      if (group !== undefined) setTimeout(hashStored);
      const written = enqueue(() => write(step), delay);
      copies.steps.push(step);
      return written;
    },
    activate: (intent) =>
      enqueue(() => writeActivation(intent).catch((error) => fail(error, { activation: intent }))),
    async historyStep(action) {
      let step: Promise<boolean> | undefined;
      await enqueue(async () => {
        step = takeHistoryStep(action);
        await step;
      });
      return (await step) ?? false;
    },
    inTurn: (work) =>
      new Promise((resolve, reject) => {
        void queue.enqueue({ run: () => work().then(resolve, reject) }).catch(() => {});
      }),
    readPending() {
      // A change from outside may have settled the failure since.
      if (hasFailed && !state.getState().failure) pending = Promise.resolve();
      hasFailed &&= state.getState().failure !== null;
      return pending;
    },
    wake,
    leave,
    takeFailedIntent() {
      const intent = failedIntent;
      failedIntent = undefined;
      return intent;
    },
  });
}
