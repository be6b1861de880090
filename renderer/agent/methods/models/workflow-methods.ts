// The agent works in the editor of ComfyUI workflows, as a person does.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { isObject, type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { COMFY_WORKFLOW_METHODS } from '../../../../config/contracts/plugins/comfy-workflow-methods.ts';
import { requireNimbraPrompts } from '../../prompts/nimbra-context.ts';
import type { AgentMethod, MethodCall } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { createEditorCalls, type EditorHost, NO_EDITORS } from '../editor-calls.ts';
import { ownMethod } from '../method-rows.ts';

const PLUGIN = 'plugin:comfyui';
/** Read elsewhere, also without an editor. */
const OWN = ['backend.status'];
/** What runs takes the machine, and may cost money. */
const RUN = 'workflow.queue';
const STOP = 'workflow.interrupt';

export function createWorkflowMethods(host: EditorHost = NO_EDITORS): readonly AgentMethod[] {
  const editor = createEditorCalls(host, PLUGIN);
  /** Runs that an agent has begun here. It may stop them, too; those of its user may have gone on for an hour. */
  const begun = new Set<unknown>();

  async function cardOfRun(params: JsonObject, call: MethodCall) {
    const nodeId = await editor.openedCard(params, call);
    const { document } = await openCanvas(call);
    const data = dataOf(nodesById(document).get(nodeId));
    const { workflowName } = objectOf(data.legacyPluginState);
    const title = textOf(workflowName) || data.title || nodeId;
    return {
      document,
      nodeId,
      shown: { data: { status: 'validation_only' }, targets: [{ id: nodeId, title }] },
    };
  }

  return COMFY_WORKFLOW_METHODS.filter(({ name }) => !OWN.includes(name)).map(
    ({ name: method, description, parameters }) =>
      ownMethod({
        method,
        description,
        parameters,
        nodeOf: editor.cardOf,
        ...(method === RUN && {
          isAlwaysAsked: true,
          async preview(params, call) {
            const { document, nodeId: surfaceNodeId, shown } = await cardOfRun(params, call);
            const { place, backend } = call;
            const nimbra = { loadDocument: async () => document, projectId: place.projectId };
            await requireNimbraPrompts({ ...nimbra, editors: host, backend }, { surfaceNodeId });
            return shown;
          },
        }),
        ...(method === STOP && {
          async isAskedHere(params, call) {
            const { promptId } = await editor
              .ask('backend.status', params, call)
              .catch(() => ({}) as JsonObject);
            return promptId !== undefined && !begun.has(promptId);
          },
          preview: async (params, call) => (await cardOfRun(params, call)).shown,
        }),
        async execute(params, call) {
          const { place, actionId } = call;
          const basisOf = (revision: number) => ({
            __agentActionId: actionId,
            __agentProjectId: place.projectId,
            __agentAuthorityRevision: revision,
          });
          const data = await editor.ask(
            method,
            params,
            call,
            method === 'workflow.edit' ? basisOf : undefined,
          );
          if (method === RUN) begun.add(data.promptId);
          const { graph } = data;
          // What a run answers besides can be long.
          const told = isObject(graph) && method !== 'workflow.edit' ? { ...data, graph: undefined } : data;
          return { data: told };
        },
      }),
  );
}
