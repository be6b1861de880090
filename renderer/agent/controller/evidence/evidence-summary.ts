// What a verifier gets to see of a request: each receipt, the newest word of each authority, and what went wrong and stayed so.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  pick,
  textOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { mediaResultLinks } from '../../answers/media-result-links.ts';
import { boundedReceiptValue } from '../../conversations/references/reference-context.ts';
import { readsThatShow } from './media-delivery.ts';
import { saidDeliverable } from './planning-texts.ts';
import { receiptIndexFacts, unresolvedFailures } from './receipt-facts.ts';
import { isValidationOnly } from './validation-only.ts';

const SHOWN_NODES = 30;
const SHOWN_CALLS = 64;
const PREVIEW = 2400;
const CLAIM = 1800;
const SETTINGS = 800;
const DELIVERED = 40_000;
const MEDIA = /^(?:image|video|audio|3d)\.(?:generate|edit|voice_change)$/;
const MEDIA_ROUTE = /^(image|video|audio|3d)(?:\.(generate|edit|voice_change))?$/;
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
  'sha256',
  'size',
  'mediaUrl',
  'outputPath',
  'canonicalRevision',
  'ledgerId',
  'historyRef',
];

type Receipts = readonly ControllerToolResult[];

export function verifierEvidenceSummary(receipts: Receipts): JsonObject {
  const calls = receipts.map((receipt, index) => entryOf(receipt, index));
  const latest = new Map<string, JsonObject>();
  for (const [index, receipt] of receipts.entries()) {
    const { method, data } = receipt;
    const { assetId } = objectOf(objectOf(data).asset);
    const key = method === 'media.inspect' && typeof assetId === 'string' ? `${method}:${assetId}` : method;
    const dataPreview = preview(receiptDataPreview(method, data), PREVIEW);
    latest.set(key, { ...entryOf(receipt, index), dataPreview });
  }
  return {
    schema: 'agent-verifier-evidence-summary.v1',
    total: receipts.length,
    calls,
    latestAuthority: [...latest.values()],
    currentMediaOutputs: currentMediaOutputs(receipts),
    unresolvedFailures: unresolvedFailures(receipts).map((index) => entryOf(receipts[index]!, index)),
    previewReferences: receipts
      .flatMap(mediaResultLinks)
      .map(({ href, label, kind }) => ({ href, label, kind }))
      .slice(-SHOWN_CALLS),
  };
}

function entryOf(
  { method, status, callId, actionId, error }: ControllerToolResult,
  index: number,
): JsonObject {
  return { index, method, status, callId, ...(actionId && { actionId }), ...(error && { error }) };
}

/** What was really made, and on which card it is; with its events also what it was asked for. */
function currentMediaOutputs(receipts: Receipts, events: AgentControllerRun['events'] = []): JsonObject[] {
  const shown = (value: unknown, limit: number) => (value === undefined ? undefined : preview(value, limit));
  return receipts
    .flatMap(({ method, status, callId, target, data }, index) => {
      const { assetId, nodeId, actionId, sourceNodeId, status: outcome, response } = objectOf(data);
      const isOutput = status === 'succeeded' && MEDIA.test(method) && outcome !== 'validation_only';
      if (!isOutput) return [];
      const started = events.find(({ type, detail }) => type === 'tool.started' && detail?.callId === callId);
      const asked = objectOf(started?.detail?.params);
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

/** Of a request for a medium: which call makes it, and what proves that it was made. */
function requiredMediaCompletion(run: AgentControllerRun): JsonObject | undefined {
  const { route, events, toolResults = [] } = run;
  const [, kind, verb = 'generate'] = MEDIA_ROUTE.exec(textOf(route?.artifact)) ?? [];
  if (!kind) return undefined;
  const method = `${kind}.${verb}`;
  return {
    method,
    requires: isValidationOnly(run)
      ? 'a current validation_only receipt of a validateOnly:true call for the exact source and action; no generated asset and no verdict on quality'
      : 'the current promoted asset and node, and a later canvas read that shows it there',
    currentOperationIndexes: toolResults.flatMap((receipt, index) =>
      receipt.method === method ? [index] : [],
    ),
    observedAvailableInExecutor: events.some(
      ({ type, stage, detail }) =>
        type === 'stage.prompt.selected' &&
        stage === 'executor' &&
        listOf(detail?.toolWhitelist).includes(method),
    ),
  };
}

/** What a read of a canvas proves, and what it doesn't; of other results what identifies them. */
export function receiptDataPreview(method: string, data: unknown): unknown {
  const given = objectOf(data);
  if (MEDIA.test(method)) return pick(given, MEDIA_MEMBERS);
  if (method !== 'canvas.get' && method !== 'canvas.snapshot') return data;
  const nodes = listOf(given.nodes).map(objectOf);
  const hasEdges = Array.isArray(given.edges);
  const isPartial = given.partial === true;
  const shown = nodes.slice(-SHOWN_NODES).map((node) => {
    const own = objectOf(node.data);
    const { id, type, title, text } = node;
    return {
      id,
      type,
      title: title ?? own.title,
      text: text ?? own.text,
      assetId: node.assetId ?? own.assetId,
    };
  });
  return {
    snapshotKind: 'canonical-canvas-structure',
    factScope: {
      proves: ['current canvas node/asset bindings', 'stored node metadata', 'recorded editor settings'],
      doesNotProve: [
        'current file bytes or physical probe',
        'image pixels inspected this request',
        'execution of any other read method',
        ...(isPartial ? ['absence of edges outside the returned node subset'] : []),
      ],
    },
    ...pick(given, ['title', 'revision', 'partial', 'missingNodeIds', 'totalNodeCount', 'totalEdgeCount']),
    edgeScope: !hasEdges ? 'not-returned' : isPartial ? 'between-selected-nodes' : 'full-canvas',
    ...(hasEdges && { edgeCount: listOf(given.edges).length }),
    nodeCount: nodes.length,
    nodes: shown,
  };
}

/** As far as there is room for it, and without secrets. */
export function preview(value: unknown, limit: number): unknown {
  const shown = boundedReceiptValue(value);
  const text = JSON.stringify(shown) ?? '';
  return text.length <= limit ? shown : `${text.slice(0, limit)}…[truncated]`;
}

/** Which receipts are of this request, so that nothing earlier is taken for its work. */
export function executionScopeBlock(run: AgentControllerRun): string {
  const { requestId, toolResults = [], events } = run;
  const skipped = Math.max(0, toolResults.length - SHOWN_CALLS);
  const required = requiredMediaCompletion(run);
  const scope = {
    requestId,
    totalReceipts: toolResults.length,
    ...(required && { requiredMediaCompletion: required }),
    ...receiptIndexFacts(toolResults),
    calls: toolResults.slice(skipped).map(({ callId, method, status, error }, at) => ({
      index: skipped + at,
      callId,
      method,
      status,
      ...(error && { errorCode: error.code }),
    })),
    currentMediaOutputs: currentMediaOutputs(toolResults, events),
  };
  return [
    '[Current controller execution scope]',
    JSON.stringify(scope),
    'Only these host receipts belong to this request. Earlier tool results of the conversation are history: they are no edits, failures or retries of the latest request, and only succeeded methods count as having run. An empty list means that no host tool has run for it. Canvas structure proves recorded metadata, not inspected pixels. Never repeat a mutation whose outcome is unknown: read the current state first. Invent no failures to justify a blocked outcome.',
  ].join('\n');
}

const TEMPLATE =
  '{"kind":"final","outcome":"completed|blocked","verified":true|false,"text":"…","evidenceIndexes":[],"acknowledgedFailureIndexes":[]}';

const CLAIMS = /^(?:provider\.turn\.completed|owned-\w+\.verification\.requested)$/;

/** With which whoever did the work said that it is done. */
export const lastClaim = ({ events }: AgentControllerRun): string => {
  const said = events.findLast(({ type, stage }) => CLAIMS.test(type) && stage === 'executor');
  return textOf(said?.detail?.text);
};

const recordedClaim = (claim: string): string =>
  isObject(parsedJson(claim))
    ? claim
    : JSON.stringify({ kind: 'ready_for_verification', summary: claim.slice(0, CLAIM) || 'unavailable' });

const CITATION =
  'A medium that was made is cited together with one of its matchingCanvasReadIndexes; the receipt that made it is not enough alone. They prove where it is: not how it looks, and neither that a sound was listened to or written down nor whose voice it is like.';

/** Nobody can judge a text by its beginning. */
function deliveredText(run: AgentControllerRun): string[] {
  const text = saidDeliverable(run);
  return text.length <= CLAIM
    ? []
    : [
        'The text that was asked for follows whole. The user reads it as it stands: judge it, and answer in a sentence without repeating it.',
        text.slice(0, DELIVERED),
      ];
}

/** Only the check is made once more, of what there is. */
export function verifierRetryPrompt(run: AgentControllerRun): string {
  const { toolResults = [] } = run;
  return [
    'Retry the verifier only. Execute or repeat no stage and no host tool.',
    `Return exactly one valid JSON object and nothing else: ${TEMPLATE}. Escape every double quote, backslash and line break inside strings.`,
    'A reply that could not be read stands recorded as a failure, not as an accepted verdict. Judge the request of the user independently against the same receipts.',
    CITATION,
    `Recorded claim: ${recordedClaim(lastClaim(run))}`,
    `Current-request index facts: ${JSON.stringify(receiptIndexFacts(toolResults))}`,
    `Evidence summary: ${JSON.stringify(verifierEvidenceSummary(toolResults))}`,
    ...deliveredText(run),
  ].join('\n');
}

/** Hands the work to the verifier. */
export function verifierReviewPrompt(run: AgentControllerRun, claim: string): string {
  const { toolResults = [] } = run;
  return [
    'Review the entire user request against the receipts of this request. This is a candidate for verification, not an accepted completion.',
    `Return exactly one JSON object and nothing else: ${TEMPLATE}. User-facing prose belongs inside text. Reuse settled reads, and change nothing.`,
    'Return verified false while requirements of the user remain.',
    CITATION,
    `Recorded claim: ${recordedClaim(claim)}`,
    `Current-request index facts: ${JSON.stringify(receiptIndexFacts(toolResults))}`,
    `Evidence summary: ${JSON.stringify(verifierEvidenceSummary(toolResults))}`,
    ...deliveredText(run),
  ].join('\n');
}
