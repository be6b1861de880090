// The edits that agents and other clients make, carried out where the canvas is: none of them has to fetch a large canvas
// first and send it back, and nobody else can write in between.
import {
  buildCanvasDelta,
  type CanvasDelta,
  EDITOR_PRESENTATION_FIELDS,
} from '../../../config/canvas-model/document/canvas-delta.ts';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { settledCanvas } from '../../../config/canvas-model/document/settled-canvas.ts';
import {
  addEdge,
  addNode,
  type CanvasEdit,
  deleteEdges,
  deleteNodes,
  groupNodes,
  patchCanvas,
  requireExpectedRevision,
  ungroupNodes,
  updateNode,
} from '../../../config/canvas-model/edits/agent-edits.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  equalJson,
  isNonBlank,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { MEDIA } from '../../../config/contracts/node-data/media.ts';
import { SHOWN } from '../../../config/contracts/node-data/shown.ts';
import type {
  CanonicalPatchRequest,
  ProjectSnapshot,
  StoreWriteResult,
  WriteRefusal,
} from '../../../config/contracts/project-answers.ts';
import { scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { noteOtherWriter } from '../projects/other-writers.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { writesForNewTexts } from '../texts/canvas-text-documents.ts';
import { basisHolds, changesPresentationOnly, documentToOpen, transact } from '../writes/transact.ts';
import { openProject } from './open-project.ts';

const EDITS = {
  patch: patchCanvas,
  addNode,
  updateNode,
  deleteNodes,
  addEdge,
  deleteEdges,
  group: groupNodes,
  ungroup: ungroupNodes,
} satisfies Record<string, (request: JsonObject) => CanvasEdit>;

export interface CanvasEditRequest {
  edit: keyof typeof EDITS;
  /** As its caller sent it. */
  request: JsonObject;
}

/** The members of a canvas that say which service makes what. */
export interface CanvasRouting {
  mediaRoutes?: unknown;
  agentProvider?: unknown;
}

/** With what the kind of edit tells besides. */
export type CanvasEditAnswer =
  | (StoreWriteResult & {
      canvasUpdate?: CanvasDelta;
      routing?: { before: CanvasRouting; after: CanvasRouting };
    })
  | WriteRefusal;

/** `onWritten` is called once for a canvas that has changed. */
export function editCanvas(
  store: ProjectStore,
  { edit: name, request }: CanvasEditRequest,
  onWritten: (view: ProjectStore, answer: StoreWriteResult, update: CanvasDelta) => void,
): CanvasEditAnswer {
  const expectedRevision = requireExpectedRevision(request.expectedRevision);
  const expectedCanvasDocumentHash = request.expectedCanvasDocumentHash as string | undefined;
  const edit = EDITS[name](request);
  const canvasId = request.canvasId as string | undefined;
  const snapshot: ProjectSnapshot = openProject(store, canvasId);
  const view = scopedCanvasStore(store, canvasId);
  const current = requireSnapshot(view);
  const before = current.stored.document;
  const basis = { expectedRevision, expectedCanvasDocumentHash, document: before, action: edit.action };
  if (!basisHolds(view, current, basis)) return { ok: false, error: 'revision_conflict', current: snapshot };
  const { document: edited, result, isUnchanged } = edit.apply(before);
  const { projectId } = store;
  if (isUnchanged) {
    const { revision, updatedAt } = current;
    return { ok: true, projectId, revision, document: before, updatedAt, idempotent: true, ...result };
  }
  const opened =
    name === 'patch' ? documentToOpen(view, request as unknown as CanonicalPatchRequest) : undefined;
  const settled = opened ?? settledCanvas({ ...edited, lastModified: Date.now() }, before);
  // Whoever only opens another canvas has changed nothing there.
  const isByPhone = request.fromPhone === true && !opened;
  const changedByPhone = isByPhone ? changedToRun(before, settled) : new Set<string>();
  const document = isByPhone ? asChangedOnPhone(before, settled, changedByPhone) : settled;
  store.documents.keep(document, before);
  const canvasUpdate = buildCanvasDelta(before, document);
  const answer = transact(view, {
    ...basis,
    document,
    summary: isNonBlank(request.summary) ? request.summary : edit.summary,
    payload: { ...ledgerPayload(request), ...(isByPhone && { fromPhone: true }) },
    transientPresentation: changesPresentationOnly(before, document, canvasUpdate),
    textDocumentWrites: writesForNewTexts(view, before, document, canvasUpdate.updatedNodes),
  });
  if (!answer.ok) return answer;
  if (changedByPhone.size > 0) noteOtherWriter(store, 'phone');
  onWritten(view, answer, canvasUpdate);
  const isRerouted =
    before.mediaRoutes !== document.mediaRoutes || before.agentProvider !== document.agentProvider;
  return {
    ...answer,
    ...result,
    canvasUpdate,
    ...(isRerouted && { routing: { before: routingOf(before), after: routingOf(document) } }),
  };
}

/** The name and marks of a card, its picture or film, and which panel is open. Whatever else it holds may reach what runs there. */
const NEVER_RUN = [...Object.keys(SHOWN), ...Object.keys(MEDIA), ...EDITOR_PRESENTATION_FIELDS].filter(
  (name) => !['description', 'slots', 'transcription', 'metadata', 'generatedMediaMetadata'].includes(name),
);

/** The cards of which ComfyUI, or a service, may make something else now. A link belongs to its end. */
function changedToRun(before: CanvasDocument, after: CanvasDocument): ReadonlySet<string> {
  const known = nodesById(before);
  const links = new Map(before.edges.map((edge) => [edge.id, edge]));
  const mayRun = (fields: unknown) =>
    Object.fromEntries(Object.entries(objectOf(fields)).filter(([name]) => !NEVER_RUN.includes(name)));
  // Whoever first sees a picture stores its size, on the card and with the result.
  const runOf = ({ data }: Partial<CanvasNode> = {}) => ({
    ...mayRun(data),
    slots: listOf(data?.slots).map(mayRun),
  });
  const linked = after.edges.filter((edge) => !equalJson(edge, links.get(edge.id)));
  const changed = after.nodes.filter((node) => {
    const former = known.get(node.id);
    const isOther = former !== undefined && former.type !== node.type;
    return former !== node && (isOther || !equalJson(runOf(node), runOf(former)));
  });
  return new Set([...linked.map(({ targetNodeId }) => targetNodeId), ...changed.map(({ id }) => id)]);
}

/** Nothing of it runs, but an agent reads it, as it does all that stands beside the cards. */
const WORDS = ['title', 'name', 'clipTitle', 'errorMessage', 'canvasTags', 'tags', 'loreAnchor'];
const BESIDE_CARDS = ['title', 'settings', 'assetFolders', 'storyReview', 'stickers'];

function hasOtherWords(before: CanvasDocument, after: CanvasDocument): boolean {
  const known = nodesById(before);
  const differ = (names: readonly string[], one: JsonObject = {}, other: JsonObject = {}) =>
    names.some((name) => !equalJson(one[name], other[name]));
  return (
    differ(BESIDE_CARDS, before, after) ||
    after.nodes.some((node) => {
      const former = known.get(node.id);
      return former !== node && differ(WORDS, former?.data, node.data);
    })
  );
}

/** Once the phone is gone, nobody can tell whose words and settings these are. What an agent remembers stands in those of the canvas. */
function asChangedOnPhone(
  before: CanvasDocument,
  after: CanvasDocument,
  changed: ReadonlySet<string>,
): CanvasDocument {
  const isReworded = hasOtherWords(before, after);
  if (changed.size === 0 && !isReworded) return after;
  const changedOnPhoneAt = Date.now();
  const nodes = after.nodes.map((node) =>
    changed.has(node.id) ? { ...node, data: { ...node.data, changedOnPhoneAt } } : node,
  );
  return {
    ...{ ...after, nodes },
    ...(isReworded && { settings: { ...after.settings, changedOnPhoneAt } }),
  };
}

function routingOf({ mediaRoutes, agentProvider }: CanvasDocument): CanvasRouting {
  return { mediaRoutes, agentProvider };
}

function ledgerPayload({ payload, audit, nodeId }: JsonObject): JsonObject {
  const given = [payload, audit].find(isObject);
  return { ...given, ...(isNonEmptyText(nodeId) && { nodeId }) };
}
