// What a model reads of a canvas that was tidied: the longest lists lose their ends first, until it is short enough.
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';

const MAX_ARRANGEMENT = 6000;
const MAX_CHANGED = 20;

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
