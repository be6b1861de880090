// The agent works in the editor of ComfyUI workflows, as a person does.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { isObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { COMFY_WORKFLOW_METHODS } from '../../../../config/contracts/plugins/comfy-workflow-methods.ts';
import { requireNimbraPrompts } from '../../prompts/nimbra-context.ts';
import type { AgentMethod } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { createEditorCalls, type EditorHost, NO_EDITORS } from '../editor-calls.ts';
import { ownMethod } from '../method-rows.ts';

const PLUGIN = 'plugin:comfyui';
/** Read elsewhere, also without an editor. */
const OWN = ['backend.status'];
/** What runs takes the machine, and may cost money. */
const ASKED = 'workflow.queue';

export function createWorkflowMethods(host: EditorHost = NO_EDITORS): readonly AgentMethod[] {
  const editor = createEditorCalls(host, PLUGIN);
  return COMFY_WORKFLOW_METHODS.filter(({ name }) => !OWN.includes(name)).map(
    ({ name: method, description, parameters }) =>
      ownMethod({
        method,
        description,
        parameters,
        nodeOf: editor.cardOf,
        ...(method === ASKED && {
          isAlwaysAsked: true,
          async preview(params, call) {
            const nodeId = await editor.openedCard(params, call);
            const { document } = await openCanvas(call);
            const { place, backend } = call;
            const nimbra = { loadDocument: async () => document, projectId: place.projectId };
            await requireNimbraPrompts({ ...nimbra, editors: host, backend }, { surfaceNodeId: nodeId });
            const data = dataOf(nodesById(document).get(nodeId));
            const { workflowName } = objectOf(data.legacyPluginState);
            const title = textOf(workflowName) || data.title || nodeId;
            return { data: { status: 'validation_only' }, targets: [{ id: nodeId, title }] };
          },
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
          const { graph } = data;
          // What a run answers besides can be long.
          const told = isObject(graph) && method !== 'workflow.edit' ? { ...data, graph: undefined } : data;
          return { data: told };
        },
      }),
  );
}
