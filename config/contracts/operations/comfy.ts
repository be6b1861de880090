// ComfyUI: the connection, the runs of canvases, and the workflows.

import {
  AGENT_ACCESS,
  DIRECTORY_ADDITION,
  DIRECTORY_REMOVAL,
  GRAPH_CHANGE,
  ONE_WORKFLOW,
  WORKFLOW_IMPORT,
  WORKFLOW_LISTING,
  WORKFLOW_NAMING,
  WORKFLOW_READING,
  type WorkflowCatalogEntry,
} from '../agents/workflow-catalog.ts';
import { EXECUTION, EXECUTION_CANCELLATION } from '../canvas-requests.ts';
import type { ComfyRunReceipt } from '../comfy/comfy-run.ts';
import type { ComfyState } from '../comfy/comfy-state.ts';
import {
  LAUNCH_ARGS_CHANGE,
  MANAGED_ROOT_CHANGE,
  type ReadConnection,
} from '../comfy/inference-connection.ts';
import {
  type ComfyOutputsPromoted,
  type ComfyRunCancelled,
  type ComfyRunPreflight,
  type ComfyRunQueued,
  type ComfyRunRecovery,
  type ComfyRunRequest,
  type ComfySoundPreview,
  ONE_RUN,
  OUTPUT_PROMOTION,
  PROXIED_REQUEST,
  RUN_CANCELLATION,
  RUN_LISTING,
  RUN_WAIT,
} from '../comfy/run-requests.ts';
import { loose, object } from '../schema.ts';
import { given, inProject, nothing, perhapsInProject } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * Shared by the preflight and the queue, so that a request which was tried out can be queued in
 * the same form. It is built on `given`, not on `inProject` as waiting, status and cancelling are.
 * A member added to ComfyRunRequest reaches both operations at once; a rule for only one of them
 * needs an input of its own.
 */
const run = given(loose<ComfyRunRequest>());

/**
 * Apart from COMFY because commands.ts lists this table, and not the other, under the domain
 * 'comfy': an entry added here becomes a command that clients are told of. All seven go to
 * comfyConnectionService, and if that is absent, callService fails with its code before it looks
 * at the payload. Launch arguments and managed root can be written by PUT or POST, two routes of
 * one operation, so both pass the same check. The connection itself is written by PUT alone.
 */
export const COMFY_CONNECTION = {
  comfyConnectionRead: operation({
    channel: 'comfy:connection-read',
    route: 'GET /api/comfyui/connection',
    input: nothing,
    answer: answers<ReadConnection>(),
    service: 'comfyConnectionService.readConnection',
  }),
  comfyConnectionWrite: operation({
    channel: 'comfy:connection-write',
    route: 'PUT /api/comfyui/connection',
    // Checked together with what is stored; a choice of models comes the same way.
    input: given(object),
    tellsPhones: true,
    answer: answers<Partial<ReadConnection>>(),
    service: 'comfyConnectionService.writeConnection',
  }),
  comfyProxyRequest: operation({
    channel: 'comfy:proxy-request',
    route: 'POST /api/comfyui/proxy',
    input: given(PROXIED_REQUEST),
    service: 'comfyConnectionService.proxyRequest',
  }),
  comfyLaunchArgsRead: operation({
    channel: 'comfy:launch-args-read',
    route: 'GET /api/comfyui/launch-args',
    input: nothing,
    service: 'comfyConnectionService.readLaunchArgs',
  }),
  comfyLaunchArgsWrite: operation({
    channel: 'comfy:launch-args-write',
    route: ['PUT /api/comfyui/launch-args', 'POST /api/comfyui/launch-args'],
    input: given(LAUNCH_ARGS_CHANGE),
    service: 'comfyConnectionService.writeLaunchArgs',
  }),
  comfyManagedRootRead: operation({
    channel: 'comfy:managed-root-read',
    route: 'GET /api/comfyui/managed-root',
    input: nothing,
    service: 'comfyConnectionService.readManagedRoot',
  }),
  comfyManagedRootWrite: operation({
    channel: 'comfy:managed-root-write',
    route: ['PUT /api/comfyui/managed-root', 'POST /api/comfyui/managed-root'],
    input: given(MANAGED_ROOT_CHANGE),
    service: 'comfyConnectionService.writeManagedRoot',
  }),
};

/**
 * A run is queued with its whole request and afterwards addressed by the runId in the path;
 * waiting and status both answer with a receipt, but only waiting has the timeout 'long-media'.
 * Listing takes its project through `perhapsInProject`, and its answer names the projectId beside
 * the runs. In the workflow routes, agent_only=agentOnly gives a query's parameter the name that
 * the payload uses. GET /api/comfyui/workflows/directories also fits the pattern with *id, so the
 * two must be kept apart when routes are matched. canvasExecutionRun has its cancelling and
 * recovering in GROUP_RUNS.
 */
export const COMFY = {
  comfyState: operation({
    channel: 'comfy:state',
    route: 'GET /api/comfyui/state',
    input: nothing,
    answer: answers<ComfyState>(),
    service: 'comfyConnectionService.readState',
  }),
  comfyRunPreflight: operation({
    channel: 'comfy-run:preflight',
    route: 'POST /api/comfyui/runs/preflight',
    scope: 'canvas',
    input: run,
    answer: answers<ComfyRunPreflight>(),
    service: 'comfyRunService.preflight',
  }),
  comfyRunQueue: operation({
    channel: 'comfy-run:queue',
    route: 'POST /api/comfyui/runs',
    scope: 'canvas',
    input: run,
    answer: answers<ComfyRunQueued>(),
    service: 'comfyRunService.queue',
  }),
  comfyRunWait: operation({
    channel: 'comfy-run:wait',
    route: 'POST /api/comfyui/runs/:runId/wait',
    input: inProject(RUN_WAIT),
    answer: answers<ComfyRunReceipt>(),
    service: 'comfyRunService.wait',
    timeout: 'long-media',
  }),
  comfyRunStatus: operation({
    channel: 'comfy-run:status',
    route: 'GET /api/comfyui/runs/:runId?projectId',
    input: inProject(ONE_RUN),
    answer: answers<ComfyRunReceipt>(),
    service: 'comfyRunService.status',
  }),
  comfyRunList: operation({
    channel: 'comfy-run:list',
    route: 'GET /api/comfyui/runs?projectId&awaited',
    input: perhapsInProject(RUN_LISTING),
    answer: answers<{ projectId: string; runs: ComfyRunReceipt[] }>(),
    service: 'comfyRunService.list',
  }),
  comfyRunRecover: operation({
    channel: 'comfy-run:recover',
    route: 'POST /api/comfyui/runs/recover',
    input: perhapsInProject(object),
    answer: answers<ComfyRunRecovery>(),
    service: 'comfyRunService.recover',
  }),
  comfyRunCancel: operation({
    channel: 'comfy-run:cancel',
    route: 'POST /api/comfyui/runs/:runId/cancel',
    input: inProject(RUN_CANCELLATION),
    answer: answers<ComfyRunCancelled>(),
    service: 'comfyRunService.cancel',
  }),
  comfyOutputPromote: operation({
    channel: 'comfy-output:promote',
    route: 'POST /api/comfyui/outputs/promote',
    scope: 'canvas',
    input: inProject(OUTPUT_PROMOTION),
    answer: answers<ComfyOutputsPromoted | ComfySoundPreview>(),
    service: 'comfyOutputService.promote',
  }),

  workflowCatalog: operation({
    channel: 'workflow-catalog:get',
    route: 'GET /api/comfyui/workflows?agent_only=agentOnly',
    argument: 'agentOnly',
    input: given(WORKFLOW_LISTING),
    answer: answers<{ workflows: WorkflowCatalogEntry[] }>(),
    service: 'workflowCatalogService.list',
  }),
  workflowDetail: operation({
    channel: 'workflow-catalog:detail',
    route: 'GET /api/comfyui/workflows/*id?include_graph=includeGraph',
    input: given(WORKFLOW_READING),
    service: 'workflowCatalogService.detail',
  }),
  workflowUpdateGraph: operation({
    channel: 'workflow-catalog:update-graph',
    route: 'PUT /api/comfyui/workflows/*id/graph',
    input: given(GRAPH_CHANGE),
    service: 'workflowCatalogService.updateGraph',
  }),
  workflowUpdateMetadata: operation({
    channel: 'workflow-catalog:update-metadata',
    route: 'PATCH /api/comfyui/workflows/*id/metadata',
    input: given(WORKFLOW_NAMING),
    service: 'workflowCatalogService.updateMetadata',
  }),
  workflowImport: operation({
    channel: 'workflow-catalog:import',
    route: 'POST /api/comfyui/workflows/import',
    input: given(WORKFLOW_IMPORT),
    service: 'workflowCatalogService.importWorkflow',
  }),
  workflowDirectories: operation({
    channel: 'workflow-catalog:directories',
    route: 'GET /api/comfyui/workflows/directories',
    input: nothing,
    service: 'workflowCatalogService.directories',
  }),
  workflowDirectoryAdd: operation({
    channel: 'workflow-catalog:directory-add',
    route: 'POST /api/comfyui/workflows/directories/add',
    input: given(DIRECTORY_ADDITION),
    service: 'workflowCatalogService.addDirectory',
  }),
  workflowDirectoryRemove: operation({
    channel: 'workflow-catalog:directory-remove',
    route: 'POST /api/comfyui/workflows/directories/remove',
    input: given(DIRECTORY_REMOVAL),
    service: 'workflowCatalogService.removeDirectory',
  }),
  workflowSetAgentEnabled: operation({
    channel: 'workflow-catalog:set-agent-enabled',
    route: 'PATCH /api/comfyui/workflows/*id/agent-access',
    input: given(AGENT_ACCESS),
    service: 'workflowCatalogService.setAgentEnabled',
  }),
  workflowRemove: operation({
    channel: 'workflow-catalog:remove',
    route: 'DELETE /api/comfyui/workflows/*id',
    input: given(ONE_WORKFLOW),
    service: 'workflowCatalogService.remove',
  }),
  canvasExecutionRun: operation({
    channel: 'canvas:execution-run',
    route: 'POST /api/canvas/execution-run',
    input: inProject(EXECUTION),
    service: 'canvasComfyExecutionService.run',
  }),
};

/** What was started for a whole group of cards. */
export const GROUP_RUNS = {
  canvasExecutionCancel: serverOperation({
    route: 'POST /api/canvas/execution-cancel',
    input: inProject(EXECUTION_CANCELLATION),
    service: 'canvasComfyExecutionService.cancel',
  }),
  canvasExecutionRecover: serverOperation({
    route: 'POST /api/canvas/execution-recover',
    input: inProject(object),
    service: 'canvasComfyExecutionService.recover',
  }),
};
