// A canvas as everyone but the workspace page reaches it: agents, integrations, plug-ins and the phone.
import {
  EXECUTION_PLANNING,
  LORE_ANCHORING,
  NODE_FOCUS,
  NODE_SELECTION,
  RECOVERY_REPORT,
  TEXT_EDITING,
  TEXT_READING,
  TEXT_SEARCH,
} from '../canvas-requests.ts';
import type { RevisionConflict, StoreWriteResult } from '../project-answers.ts';
import { loose } from '../schema.ts';
import { given, inProject } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * Reaches the canvas service through callService, which gives each method one argument: for
 * canvasTextGrep, 'canvasService.grepText' becomes the service canvasService, its method grepText,
 * and the payload once TEXT_SEARCH has passed it. Searching, reading and editing each have their
 * own request check, so a new member of such a request has to be added to that check as well.
 * canvasUpdateNode names no input, and where an operation has none the payload goes on to the
 * service just as it came.
 */
export const CANVAS_TEXTS = {
  canvasUpdateNode: operation({
    channel: 'canvas:update-node',
    route: 'POST /api/canvas/update-node',
    scope: 'canvas',
    tellsPhones: true,
    service: 'canvasService.updateNode',
  }),
  canvasTextGrep: operation({
    channel: 'canvas:text-grep',
    route: 'POST /api/canvas/text/grep',
    scope: 'canvas',
    input: inProject(TEXT_SEARCH),
    service: 'canvasService.grepText',
  }),
  canvasTextRead: operation({
    channel: 'canvas:text-read',
    route: 'POST /api/canvas/text/read',
    scope: 'canvas',
    input: inProject(TEXT_READING),
    service: 'canvasService.readText',
  }),
  canvasTextApplyEdits: operation({
    channel: 'canvas:text-apply-edits',
    route: 'POST /api/canvas/text/apply-edits',
    scope: 'canvas',
    input: inProject(TEXT_EDITING),
    service: 'canvasService.applyTextEdits',
  }),
};

/**
 * These have a route but no channel. The path alone does not tell operations apart: GET
 * /api/canvas reads a canvas here, while POST /api/canvas is projectTransact, and
 * /api/canvas/selection is likewise split by its HTTP method. canvasGet takes its arguments apart:
 * { projectId: 'p', canvasId: 'c' } becomes get('p', { canvasId: 'c' }), and without a canvas the
 * second argument is still an object, holding undefined. Values such as offset and limit are texts
 * when they leave the query, so limit=20 starts out as '20'.
 */
export const CANVAS_ROUTES = {
  canvasGet: serverOperation({
    route: 'GET /api/canvas?projectId&canvasId',
    input: given(loose<{ projectId?: string; canvasId?: string }>()),
    service: { method: 'canvasService.get', with: ({ projectId, canvasId }) => [projectId, { canvasId }] },
  }),
  canvasSelectionGet: serverOperation({
    route: 'GET /api/canvas/selection?projectId',
    input: given(loose<{ projectId?: string }>()),
    service: { method: 'canvasService.getSelection', with: ({ projectId }) => [projectId] },
  }),
  canvasNodes: serverOperation({
    route: 'GET /api/canvas/nodes?projectId&canvasId&type&offset&limit',
    service: 'canvasService.listNodes',
  }),
  canvasSearch: serverOperation({
    route: 'GET /api/canvas/search?projectId&canvasId&query',
    service: 'canvasService.search',
  }),
  canvasNodeDetails: serverOperation({
    route: 'POST /api/canvas/nodes/details',
    service: 'canvasService.nodeDetails',
  }),
  canvasAddNode: serverOperation({
    route: 'POST /api/canvas/add-node',
    tellsPhones: true,
    service: 'canvasService.addNode',
  }),
  canvasDeleteNodes: serverOperation({
    route: 'POST /api/canvas/delete-nodes',
    tellsPhones: true,
    service: 'canvasService.deleteNodes',
  }),
  canvasAddEdge: serverOperation({ route: 'POST /api/canvas/add-edge', service: 'canvasService.addEdge' }),
  canvasDeleteEdges: serverOperation({
    route: 'POST /api/canvas/delete-edges',
    service: 'canvasService.deleteEdges',
  }),
  canvasGroup: serverOperation({ route: 'POST /api/canvas/group', service: 'canvasService.group' }),
  canvasUngroup: serverOperation({ route: 'POST /api/canvas/ungroup', service: 'canvasService.ungroup' }),
  canvasRecoveryResult: serverOperation({
    route: 'POST /api/canvas/recovery-result',
    input: inProject(RECOVERY_REPORT),
    service: 'canvasService.reportRecovery',
  }),
  canvasExecutionPlan: serverOperation({
    route: 'POST /api/canvas/execution-plan',
    input: inProject(EXECUTION_PLANNING),
    service: 'canvasService.executionPlan',
  }),
  canvasFocus: serverOperation({
    route: 'POST /api/canvas/focus',
    input: inProject(NODE_FOCUS),
    service: 'canvasService.focus',
  }),
  canvasSelection: serverOperation({
    route: 'POST /api/canvas/selection',
    input: inProject(NODE_SELECTION),
    service: 'canvasService.selection',
  }),
};

/** Made by the store, and asked for by the page too. */
export const CANVAS_ANCHORS = {
  canvasLoreAnchor: serverOperation({
    route: 'POST /api/canvas/lore-anchor',
    input: inProject(LORE_ANCHORING),
    answer: answers<StoreWriteResult | RevisionConflict>(),
    service: 'canvasService.setLoreAnchor',
  }),
};
