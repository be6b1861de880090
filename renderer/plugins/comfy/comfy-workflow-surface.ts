// The workflow editor as agents call it.
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isObject, isText, type JsonObject } from '../../../config/contracts/json-values.ts';
import {
  COMFY_WORKFLOW_METHODS,
  MOST_WORKFLOW_OPERATIONS,
} from '../../../config/contracts/plugins/comfy-workflow-methods.ts';
import { applyWorkflowOperations } from '../../model-routes/workflow-graph/graph-edits.ts';
import type { EditorSurfaceHost, SurfaceCall } from '../editor-surface-host.ts';
import { refused, type SurfaceAcknowledgement } from '../surface-acknowledgement.ts';
import type { AgentAuthority, ComfyEditor } from './comfy-editor.ts';
import { comfyGraphApiProjection, comfyGraphWorkflowJson } from './workflow-node-state.ts';

/**
 * Names the plugin to the host at mounting, and again in the answer to an edit that carries an
 * agent's authority.
 */
const PLUGIN = 'plugin:comfyui';

export interface ComfySurfacePlace {
  readonly projectId: string;
  readonly canvasId: string;
  readonly nodeId: string;
}

/** Open for as long as the editor is. Ends with a call of the answer. */
export function mountComfyWorkflowSurface(
  host: EditorSurfaceHost,
  place: ComfySurfacePlace,
  editor: ComfyEditor,
): () => void {
  // The host is offered the names of the contract, while calls are looked up in METHODS. A name
  // that stands only in the contract is offered and then answered with METHOD_NOT_SUPPORTED, so
  // the two change together.
  return host.mount({
    ...place,
    pluginId: PLUGIN,
    executionMode: 'asyncOnly',
    methods: COMFY_WORKFLOW_METHODS.map(({ name }) => name),
    execute: (call) => answerComfyCall(place, editor, call),
  });
}

/**
 * A method may answer at once or later, and may throw: answerComfyCall turns what is thrown into a
 * refusal.
 */
type Method = (
  place: ComfySurfacePlace,
  editor: ComfyEditor,
  call: SurfaceCall,
) => SurfaceAcknowledgement | Promise<SurfaceAcknowledgement>;

const METHODS: Readonly<Record<string, Method>> = {
  'workflow.get': (_, { state }) => {
    const { graph } = state.getState();
    // A graph without nodes counts as no workflow, so a caller gets a refusal here and not an
    // empty one.
    if (graph.nodes.length === 0) return refused('WORKFLOW_NOT_LOADED', '工作流未加载');
    const { format, nodes, links, liteGraphProjection, liteGraphProjectionError, apiProjection } = graph;
    return {
      ok: true,
      data: {
        format,
        workflow: comfyGraphWorkflowJson(graph),
        liteGraphProjection,
        liteGraphProjectionError,
        ...apiPromptOf(() => comfyGraphApiProjection(graph)),
        apiProjection,
        nodes,
        links,
      },
    };
  },

  'workflow.history': (_, { state }) => {
    const { promptId, phase, lastHistory: history, outputs } = state.getState().run;
    return { ok: true, data: { promptId, phase, history, outputs } };
  },

  'backend.status': (_, { state }) => {
    const { run, workflowId, workflowName } = state.getState();
    const { connected, phase, progress, promptId } = run;
    return { ok: true, data: { connected, phase, progress, promptId, workflowId, workflowName } };
  },

  // Batch, authority and signal are checked in turn before the save, so whatever they turn down
  // leaves the workflow as it was.
  async 'workflow.edit'({ projectId, nodeId }, editor, { params, signal }) {
    const { operations } = params;
    // Lists of one operation up to MOST_WORKFLOW_OPERATIONS pass. The refusal has its 100 written
    // out, so that text has to follow the constant.
    const isBatch = Array.isArray(operations) && operations.length <= MOST_WORKFLOW_OPERATIONS;
    if (!isBatch || operations.length === 0) return refused('INVALID_PARAMS', 'operations 必须为 1..100 项');
    const authority = authorityFrom(params, projectId);
    // The last look at the signal: the save isn't given it, so a save that succeeds is answered as
    // ok even when the call is aborted meanwhile.
    signal.throwIfAborted();
    // The change goes in as a function of the graph, so it builds on the one the editor hands over
    // and not on a copy read earlier.
    const { revision, ledgerId, graph } = await editor.saveComfyWorkflow(
      (current) => applyWorkflowOperations(current, operations as JsonObject[]),
      undefined,
      authority,
    );
    // Reached only after a successful save: the confirmation was for the parameters before the
    // edit.
    editor.confirmParameters(false);
    return {
      ok: true,
      data: {
        ok: true,
        applied: operations.length,
        revision,
        canonicalRevision: revision,
        ledgerId,
        historyRef: `project-ledger:${ledgerId}`,
        graph: { nodes: graph.nodes.length, links: graph.links.length },
        ...(authority && { actionId: authority.actionId, projectId, nodeId, pluginId: PLUGIN }),
      },
    };
  },

  async 'workflow.queue'(_, editor, { params }) {
    // Only the boolean true counts; 1 or 'true' is refused before the editor is touched.
    if (params.parametersConfirmed !== true) {
      return refused('PARAMETERS_NOT_CONFIRMED', 'workflow.queue requires parametersConfirmed:true');
    }
    editor.confirmParameters(true);
    const answer = await editor.queueComfyWorkflow();
    // Either spelling will do, and the first that is text wins. Without one the call is refused
    // although the editor has already answered, so this refusal doesn't mean that nothing was
    // queued.
    const promptId = [answer.promptId, answer.prompt_id].find(isText);
    if (promptId === undefined) {
      return refused('SURFACE_SETTLEMENT_UNVERIFIED', 'queue acknowledgement omitted prompt identity');
    }
    return { ok: true, data: { ...answer, promptId, historyRef: `comfy-prompt:${promptId}` } };
  },

  async 'workflow.interrupt'(_, editor, { signal }) {
    const answer = await editor.interruptComfyWorkflow(signal);
    // Where the answer names no prompt, the one in the run state is taken, read after the
    // interrupt has been answered.
    const promptId = [answer.promptId, editor.state.getState().run.promptId].find(isText);
    if (promptId === undefined) {
      return refused('SURFACE_SETTLEMENT_UNVERIFIED', 'interrupt acknowledgement omitted prompt identity');
    }
    return { ok: true, data: { ...answer, historyRef: `comfy-prompt:${promptId}:cancel` } };
  },
};

async function answerComfyCall(
  place: ComfySurfacePlace,
  editor: ComfyEditor,
  call: SurfaceCall,
): Promise<SurfaceAcknowledgement> {
  const { method, signal } = call;
  const aborted = () => refused('SURFACE_ABORTED', messageOf(signal.reason) || 'aborted');
  if (signal.aborted) return aborted();
  // Object.hasOwn keeps inherited names such as 'toString' from being taken for methods.
  const answer = Object.hasOwn(METHODS, method) ? METHODS[method] : undefined;
  if (!answer) return refused('METHOD_NOT_SUPPORTED', method);
  try {
    // The await has to stay inside the try: a promise returned as it is would reject past the
    // catch.
    return await answer(place, editor, call);
  } catch (error) {
    // Once the signal is aborted, an error is answered as the abort, whatever its own message
    // says.
    if (signal.aborted) return aborted();
    return refused('SURFACE_OPERATION_FAILED', messageOf(error) || failureOf(error).code);
  }
}

/**
 * Without an action id there is no authority and the edit goes on without one. With an id, the
 * rest has to fit: project 'film' and revision 7 give expectedRevision 7, while another project,
 * 7.5 or '7' throws.
 */
function authorityFrom(params: SurfaceCall['params'], projectId: string): AgentAuthority | undefined {
  const { __agentActionId: actionId, __agentProjectId, __agentAuthorityRevision: revision } = params;
  if (!isText(actionId)) return undefined;
  if (__agentProjectId !== projectId || !Number.isSafeInteger(revision)) {
    throw new Error('INVALID_ACTION_AUTHORITY');
  }
  return { actionId, expectedRevision: revision as number };
}

/** Absent, with the reason, where the workflow can't be run. */
function apiPromptOf(project: () => JsonObject): JsonObject {
  // The projection is called in here and not by the caller, so that its error becomes a field of
  // the answer and the rest of the workflow can still be read.
  try {
    const apiPrompt = project();
    return isObject(apiPrompt) ? { apiPrompt } : {};
  } catch (error) {
    return { apiProjectionError: messageOf(error) };
  }
}
