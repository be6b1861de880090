// The canvases of a project: their directory, their documents, their pictures and their history.
import type { CanvasWriteAnswer } from '../asset-operations.ts';
import type { CanvasPreview, CanvasPreviewSummary, StoredCanvasPreview } from '../canvas-preview.ts';
import {
  BATCH_CLONING,
  CANVAS_CREATION,
  CANVAS_MOVE,
  CANVAS_NAMING,
  CANVAS_OPENING,
  CANVAS_PINNING,
  CLONING,
  ONE_CANVAS,
} from '../canvas-requests.ts';
import { PROJECT_ID } from '../identifiers.ts';
import type {
  CanonicalPatchAnswer,
  CanonicalPatchRequest,
  CanvasDirectoryEntry,
  CanvasHistoryState,
  CanvasList,
  CanvasMoved,
  CanvasTransaction,
  OpenedCanvas,
  RevisionConflict,
  StoreWriteResult,
  WriteRefusal,
} from '../project-answers.ts';
import { coded, loose, object, oneOf, optional, record, text, textLike } from '../schema.ts';
import { inProject, ON_CANVAS, type OnCanvas } from './inputs.ts';
import { answers, operation } from './operation.ts';

/**
 * What both JPEG writers, the director capture and the timeline preview, say they take. It serves
 * only as the type given to `loose`, and as an interface it is gone at run time, so it refuses
 * nothing by itself. The store's method gets the project id first and then this whole payload,
 * because neither operation picks arguments of its own.
 */
interface JpegArtifact extends OnCanvas {
  assetId: string;
  /**
   * The picture travels inside the payload as text, not as a path to a file, so it counts fully
   * toward the size of the request. In base64, three bytes take four characters: a picture of 300
   * KB makes about 400 KB of text.
   */
  dataUrl: string;
  metadata?: Record<string, unknown>;
  /**
   * Not optional, as in a history step: whoever writes has to say which revision the write builds
   * on. Of the members declared here, only the metadata may be left out.
   */
  expectedRevision: number;
}

/**
 * One check for the question and for the step, so both know the same two words and carry the same
 * code. projectCanvasHistoryState wraps it in `optional`, since the state can be asked for without
 * an action; HISTORY_STEP takes it as it is, so a step has to say its direction.
 */
const HISTORY_ACTION = coded('canvas_history_action_invalid', oneOf('undo', 'redo'));
/**
 * Declares a direction and a revision but no number of steps, although the question about the
 * history has one. An example is { projectId: 'p', canvasId: 'c', action: 'undo',
 * expectedRevision: 7 }, and actionId comes along only when there is one to name.
 */
const HISTORY_STEP = record({
  ...ON_CANVAS,
  action: HISTORY_ACTION,
  expectedRevision: loose<number>(),
  /** Of the agent that does it. */
  actionId: optional(text),
});

/**
 * Its keys are the method names that clients are told under the domain 'canvas', in this order, so
 * renaming a key renames a command. Each operation names a store method, which callStore gives the
 * project id and the checked input; a missing id becomes 'default'. Transacting, patching and the
 * two ways of cloning also name a service, which gets the input alone: the same request arrives as
 * transact('p', input) or as save(input). A change to such an input therefore has to suit two
 * receivers.
 */
export const CANVASES = {
  projectCanvasMove: operation({
    channel: 'project:canvas-move',
    route: 'POST /api/projects/:projectId/canvases/:canvasId/move',
    input: inProject(CANVAS_MOVE),
    answer: answers<CanvasMoved>(),
    store: 'moveCanvas',
  }),
  /** Told before cards of another project are pasted: what it has of others, this one has then too. */
  projectNoteCardsOf: operation({
    channel: 'project:note-cards-of',
    route: 'POST /api/projects/:projectId/note-cards-of',
    input: inProject(record({ sourceProjectId: textLike(PROJECT_ID) })),
    answer: answers<{ ok: true }>(),
    store: {
      method: 'noteCardsOf',
      // The usual arguments would be the project id and the whole record, but here the second is
      // the bare source id: { projectId: 'p', sourceProjectId: 'q' } becomes noteCardsOf('p',
      // 'q'). Arguments picked this way do not pass through projectIdFrom, so the target's id has
      // to be settled by the input check.
      with: ({ projectId, sourceProjectId }) => [projectId, sourceProjectId],
    },
  }),
  /** Whether it came from somebody, or holds what did: a model that reads it may be told to spend its user's money. */
  projectHoldsWordsOfOthers: operation({
    channel: 'project:holds-words-of-others',
    route: 'GET /api/projects/:projectId/words-of-others',
    input: inProject(object),
    answer: answers<boolean>(),
    store: 'holdsWordsOfOthers',
  }),
  projectCanvasPreviewSet: operation({
    channel: 'project:canvas-preview-set',
    route: 'POST /api/projects/:projectId/canvases/:canvasId/preview',
    input: inProject(record({ ...ONE_CANVAS.members, preview: loose<CanvasPreview>() })),
    answer: answers<{ ok: true; projectId: string; canvasId: string; updatedAt: number; blank: boolean }>(),
    store: 'setCanvasPreview',
  }),
  projectCanvasPreviewList: operation({
    channel: 'project:canvas-preview-list',
    route: 'GET /api/projects/:projectId/canvas-previews',
    input: inProject(object),
    answer: answers<Record<string, CanvasPreviewSummary>>(),
    store: 'listCanvasPreviews',
  }),
  projectCanvasPreviewGet: operation({
    channel: 'project:canvas-preview-get',
    route: 'GET /api/projects/:projectId/canvas-previews/:canvasId',
    input: inProject(ONE_CANVAS),
    answer: answers<StoredCanvasPreview | null>(),
    store: 'getCanvasPreview',
  }),
  projectTransact: operation({
    channel: 'project:transact',
    route: 'POST /api/canvas',
    scope: 'canvas',
    // A whole canvas is checked once, where it is written.
    input: inProject(loose<OnCanvas & CanvasTransaction>()),
    answer: answers<StoreWriteResult | RevisionConflict>(),
    store: 'transact',
    service: 'canvasService.save',
  }),
  projectCanonicalPatch: operation({
    channel: 'project:canonical-patch',
    route: 'POST /api/canvas/patch',
    scope: 'canvas',
    input: inProject(loose<OnCanvas & CanonicalPatchRequest>()),
    tellsPhones: true,
    answer: answers<CanonicalPatchAnswer>(),
    store: 'canonicalPatch',
    service: 'canvasService.patch',
  }),
  projectCanvasHistoryState: operation({
    channel: 'project:canvas-history-state',
    route: 'GET /api/canvas/history?projectId&canvasId&action&steps',
    scope: 'canvas',
    /** With an action it also tells where so many steps of an agent would lead. */
    input: inProject(
      record({ ...ON_CANVAS, action: optional(HISTORY_ACTION), steps: optional(loose<number>()) }),
    ),
    answer: answers<CanvasHistoryState>(),
    store: 'canvasHistoryState',
  }),
  projectCanvasHistoryStep: operation({
    channel: 'project:canvas-history-step',
    route: 'POST /api/canvas/history',
    scope: 'canvas',
    input: inProject(HISTORY_STEP),
    answer: answers<(StoreWriteResult & { history: CanvasHistoryState; byAgent?: boolean }) | WriteRefusal>(),
    store: 'canvasHistoryStep',
  }),
  projectCloneNode: operation({
    channel: 'project:node-clone',
    route: 'POST /api/canvas/clone-node',
    scope: 'canvas',
    input: inProject(CLONING),
    answer: answers<CanvasWriteAnswer>(),
    store: 'cloneCanvasNode',
    service: 'canvasService.cloneNode',
  }),
  projectCloneNodes: operation({
    channel: 'project:nodes-clone',
    route: 'POST /api/canvas/clone-nodes',
    scope: 'canvas',
    input: inProject(BATCH_CLONING),
    answer: answers<CanvasWriteAnswer>(),
    store: 'cloneCanvasNodes',
    service: 'canvasService.cloneNodes',
  }),
  projectWriteDirectorCapture: operation({
    channel: 'project:director-capture-write',
    route: 'POST /api/canvas/director-capture',
    scope: 'canvas',
    input: inProject(loose<JpegArtifact>()),
    store: 'writeDirectorCapture',
  }),
  projectWriteTimelinePreview: operation({
    channel: 'project:timeline-preview-write',
    route: 'POST /api/canvas/timeline-preview',
    scope: 'canvas',
    input: inProject(loose<JpegArtifact>()),
    store: 'writeTimelinePreview',
  }),
  projectCanvasList: operation({
    channel: 'project:canvas-list',
    route: 'GET /api/projects/:projectId/canvases',
    input: inProject(object),
    answer: answers<CanvasList>(),
    store: 'listCanvases',
  }),
  projectCanvasCreate: operation({
    channel: 'project:canvas-create',
    route: 'POST /api/projects/:projectId/canvases',
    input: inProject(CANVAS_CREATION),
    answer: answers<{ projectId: string; canvas: CanvasDirectoryEntry }>(),
    store: 'createCanvas',
  }),
  projectCanvasRename: operation({
    channel: 'project:canvas-rename',
    route: 'POST /api/projects/:projectId/canvases/:canvasId/rename',
    input: inProject(CANVAS_NAMING),
    answer: answers<{ projectId: string; canvas: CanvasDirectoryEntry; renamed: boolean }>(),
    store: 'renameCanvas',
  }),
  projectCanvasDelete: operation({
    channel: 'project:canvas-delete',
    route: 'POST /api/projects/:projectId/canvases/:canvasId/delete',
    input: inProject(ONE_CANVAS),
    answer: answers<{ projectId: string; canvasId: string; deleted: true }>(),
    store: 'deleteCanvas',
  }),
  projectCanvasPin: operation({
    channel: 'project:canvas-pin',
    route: 'POST /api/projects/:projectId/canvases/:canvasId/pin',
    input: inProject(CANVAS_PINNING),
    answer: answers<{ projectId: string; canvas: CanvasDirectoryEntry }>(),
    store: 'pinCanvas',
  }),
  projectCanvasOpen: operation({
    channel: 'project:canvas-open',
    route: [
      'POST /api/projects/:projectId/canvases/:canvasId',
      'GET /api/projects/:projectId/canvases/:canvasId',
    ],
    input: inProject(CANVAS_OPENING),
    answer: answers<OpenedCanvas>(),
    store: 'openCanvas',
  }),
};
