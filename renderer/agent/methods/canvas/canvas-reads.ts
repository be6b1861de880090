// A canvas as an agent reads it: an overview first, then whole cards, then long texts piece by piece.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { isNonEmptyText, objectOf, textOf, withoutAbsent } from '../../../../config/contracts/json-values.ts';
import {
  count,
  list,
  oneOf,
  optional,
  text,
  textUpTo,
  wholeBetween,
} from '../../../../config/contracts/schema.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { shownProjectTitle } from '../../../model/project/project-title.ts';
import { boundedEditorSettings } from '../../conversations/references/reference-context.ts';
import type { AgentMethod } from '../agent-method.ts';
import { reading } from '../method-rows.ts';
import { TEXT_WINDOW, textWindow } from '../text-window.ts';
import { canvasInspection } from './canvas-inspection.ts';
import { openCanvas } from './canvas-write.ts';
import { TEXT_FIELDS, textOnCard } from './text-on-card.ts';

/**
 * Characters of each text that the overview shows, before it gives the total length instead.
 */
const SHOWN_TEXT = 200;
const SHOWN_TITLE = 60;
/** Of a whole canvas, in characters: with other letters each may take three bytes. */
const MAX_INDEX = 64_000;
/**
 * Bounds the nodeIds of one canvas.get, because cards read whole aren't measured against
 * MAX_INDEX.
 */
const MAX_WHOLE = 20;
/** What a model gets to read of a result without a form of its own. */
const MAX_SNAPSHOT_LENGTH = 8000;

/** Long texts are only begun: what else there is, canvas.read_text tells. */
function summary(node: CanvasNode) {
  const { id, type, position, size, parentId } = node;
  const data = objectOf(node.data);
  const textFields = TEXT_FIELDS.flatMap((field) => {
    const text = data[field];
    if (!isNonEmptyText(text)) return [];
    // Only a text that was cut tells its full length: one of 350 characters gives its first 200
    // and totalLength 350, one of exactly 200 gives no totalLength. Spreading false adds nothing.
    const rest = text.length > SHOWN_TEXT && { totalLength: text.length };
    return [{ field, text: text.slice(0, SHOWN_TEXT), ...rest }];
  });
  // The asset in the data goes first; the one on the node itself steps in only where the data has
  // none.
  const { assetId = node.assetId, status } = data;
  return withoutAbsent({ id, type, position, size, parentId, assetId, status, textFields });
}

/** Of a large canvas: enough to find a card, and to see where there is room. */
function briefly({ id, type, position, parentId, data }: CanvasNode) {
  // Lengths stand in for the texts themselves. The title is left out because it is told beside
  // them, and each pair sits in an array of its own since flatMap would otherwise flatten it.
  const textLengths = TEXT_FIELDS.flatMap((field) => {
    const text = objectOf(data)[field];
    return field !== 'title' && isNonEmptyText(text) ? [[field, text.length] as const] : [];
  });
  return withoutAbsent({
    id,
    type,
    title: textOf(data.title).slice(0, SHOWN_TITLE) || undefined,
    at: [position.x, position.y].map(Math.round),
    parentId,
    textLengths: textLengths.length > 0 ? Object.fromEntries(textLengths) : undefined,
  });
}

/** As many of them as a model reads at once. */
function overview(nodes: readonly CanvasNode[], edges: readonly object[]) {
  // Tries the full summaries first and falls back to the brief rows only when nodes and edges
  // together pass the limit.
  const summaries = nodes.map(summary);
  if (JSON.stringify([summaries, edges]).length <= MAX_INDEX) return { nodes: summaries, edges };
  let room = MAX_INDEX;
  // Room is taken off even for a card that doesn't fit, so after the first refusal no smaller one
  // slips in and the shown cards are an unbroken beginning of the list. With room for 100 and rows
  // costing 60, 50 and 10, it goes to 40, -10, -20: only the first stays. The 1 is for the comma.
  const shown = nodes.map(briefly).filter((node) => {
    room -= JSON.stringify(node).length + 1;
    return room >= 0;
  });
  // Whenever cards are omitted, room has ended below zero, so the edges are left out with them.
  const omitted = nodes.length - shown.length;
  return {
    nodes: shown,
    edges: JSON.stringify(edges).length <= room ? edges : undefined,
    ...(omitted > 0 && { omittedNodeCount: omitted }),
    findText: 'canvas.grep_text finds cards by a word of their title or text.',
  };
}

/** Its tools may have saved masks there. */
function withReadableSettings(node: CanvasNode): CanvasNode {
  // Only the copy that is handed out gets the bounded settings; the node of the document stays as
  // it is, and one without settings is returned unchanged.
  const { editorSettings } = objectOf(node.data);
  if (editorSettings === undefined) return node;
  return { ...node, data: { ...objectOf(node.data), ...boundedEditorSettings(editorSettings) } };
}

const edgeOf = ({ id, sourceNodeId, targetNodeId }: CanvasEdge) => ({ id, sourceNodeId, targetNodeId });

const canvasGet = reading({
  method: 'canvas.get',
  description:
    'Read the open canvas: its nodes with id, type, place, size and the beginning of their texts, and its edges. Name nodeIds to read only those, with their whole data.',
  parameters: { nodeIds: optional(list(text, 0, MAX_WHOLE)), view: optional(oneOf('index', 'full')) },
  read: async ({ nodeIds = [], view: asked }, call) => {
    const { document, revision } = await openCanvas(call);
    const { nodes, edges, title } = document;
    const known = nodesById(document);
    // An id named twice is read once, in the place where it first stood.
    const wanted = [...new Set(nodeIds)];
    const partial = wanted.length > 0;
    // Whole data needs named nodes: asking for 'full' without nodeIds still gives the index, while
    // named nodes come whole unless 'index' is asked for.
    const view = partial && asked !== 'index' ? 'full' : 'index';
    // Named cards come in the order asked for. Unknown ids drop out here and are told in
    // missingNodeIds, so one wrong id doesn't spoil the reading.
    const found = partial ? wanted.flatMap((id) => known.get(id) ?? []) : nodes;
    const isWithin = (id: string) => !partial || wanted.includes(id);
    const missingNodeIds = wanted.filter((id) => !known.has(id));
    // With named nodes an edge needs both its ends among them, so links to other cards don't show.
    const links = edges
      .filter(({ sourceNodeId, targetNodeId }) => isWithin(sourceNodeId) && isWithin(targetNodeId))
      .map(edgeOf);
    // The index of named nodes goes through overview too, so it may also come back without edges;
    // edgeScope below is read from what was really returned.
    const shown =
      view === 'full' ? { nodes: found.map(withReadableSettings), edges: links } : overview(found, links);
    return {
      projection: 'canvas-node-summary',
      projectId: call.place.projectId,
      title: title && shownProjectTitle(title, translateHere),
      revision,
      view,
      partial,
      totalNodeCount: nodes.length,
      totalEdgeCount: edges.length,
      ...(missingNodeIds.length > 0 && { missingNodeIds }),
      nodeCount: found.length,
      ...shown,
      edgeScope: !shown.edges ? 'not-returned' : partial ? 'between-selected-nodes' : 'full-canvas',
      readText: 'canvas.read_text reads a text that goes on, by nodeId and field.',
    };
  },
});

const canvasSnapshot = reading({
  method: 'canvas.snapshot',
  description:
    'Read the canvas as it is stored, with the whole data of its nodes and edges, piece by piece from offset on.',
  parameters: { offset: optional(count) },
  // Offsets count nodes, not characters, so a card is never split between two pieces.
  read: async ({ offset: start = 0 }, call) => {
    const { document, revision } = await openCanvas(call);
    const { nodes, edges, title, canvasMode } = document;
    let end = start;
    // The first card is taken however long it is, or reading on would never get past it. The
    // length is checked before a card is added, so the last may overshoot: cards of 5000, 2000 and
    // 4000 characters all go into one piece, which ends at 11000. An offset past the end gives no
    // nodes and a nextOffset of null.
    for (let length = 0; end < nodes.length && (end === start || length < MAX_SNAPSHOT_LENGTH); end += 1) {
      length += JSON.stringify(nodes[end]).length;
    }
    const shown = nodes.slice(start, end);
    // An edge goes with the piece that holds its source, even where its target lies in another.
    // Reading all pieces of an unchanged canvas thus tells it once.
    const ids = new Set(shown.map(({ id }) => id));
    return {
      projectId: call.place.projectId,
      revision,
      title,
      canvasMode,
      totalNodeCount: nodes.length,
      nextOffset: end < nodes.length ? end : null,
      nodes: shown,
      edges: edges.filter(({ sourceNodeId }) => ids.has(sourceNodeId)),
    };
  },
});

const canvasReadText = reading({
  method: 'canvas.read_text',
  description: `Read a text of a node, at most ${TEXT_WINDOW} characters at a time: read on at nextOffset. The contentHash is what canvas.apply_text_edits asks for.`,
  parameters: {
    nodeId: text,
    field: optional(text),
    start: optional(count),
    length: optional(wholeBetween(1, TEXT_WINDOW)),
  },
  read: async ({ nodeId, field = 'text', start, length }, call) => {
    const { document, revision } = await openCanvas(call);
    const content = textOnCard(document, nodeId, field);
    // A start or length left out is passed on as undefined, which leaves the choice to textWindow.
    const window = textWindow({ text: content }, 'text', { offset: start, length });
    const { nextOffset } = window;
    // A call ready to be made for the next window. It is handed out only while nextOffset isn't
    // null. The contentHash below covers the whole text, not this window, because an edit is
    // checked against the whole.
    const nextRead = {
      method: 'canvas.read_text',
      params: { nodeId, field, start: nextOffset, length: TEXT_WINDOW },
    };
    return {
      projectId: call.place.projectId,
      revision,
      nodeId,
      field,
      contentHash: sha256Hex(content),
      ...window,
      ...(nextOffset !== null && { nextRead }),
    };
  },
});

const MAX_FOUND = 40;
/**
 * Characters of context on either side of a found word.
 */
const AROUND = 60;
/** Whoever has found the one that he meant can change it at once. */
const MAX_TO_CHANGE = 5;

/** The first place of a word in each text of a card. */
function placesOf(node: CanvasNode, word: string) {
  // The word must come in lower case, since only the text is lowered here. Each field gives at
  // most one place, so a card may turn up once for its title and again for its text. The whole
  // text goes along for the caller to hash.
  const data = objectOf(node.data);
  return TEXT_FIELDS.flatMap((field) => {
    const text = textOf(data[field]);
    const start = text.toLowerCase().indexOf(word);
    if (start < 0) return [];
    // For a word of 3 letters at 100 this cuts from 40 to 163; at 10 it begins at 0, as a negative
    // start would count from the end.
    const preview = text.slice(Math.max(0, start - AROUND), start + word.length + AROUND);
    const { id: nodeId, type } = node;
    return [{ nodeId, type, title: textOf(data.title).slice(0, SHOWN_TITLE), field, start, preview, text }];
  });
}

const canvasGrepText = reading({
  method: 'canvas.grep_text',
  description:
    'Find the cards whose title or text holds some words, whatever their case. Of a few it tells the contentHash, too, with which canvas.apply_text_edits changes them at once.',
  parameters: { query: textUpTo(200, 1) },
  read: async ({ query }, call) => {
    const { document } = await openCanvas(call);
    const matches = document.nodes.flatMap((node) => placesOf(node, query.toLowerCase()));
    // Judged by all matches, not by those shown: with 5 each gets its contentHash, with 6 none
    // does. That also spares hashing many long texts.
    const isFew = matches.length <= MAX_TO_CHANGE;
    // The whole text is dropped from the answer here. Beyond 40 matches only matchCount tells that
    // there are more.
    const shown = matches
      .slice(0, MAX_FOUND)
      .map(({ text: whole, ...match }) => ({ ...match, ...(isFew && { contentHash: sha256Hex(whole) }) }));
    return { query, matchCount: matches.length, matches: shown };
  },
});

const canvasDiagnostics = reading({
  method: 'canvas.diagnostics',
  description:
    'Check the canvas: faults, cards that overlap or leave their group, and facts worth a second look.',
  parameters: {},
  read: async (_, call) => {
    // The revision tells which state of the canvas the findings belong to.
    const { document, revision } = await openCanvas(call);
    return { projectId: call.place.projectId, revision, ...canvasInspection(document) };
  },
});

export const CANVAS_READS: readonly AgentMethod[] = [
  canvasGet,
  canvasSnapshot,
  canvasReadText,
  canvasGrepText,
  canvasDiagnostics,
];
