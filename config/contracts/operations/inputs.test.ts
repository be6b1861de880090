/*
 * Runs sample requests through the input checks of operations and holds each outcome against an
 * expected failure code, or against none. An operation is found by its name or, failing that, by
 * the path of its POST route, and just its check is called, so no service, store or server takes
 * part. One table holds the cases, and one loop walks it. The codes are what callers receive, so
 * renaming one in a schema has to be matched by its rows here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OPERATIONS, SERVER_OPERATIONS } from './index.ts';
import type { Operation } from './operation.ts';
import { ROUTES } from './route-table.ts';

/**
 * Widened to plain string keys, so that a name from the table can be looked up and may turn out to
 * be missing. Were a name in both groups, the server's operation would win.
 */
const ALL: Readonly<Record<string, Operation>> = { ...OPERATIONS, ...SERVER_OPERATIONS };
/**
 * What is no known name is taken as a path, as with '/api/canvas/focus'. A misspelt name finds no
 * route either and ends in a TypeError here, not in a failed comparison.
 */
const named = (name: string) => ALL[name] ?? ROUTES.find('POST', name)!.operation;

test('the door names what is wrong with a request, and lets pass what it does not know', () => {
  // This and the next three are requests that pass as they are. Rows spread one of them and spoil
  // a single member, so that the code can come from that member alone.
  const clone = { sourceNodeId: 'a', cloneNodeId: 'b' };
  // No project and no canvas are named, which is allowed: both have a default. Rows that add a bad
  // one show that a given value is still checked.
  const cloning = { expectedRevision: 3, clones: [clone] };
  const anchored = { nodeId: 'a', anchor: {}, expectedRevision: 3 };
  const page = { expectedRevision: 3, source: { kind: 'url', url: 'http://site.test/' } };
  // A row without a third entry must pass. The rows also pin differences between operations: an
  // unknown member `later` passes for `projectCloneNodes` but is refused by `webPageCreate`, and
  // an empty list of nodes is fine for a selection but not for a focus. A list and its entries
  // have codes of their own: [] gives `canvas_clones_invalid`, while [clone, null] gives
  // `canvas_clone_invalid`.
  const cases: [operation: string, request: unknown, code?: string][] = [
    ['projectCloneNodes', { ...cloning, later: 1 }],
    ['projectCloneNodes', undefined, 'project_authority_payload_invalid'],
    ['projectCloneNodes', { ...cloning, projectId: 'a/b' }, 'project_id_invalid'],
    ['projectCloneNodes', { ...cloning, canvasId: '' }, 'canvas_id_invalid'],
    ['projectCloneNodes', { ...cloning, expectedRevision: '3' }, 'canvas_expected_revision_invalid'],
    ['projectCloneNodes', { ...cloning, clones: [] }, 'canvas_clones_invalid'],
    ['projectCloneNodes', { ...cloning, clones: [clone, null] }, 'canvas_clone_invalid'],
    [
      'projectCloneNodes',
      { ...cloning, clones: [{ ...clone, cloneNodeId: 4 }] },
      'canvas_clone_node_id_invalid',
    ],
    ['canvasLoreAnchor', anchored],
    ['canvasLoreAnchor', { ...anchored, nodeId: undefined }, 'canvas_node_id_invalid'],
    // Numbers may come as texts.
    ['canvasTextRead', { nodeId: 'a', start: '4' }],
    ['canvasTextApplyEdits', { nodeId: 'a', actionId: 4 }, 'agent_action_id_invalid'],
    ['/api/canvas/selection', { nodeIds: [] }],
    ['/api/canvas/selection', { nodeIds: 'a' }, 'canvas_node_ids_invalid'],
    ['/api/canvas/focus', { nodeIds: [] }, 'canvas_node_ids_invalid'],
    ['/api/canvas/focus', { nodeIds: ['a', 'a'] }, 'canvas_node_ids_duplicate'],
    ['/api/canvas/focus', { nodeIds: ['a'], padding: 3 }, 'canvas_focus_padding_invalid'],
    ['/api/canvas/recovery-result', { result: 'lost' }, 'canvas_recovery_result_invalid'],
    [
      '/api/canvas/recovery-result',
      { result: 'failed', preservedCandidateCounts: { nodes: -1 } },
      'canvas_recovery_counts_invalid',
    ],
    ['projectAssetSetHidden', { assetId: ' ', hidden: true }, 'asset_visibility_invalid'],
    ['projectAssetSetHidden', { assetId: 'a', hidden: 1 }, 'asset_visibility_invalid'],
    ['projectAssetFolderCreate', { folderId: 'a', name: 'A' }, 'asset_folder_invalid'],
    // The store tells that there is none of this name.
    ['projectAssetFolderDelete', { folderId: 'a' }],
    ['projectFileContentWrite', { assetId: 'a', content: '' }],
    ['projectFileContentWrite', { assetId: 'a', actionId: '' }, 'action_id_invalid'],
    ['/api/files/delete', { assetId: 'a b' }, 'asset_id_invalid'],
    ['/api/upload/commit/finalize', { operationId: 'a' }, 'upload_operation_id_invalid'],
    ['/api/upload/commit/abort', { paths: 'a' }, 'upload_abort_invalid'],
    ['/api/upload/commit/abort', { paths: [] }],
    ['projectMove', { projectId: 'a', nextProjectId: 'a/b' }, 'project_id_invalid'],
    ['projectOpen', { projectId: 'a', canvasId: null }, 'canvas_id_invalid'],
    ['projectTextDocumentRead', { documentId: '' }, 'text_document_id_invalid'],
    ['projectCanvasHistoryStep', { action: 'back' }, 'canvas_history_action_invalid'],
    ['comfyRunStatus', { runId: 'a' }, 'comfy_run_id_invalid'],
    ['comfyRunWait', { runId: '0'.repeat(36), timeoutMs: '9' }],
    ['comfyOutputPromote', { runId: '0'.repeat(36), attachClipId: '' }, 'COMFY_OUTPUT_CLIP_BINDING_INVALID'],
    ['workflowUpdateGraph', { id: 'a', graph: {} }, 'workflow_source_digest_required'],
    ['connectorToggle', { id: 'a', enabled: 'no' }, 'connector_config_invalid'],
    ['modelReadText', { modelId: 'a' }, 'model_read_relative_path_required'],
    ['canvasExecutionRun', { groupId: 'a' }, 'agent_request_id_invalid'],
    ['stageDirectorSnapshotBatch', { captures: [] }, 'INVALID_BATCH'],
    ['stageDirectorSnapshotBatch', { captures: [{ id: '../a', dataUrl: '' }] }, 'INVALID_ID'],
    ['clipExport', { nodeId: 'a' }, 'project_id_invalid'],
    ['clipExport', { projectId: 'a', nodeId: '' }, 'clip_node_id_invalid'],
    // What is no known format means the usual one.
    ['clipExport', { projectId: 'a', nodeId: 'a', format: 'gif' }],
    ['approveBrowserImport', { requestId: 'a', projectId: 'a' }, 'BROWSER_IMPORT_APPROVAL_INVALID'],
    ['/api/media/readability', { inputs: ['a'] }, 'media_readability_inputs_invalid'],
    ['webPageCreate', page],
    ['webPageCreate', { ...page, later: 1 }, 'web_page_params_invalid'],
    ['webPageCreate', { ...page, expectedRevision: 0 }, 'web_page_revision_required'],
    ['webPageCreate', { ...page, position: { x: 0, y: 0, z: 0 } }, 'web_page_position_invalid'],
    ['webPageCreate', { ...page, title: 'a\nb' }, 'web_page_title_invalid'],
  ];
  // All rows share one test, so the first that fails hides those after it.
  for (const [name, request, code] of cases) {
    const { input } = named(name);
    // Names the row when it fails. JSON leaves out members that are undefined, so the row with
    // `nodeId: undefined` is shown without its `nodeId`.
    const about = `${name} ${JSON.stringify(request)}`;
    // The code has to be the whole message of what is thrown. Without a code the check must answer
    // the very object it was given, since `equal` is strict here: a copy would fail, and so would
    // a check that converts values. The start '4' therefore stays a text, and turning it into a
    // number is left to whoever reads it.
    if (code) assert.throws(() => input!.from(request), { message: code }, about);
    else assert.equal(input!.from(request), request, about);
  }
});
