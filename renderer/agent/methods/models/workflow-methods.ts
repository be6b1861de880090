// The agent works in the editor of ComfyUI workflows, as a person does.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import {
  readCanvasNodeText,
  resolveConnectedInputSources,
} from '../../../../config/canvas-model/links/connected-inputs.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { COMFY_WORKFLOW_METHODS } from '../../../../config/contracts/plugins/comfy-workflow-methods.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import { requireNimbraPrompts } from '../../prompts/nimbra-context.ts';
import type { AgentMethod, ApprovalTarget, MethodCall } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { cardTitle } from '../canvas/card-in-brief.ts';
import { createEditorCalls, type EditorHost, NO_EDITORS } from '../editor-calls.ts';
import { ownMethod } from '../method-rows.ts';

const PLUGIN = 'plugin:comfyui';
/** Read elsewhere, also without an editor. */
const OWN = ['backend.status'];
/** What runs takes the machine, and may cost money. */
const RUN = 'workflow.queue';
const STOP = 'workflow.interrupt';

/** Other values are those of a choice. */
const WORDS = /[^!-~]/;
/**
 * It is tried on the node's class and the input's name together, not on the value. So "euler" on a
 * `sampler_name` of `KSampler` is left out, "cat" on the `text` of `CLIPTextEncode` is shown, and
 * "a cat" is shown wherever it stands, as its blank already matches `WORDS`.
 */
const OF_WORDS = /text|prompt|string|caption|lyrics/i;

/** What a run makes something of. */
const wordsIn = (graph: unknown): ApprovalTarget[] =>
  Object.entries(objectOf(graph)).flatMap(([id, node]) => {
    // `objectOf` is put around the graph, each node and its inputs, so the walk relies on no shape
    // of what the editor answers. An id joins node and input: `6-text`.
    const { class_type: kind, inputs } = objectOf(node);
    return Object.entries(objectOf(inputs)).flatMap(([name, value]) =>
      isNonBlank(value) && (WORDS.test(value) || OF_WORDS.test(`${kind} ${name}`))
        ? [{ id: `${id}-${name}`, title: value }]
        : [],
    );
  });

/**
 * `begun` belongs to one call of this function: its run and stop methods share it, and a second
 * set of methods would know nothing of the runs of the first.
 */
export function createWorkflowMethods(host: EditorHost = NO_EDITORS): readonly AgentMethod[] {
  const editor = createEditorCalls(host, PLUGIN);
  /** Runs that an agent has begun here. It may stop them, too; those of its user may have gone on for an hour. */
  const begun = new Set<unknown>();

  // Both previews start here, so a run and a stop are shown under the same title: the workflow's
  // name, else the card's title, else its id.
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
          // The prompts are required before the graph is asked for: if that rejects, the preview
          // fails and nothing is put to the user. It gets the document that is already open, so
          // that check, the connected cards and the hash all go by one state of the canvas.
          async preview(params, call) {
            const { document, nodeId: surfaceNodeId, shown } = await cardOfRun(params, call);
            const { place, backend } = call;
            const nimbra = { loadDocument: async () => document, projectId: place.projectId };
            await requireNimbraPrompts({ ...nimbra, editors: host, backend }, { surfaceNodeId });
            const { apiPrompt } = await editor.ask('workflow.get', params, call);
            const linked = resolveConnectedInputSources(document, surfaceNodeId).map(({ node }) => node);
            // A card "Mood" with the text "rainy" becomes "Mood: rainy"; without a text it is just
            // "Mood", as empty parts are dropped before joining.
            const words = linked.map((node) => ({
              id: node.id,
              title: [cardTitle(node), readCanvasNodeText(node)].filter(Boolean).join(': '),
            }));
            // The hash takes in the whole graph and the data of the connected cards, also what
            // isn't among the targets. A changed seed thus gives another hash, though no words
            // changed.
            return {
              ...shown,
              targets: [...shown.targets, ...wordsIn(apiPrompt), ...words],
              documentHash: sha256Hex(JSON.stringify([apiPrompt, linked.map(({ data }) => data)])),
              ifChanged: 'GENERATION_SETTINGS_CHANGED',
            };
          },
        }),
        ...(method === STOP && {
          // One is asked only about a run that is going on and isn't in `begun`.
          async isAskedHere(params, call) {
            // A failed status call counts as no run: `promptId` is then undefined, and the result
            // is false.
            const { promptId } = await editor
              .ask('backend.status', params, call)
              .catch(() => ({}) as JsonObject);
            return promptId !== undefined && !begun.has(promptId);
          },
          preview: async (params, call) => (await cardOfRun(params, call)).shown,
        }),
        async execute(params, call) {
          const { place, actionId } = call;
          // Only an edit is given this basis, with the revision filled in by the editor calls; for
          // other methods `undefined` is passed.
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
          // Noted only once the editor has answered, since the id comes with the answer. If the
          // call throws, nothing is added.
          if (method === RUN) begun.add(data.promptId);
          // An edit keeps its graph in the answer; elsewhere an object under `graph` is blanked,
          // and the other fields stay.
          const { graph } = data;
          // What a run answers besides can be long.
          const told = isObject(graph) && method !== 'workflow.edit' ? { ...data, graph: undefined } : data;
          return { data: told };
        },
      }),
  );
}
