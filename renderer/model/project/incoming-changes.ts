// Changes made elsewhere, by whichever way they reach the page, meet the working copy here.

import { sameCanvasDocument } from '../../../config/canvas-model/document/canvas-values.ts';
import {
  mergeKeepingLocal,
  threeWayMergeCanvasDocument,
} from '../../../config/canvas-model/merge/document-merge.ts';
import { keepIdentities } from '../../../config/canvas-model/merge/kept-identities.ts';
import { isShowableSuccessor } from '../../../config/canvas-model/validity/canvas-validation.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { equalJson, isObject } from '../../../config/contracts/json-values.ts';
import type { CanvasCopies } from '../canvas-state.ts';
import { canvasConflict } from '../saving/canvas-conflict.ts';
import { announceCanvasSync, announceSaveFailure } from '../saving/save-notices.ts';
import { changeOf, resolveProjectChange } from './project-change-policy.ts';

/** A change event of the project, or a snapshot of it. */
export interface IncomingChange {
  projectId?: string;
  kind?: string;
  revision?: number;
  /** When the canvas itself was last written, if it was read and not told. */
  canvasRevision?: number;
  canvasId?: string;
  /** In a snapshot: the canvas that was active. */
  currentCanvasId?: string;
  document?: CanvasDocument;
  ledgerId?: number;
}

export interface IncomingChanges {
  receive(change: IncomingChange): void;
  /**
   * What the store answers to this window. It counts in any case; only what others did is told as news. `asked` is the
   * revision that the request named.
   */
  take(answer: IncomingChange, origin: 'own' | 'others', asked?: number): void;
  /** Keeps what arrives until the work is done: only its answer tells which of it this window made itself. */
  during<Result>(work: () => Promise<Result>): Promise<Result>;
  /** This window has ordered something: what comes of it is no news. Ends with a call of the answer. */
  expect(): () => void;
}

interface KnownChange {
  kind?: string;
  revision: number;
  canvasRevision?: number;
  document: CanvasDocument;
  ledgerId?: number;
}

/** `readAgain` is asked for the open canvas when news of it came without its content. */
export function createIncomingChanges(copies: CanvasCopies, readAgain: () => void): IncomingChanges {
  const { projectId, state } = copies;
  let working = 0;
  let ordered = 0;
  let waiting: IncomingChange[] = [];

  function seeRevision({ revision = 0 }: IncomingChange): void {
    if (revision > state.getState().projectRevision) state.setState({ projectRevision: revision });
  }

  /** Revisions only grow: a store that is behind what it was asked was put back to an earlier state, say a backup. */
  function followBack({ revision }: IncomingChange, asked: number): void {
    if (revision === undefined || revision >= asked) return;
    state.setState({ projectRevision: revision });
    const { stored } = copies;
    if (stored) copies.stored = { document: stored.document, revision: Math.min(stored.revision, revision) };
  }

  /** Answers the change when it concerns the open canvas. */
  function ofThisCanvas(change: IncomingChange): KnownChange | null {
    const { canvasId } = state.getState();
    const changed = canvasOf(change);
    // Only now is the document looked at: until then it may be text.
    if (changed !== undefined && changed !== canvasId) return null;
    const { revision, canvasRevision, document, kind, ledgerId } = change;
    if (!isObject(document)) return null;
    // A canvas that does not name itself has its name at the end, there as here.
    return {
      kind,
      revision: revision!,
      canvasRevision,
      ledgerId,
      document: { ...document, canonicalCanvasId: canvasId },
    };
  }

  function settle(change: KnownChange, origin: 'own' | 'others' | 'feed'): void {
    const { stored } = copies;
    if (!stored || change.revision < stored.revision) return;
    if (change.ledgerId !== undefined && change.ledgerId === stored.ledgerId) return;
    const before = state.getState();
    const { document: local, failure, canvasId } = before;
    const incoming = keepIdentities(change.document, [local, stored.document]);
    if (origin === 'feed' && !isShowableSuccessor(incoming, stored.document)) return;

    const base = failure?.conflictBase ?? stored.document;
    const acknowledged = copies.steps.findLastIndex(
      ({ after, sent }) => sent && sameCanvasDocument(after, incoming),
    );
    const resolution = resolveProjectChange({
      kind: change.kind,
      incomingRevision: change.revision,
      incomingDocument: incoming,
      currentDocument: local,
      persistedDocument: base,
      currentRevision: stored.revision,
      localWriteAcknowledgement: acknowledged >= 0,
      isOwnAnswer: origin === 'own' && !failure?.conflictBase,
    });
    copies.stored = { document: incoming, revision: change.revision, ledgerId: change.ledgerId };

    switch (resolution.strategy) {
      case 'replace-local':
        copies.steps = [];
        adopt({ ...incoming, viewport: local.viewport });
        state.setState({ failure: null, status: 'ready' });
        break;
      case 'merge-external':
        rebaseSteps(local, resolution.document, (after) =>
          origin === 'own'
            ? mergeKeepingLocal(base, after, incoming)
            : threeWayMergeCanvasDocument(base, after, incoming),
        );
        adopt(resolution.document);
        state.setState(
          failure && !failure.conflictBase ? { status: 'error' } : { failure: null, status: 'ready' },
        );
        break;
      case 'acknowledge-local':
        copies.steps = [];
        state.setState({ failure: null, status: 'ready' });
        break;
      case 'canonical-conflict': {
        const reason = canvasConflict(resolution.conflict, local);
        copies.steps = [];
        state.setState({
          failure: { ...failure, reason, conflictBase: base },
          status: 'conflict',
        });
        if (!equalJson(reason, failure?.reason)) {
          announceSaveFailure({ projectId, canvasId, message: reason });
        }
        return;
      }
      default:
        copies.steps.splice(0, acknowledged + 1);
        // The other side took its change back.
        if (failure?.conflictBase && sameCanvasDocument(incoming, base)) {
          state.setState({ failure: null, status: 'ready' });
        }
        return;
    }
    // The project's name is no content of the canvas, and often this window changed it.
    const document = { ...state.getState().document, title: local.title };
    const isExpected = ordered > 0 && ORDERED.some((kind) => changeOf(change.kind, kind));
    // Opening a canvas brings its document up to date, say with where its media are. Nobody has done that.
    const isWritten = origin !== 'feed' || (change.canvasRevision ?? Infinity) > stored.revision;
    if (origin !== 'own' && isWritten && !isExpected && !sameCanvasDocument(document, local)) {
      announceCanvasSync({ projectId, canvasId, revision: change.revision, kind: change.kind });
    }
  }

  function adopt(document: CanvasDocument): void {
    state.setState(({ selection, version }) => {
      const present = new Set(document.nodes.map(({ id }) => id));
      const kept = selection.filter((id) => present.has(id));
      return {
        document,
        version: version + 1,
        selection: kept.length === selection.length ? selection : kept,
      };
    });
  }

  /** A step that the change contradicts is left out: the next one, or the working copy, holds what it did. */
  function rebaseSteps(
    local: CanvasDocument,
    next: CanvasDocument,
    merge: (after: CanvasDocument) => CanvasDocument | null,
  ): void {
    copies.steps = copies.steps.filter((step) => {
      const merged = step.after === local ? next : merge(step.after);
      if (merged) step.after = merged;
      return merged !== null;
    });
  }

  /** What the desktop has written reaches a browser without the canvas. */
  function isUnreadNews(change: IncomingChange): boolean {
    const { stored, state } = copies;
    const isOpen = change.canvasId !== undefined && change.canvasId === state.getState().canvasId;
    return isOpen && !change.document && stored !== null && change.revision! > stored.revision;
  }

  function read(change: IncomingChange): void {
    const known = ofThisCanvas(change);
    if (known) settle(known, 'feed');
    else if (change.kind === 'resume-reset' || isUnreadNews(change)) readAgain();
  }

  return Object.freeze<IncomingChanges>({
    receive(change) {
      if (!Number.isSafeInteger(change.revision) || (change.projectId ?? projectId) !== projectId) return;
      seeRevision(change);
      if (working > 0) waiting.push(change);
      else read(change);
    },
    take(answer, origin, asked = 0) {
      followBack(answer, asked);
      seeRevision(answer);
      const known = ofThisCanvas(answer);
      if (known) settle(known, origin);
    },
    expect() {
      ordered += 1;
      return () => {
        ordered -= 1;
      };
    },
    async during(work) {
      working += 1;
      try {
        return await work();
      } finally {
        working -= 1;
        if (working === 0) {
          const held = waiting.toSorted((one, other) => one.revision! - other.revision!);
          waiting = [];
          for (const change of held) read(change);
        }
      }
    },
  });
}

const ORDERED = ['asset', 'generation'];

/** A snapshot may show another canvas than the open one, and a default canvas need not name itself. */
const canvasOf = ({ canvasId, document, currentCanvasId }: IncomingChange): string | undefined =>
  canvasId ?? document?.canonicalCanvasId ?? currentCanvasId;
