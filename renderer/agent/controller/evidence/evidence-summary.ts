// What a verifier gets to see of a request: each receipt, the newest word of each authority, and what went wrong and stayed so.
import { isMediaTool } from '../../../../config/contracts/agents/agent-tools.ts';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { begunCalls } from '../../actions/begun-calls.ts';
import { boundedReceiptValue } from '../../answers/bounded-value.ts';
import { withoutProofs } from '../../turns/changed-things.ts';
import { withoutFileFacts } from '../../turns/seen-region.ts';
import { readsThatShow } from './media-delivery.ts';
import { unresolvedFailures } from './receipt-facts.ts';

const SHOWN_NODES = 30;
const SHOWN_CALLS = 64;
/**
 * Limits from here to SETTINGS count characters of JSON text, not members.
 */
const PREVIEW = 2400;
const CLAIM = 1800;
const SETTINGS = 800;
const MEDIA_MEMBERS = [
  'backend',
  'status',
  'placedOnCanvas',
  'actionId',
  'sourceNodeId',
  'runId',
  'taskId',
  'assetId',
  'nodeId',
];

type Receipts = readonly ControllerToolResult[];

const UNKNOWN = 'unknown';
const CITATION_RULE =
  'The final evidence indexes must include the generation index and a matching canvas read index: the generation alone is not enough. These receipts prove neither listening, transcription nor similarity of a voice.';

/**
 * Indexes in every list are places in `receipts`, so a verdict can cite them whichever list they
 * were found in.
 */
export function verifierEvidenceSummary(receipts: Receipts): JsonObject {
  // Setting a key again replaces its value but keeps its first position, so the order is that of
  // first appearance and not of the newest receipt.
  const latest = new Map<string, JsonObject>();
  for (const [index, receipt] of receipts.entries()) {
    const { method = UNKNOWN, data } = receipt;
    // Which tools there are proves nothing.
    if (method === 'tool.search') continue;
    const { assetId } = objectOf(objectOf(data).asset);
    // Each inspected asset is an authority of its own: a look at `car` must not push out the look
    // at `boat`. Other tools have one entry for each method.
    const key = method === 'media.inspect' && typeof assetId === 'string' ? `${method}:${assetId}` : method;
    const dataPreview = preview(receiptDataPreview(method, data), PREVIEW);
    latest.set(key, { ...entryOf(receipt, index), dataPreview });
  }
  // Whatever isn't told as the latest, with its error cut down to the code. A replaced search for
  // tools also lands here, since it was skipped above.
  const others = receipts.flatMap((receipt, index) => {
    const { error, ...entry } = entryOf(receipt, index);
    const isTold = [...latest.values()].some((told) => told.index === index);
    return isTold ? [] : [{ ...entry, ...(receipt.error && { errorCode: receipt.error.code }) }];
  });
  const lists = {
    latestAuthority: [...latest.values()],
    calls: others.slice(-SHOWN_CALLS),
    currentMediaOutputs: currentMediaOutputs(receipts),
    unresolvedFailures: unresolvedFailures(receipts).map((at) => {
      const { status, ...entry } = entryOf(receipts[at]!, at);
      return entry;
    }),
    audioCompletionEvidence: audioCompletionEvidence(receipts),
  };
  // Empty lists are dropped, so a missing member means that there was nothing to tell.
  return Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0));
}

/** A model whose turn was lost knows its calls by their ids. */
function entryOf(
  { method = UNKNOWN, status = UNKNOWN, callId, error }: ControllerToolResult,
  index: number,
): JsonObject {
  return { index, method, status, callId, ...(error && { error }) };
}

/** Nobody can hear from a canvas what a sound is like. */
const audioCompletionEvidence = (receipts: Receipts): JsonObject[] =>
  receipts.flatMap(({ method, status }, generationIndex) =>
    method === 'audio.generate' && status === 'succeeded'
      ? [
          {
            generationIndex,
            matchingCanvasReadIndexes: readsThatShow(receipts, generationIndex),
            citationRule: CITATION_RULE,
          },
        ]
      : [],
  );

/** What was really made, and on which card it is; with its events also what it was asked for. */
export function currentMediaOutputs(
  receipts: Receipts,
  events: AgentControllerRun['events'] = [],
): JsonObject[] {
  // Keeps an absent value absent, so that it is dropped below and doesn't become an empty text.
  const shown = (value: unknown, limit: number) => (value === undefined ? undefined : preview(value, limit));
  const begun = begunCalls(events);
  // The index is taken before anything is filtered, and the cut comes last: up to 64 outputs
  // remain, not the outputs among the last 64 receipts.
  return receipts
    .flatMap(({ method, status, callId, target, data }, index) => {
      const { assetId, nodeId, actionId, sourceNodeId, status: outcome, response } = objectOf(data);
      // A call that was merely validated succeeds without making anything, so it is no output.
      const isOutput = status === 'succeeded' && isMediaTool(method) && outcome !== 'validation_only';
      if (!isOutput) return [];
      // Some models count their calls anew in each reply: what was made tells them apart.
      const calls = begun.filter((call) => call.callId === callId);
      // Among calls with the same id the one whose result names this asset wins. If none does, the
      // first with that id is taken, and without any there are no parameters to show.
      const own = calls.find(({ heard }) => objectOf(heard?.data).assetId === assetId) ?? calls[0];
      const asked = objectOf(own?.params);
      // What the result says of action and source goes before what was asked; the parameters fill
      // in where it is silent.
      const output = {
        index,
        callId,
        projectId: target?.projectId,
        assetId,
        nodeId,
        actionId: actionId ?? asked.actionId,
        sourceNodeId: sourceNodeId ?? asked.sourceNodeId,
        expectedSourceAssetId: asked.expectedSourceAssetId,
        requestedSettings: shown(asked.settings, SETTINGS),
        transform: shown(objectOf(response).transform, CLAIM),
        matchingCanvasReadIndexes: readsThatShow(receipts, index),
      };
      return [withoutAbsent(output)];
    })
    .slice(-SHOWN_CALLS);
}

/** What a read of a canvas proves, and what it doesn't; of other results what identifies them. */
export function receiptDataPreview(method: string, data: unknown): unknown {
  const given = objectOf(data);
  // Results of media are cut to a fixed set of members, and the transform is taken out of the
  // response.
  if (isMediaTool(method)) {
    const { transform } = objectOf(given.response);
    return withoutAbsent({ ...pick(given, MEDIA_MEMBERS), transform });
  }
  // The document after an edit may be large, so its last 30 cards stand for it and the other
  // members of the change stay. Without cards the member is left out.
  if (method === 'canvas.edit') {
    const { document, ...changed } = withoutProofs(given);
    const cards = listOf(objectOf(document).nodes).map(objectOf);
    return { ...changed, ...(cards.length > 0 && { cards: cards.slice(-SHOWN_NODES).map(shownNode) }) };
  }
  // Other tools keep their data, less proofs and file facts; a value that is no object is passed
  // on as it is.
  if (method !== 'canvas.get' && method !== 'canvas.snapshot')
    return isObject(data) ? withoutFileFacts(withoutProofs(data)) : data;
  const nodes = listOf(given.nodes).map(objectOf);
  // An empty list is a finding, a missing one is not. So `edges: []` in a full read gives
  // `full-canvas` and a count of 0, and no `edges` gives `not-returned` and no count.
  const hasEdges = Array.isArray(given.edges);
  const isPartial = given.partial === true;
  // The counts are of all the cards and edges returned, while `nodes` holds the last 30 at most:
  // 45 cards give `nodeCount` 45 and 30 entries.
  return withoutAbsent({
    snapshotKind: 'canonical-canvas-structure',
    factScope: {
      proves: ['which cards are there, and what they hold'],
      doesNotProve: [
        'how a medium looks',
        ...(isPartial ? ['absence of edges outside the returned cards'] : []),
      ],
    },
    title: given.title,
    revision: given.revision ?? given.canonicalRevision,
    lastModified: given.lastModified,
    view: given.view,
    ...(isPartial && { partial: true, missingNodeIds: given.missingNodeIds }),
    totalNodeCount: given.totalNodeCount,
    totalEdgeCount: given.totalEdgeCount,
    edgeScope: !hasEdges ? 'not-returned' : isPartial ? 'between-selected-nodes' : 'full-canvas',
    nodeCount: nodes.length,
    edgeCount: hasEdges ? listOf(given.edges).length : undefined,
    nodes: nodes.slice(-SHOWN_NODES).map(shownNode),
  });
}

/** With its texts: whoever was asked for a title is judged by it. */
function shownNode(node: JsonObject): JsonObject {
  const own = objectOf(node.data);
  // The card's own member goes before the one in its `data`; null counts as missing too.
  const of = (name: string) => node[name] ?? own[name];
  const { id, type, textFields } = node;
  const told = ['assetId', 'status', 'title', 'text'];
  // Only named members pass, so anything else on a card stays out of the summary.
  return withoutAbsent({
    id,
    type,
    ...Object.fromEntries(told.map((name) => [name, of(name)])),
    textFields,
  });
}

/** As far as there is room for it, and without secrets. */
export function preview(value: unknown, limit: number): unknown {
  const shown = boundedReceiptValue(value);
  // `JSON.stringify` gives `undefined` for a value it can't write, and the empty text keeps the
  // length check from failing.
  const text = JSON.stringify(shown) ?? '';
  // What fits is returned as a value; what doesn't becomes a cut text that can no longer be
  // parsed. With a limit of 800, a text of 801 characters loses its last one and gains the mark,
  // so the result is a little longer than the limit.
  return text.length <= limit ? shown : `${text.slice(0, limit)}…[truncated]`;
}
