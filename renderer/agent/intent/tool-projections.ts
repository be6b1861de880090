// What a model reads of results that are too long for it: the search for tools, a tidied canvas, and what was remembered.
import {
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { redactReceiptSecrets } from '../answers/receipt-secrets.ts';

const MAX_TOOLS = 20;
const MAX_DESCRIPTION = 400;
const MAX_QUERY = 200;
const INSTRUCTION =
  'Exact returned live methods are added to the next native tool declarations; use their complete native schemas. Schemas omitted here are not read. For compatibility discovery, narrow tool.search to the exact method with maxResults:1; an oversized single schema remains unavailable in this bounded result.';
const TOO_LONG =
  'Search metadata exceeds the bounded result. Call tool.search with the exact method and maxResults:1; this response contains no complete contract.';

const encoder = new TextEncoder();

/** Schemas and descriptions as far as they fit: a method without its schema is named as such. */
export function toolSearchProjection(data: unknown, byteBudget: number): string {
  const { query, tools } = objectOf(data);
  const found = listOf(tools)
    .slice(0, MAX_TOOLS)
    .filter(isObject)
    .filter(({ method }) => isText(method));
  const shown: JsonObject[] = found.map(({ method, nature, source }) =>
    withoutAbsent({ method, nature, source }),
  );
  const projection = {
    projection: 'agent-tool-search',
    query: textOf(query).slice(0, MAX_QUERY),
    total: found.length,
    methods: found.map(({ method }) => method),
    tools: shown,
    omittedSchemaMethods: found.map(({ method }) => method),
    instruction: INSTRUCTION,
  };
  const written = () => redactReceiptSecrets(JSON.stringify(projection));
  const fits = () => encoder.encode(written()).length <= byteBudget;
  if (!fits())
    return JSON.stringify({ projection: 'agent-tool-search', truncated: true, instruction: TOO_LONG });
  for (const [index, { method, inputSchema }] of found.entries()) {
    if (!isObject(inputSchema)) continue;
    const omitted = projection.omittedSchemaMethods;
    shown[index]!.inputSchema = inputSchema;
    projection.omittedSchemaMethods = omitted.filter((each) => each !== method);
    if (fits()) continue;
    delete shown[index]!.inputSchema;
    projection.omittedSchemaMethods = omitted;
  }
  for (const [index, { description }] of found.entries()) {
    if (!isText(description)) continue;
    shown[index]!.description = description.slice(0, MAX_DESCRIPTION);
    if (!fits()) delete shown[index]!.description;
  }
  return written();
}

const MAX_ARRANGEMENT = 6000;
const MAX_CHANGED = 20;

/** The longest lists lose their ends first, until it is short enough. */
export function canvasArrangementProjection(data: unknown): JsonObject {
  const result = objectOf(data);
  const { ok, committed, validateOnly, readbackVerified, canonicalRevision, strategy, code, message } =
    result;
  const changed = listOf(result.changedNodeIds);
  const diagnostics = isObject(result.diagnostics) ? result.diagnostics : undefined;
  const checks = diagnostics && { before: digestOf(diagnostics.before), after: digestOf(diagnostics.after) };
  const changedNodeIds = changed.slice(0, MAX_CHANGED);
  const projection = {
    projection: 'canvas-arrangement',
    ...withoutAbsent({
      ok,
      committed,
      validateOnly,
      readbackVerified,
      revision: canonicalRevision,
      strategy,
    }),
    changedNodeCount: changed.length,
    changedNodeIds,
    changedNodeIdsTruncated: false,
    ...(code !== undefined && { code, message }),
    ...(checks && { checks }),
    nextRead: { method: 'canvas.get', params: { view: 'index' } },
    nextCheck: { method: 'canvas.diagnostics', params: {} },
  };
  const shortened = [...Object.values(checks ?? {}).flatMap(({ lists }) => lists), changedNodeIds];
  for (const list of shortened) {
    while (list.length > 0 && JSON.stringify(projection).length > MAX_ARRANGEMENT) list.pop();
  }
  projection.changedNodeIdsTruncated = changedNodeIds.length < changed.length;
  for (const { layout } of Object.values(checks ?? {})) {
    layout.issuesTruncated = layout.issues.length < layout.issueCount;
  }
  return projection;
}

function digestOf(given: unknown) {
  const report = objectOf(given);
  const layout = objectOf(report.layout);
  const found = objectOf(report.inspection);
  const issues = listOf(layout.issues).map(objectOf);
  const shownIssues = issues.slice(0, 8).map(({ code, nodeIds, groupId }) => ({
    code,
    nodeIds: listOf(nodeIds).slice(0, 8),
    ...(groupId !== undefined && { groupId }),
  }));
  const [errors, warnings] = [report.errors, report.warnings].map((list) => listOf(list).slice(0, 8));
  const duplicates = listOf(found.duplicateAssetReferences)
    .slice(0, 4)
    .map(objectOf)
    .map(({ assetId, nodeIds, totalNodeCount }) => ({
      assetId,
      nodeIds: listOf(nodeIds).slice(0, 8),
      totalNodeCount,
    }));
  const unlinked = listOf(found.sourceReferencesWithoutDirectEdge).slice(0, 4);
  const digest = {
    structuralOk: report.ok === true,
    errors: errors!,
    warnings: warnings!,
    layout: {
      ok: layout.ok === true,
      issueCount: isFiniteNumber(layout.issueCount) ? layout.issueCount : issues.length,
      issuesTruncated: false,
      issues: shownIssues,
    },
    inspection: {
      duplicateAssetCount: found.duplicateAssetCount ?? 0,
      duplicateAssetReferences: duplicates,
      sourceReferenceWithoutDirectEdgeCount: found.sourceReferenceWithoutDirectEdgeCount ?? 0,
      sourceReferencesWithoutDirectEdge: unlinked,
      isolatedNodeCount: found.isolatedNodeCount ?? 0,
    },
  };
  const lists: unknown[][] = [shownIssues, duplicates, unlinked, errors!, warnings!];
  // For whoever shortens it; no part of what is written.
  return Object.defineProperty(digest, 'lists', { value: lists }) as typeof digest & { lists: unknown[][] };
}

const MAX_MEMORY = 12_000;
const MAX_ENTRIES = 20;
const MEMORY_TEXTS = ['id', 'scope', 'kind', 'name', 'description', 'body'];

export function memorySearchProjection(data: unknown): string {
  const { enabled, entries } = objectOf(data);
  const given = enabled === true ? listOf(entries) : [];
  const kept: JsonObject[] = [];
  const written = (isCut: boolean) =>
    JSON.stringify({ enabled: enabled === true, entries: kept, truncated: isCut });
  for (const entry of given.slice(0, MAX_ENTRIES).filter(isObject)) {
    const texts = MEMORY_TEXTS.flatMap((name) => (isText(entry[name]) ? [[name, entry[name]]] : []));
    const { updatedAt } = entry;
    kept.push({ ...Object.fromEntries(texts), ...(isFiniteNumber(updatedAt) && { updatedAt }) });
    if (written(true).length > MAX_MEMORY) kept.pop();
  }
  return written(kept.length < given.length);
}
