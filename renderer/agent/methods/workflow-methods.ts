// The agent works in the editor of ComfyUI workflows, as a person does: it is opened where it isn't yet, and shows what changes.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { COMFY_WORKFLOW_METHODS } from '../../../config/contracts/plugins/comfy-workflow-methods.ts';
import type { PluginMethod } from '../../../config/contracts/plugins/method-table.ts';
import { openPluginNode } from '../../plugins/editor-host/open-plugin-node.ts';
import type { EditorSurfaceHost } from '../../plugins/editor-surface-host.ts';
import { refused } from '../../plugins/surface-acknowledgement.ts';
import { type AgentMethod, type MethodCall, type Place, withOwnParamsOnly } from './agent-method.ts';
import { openCanvas } from './canvas-write.ts';

const PLUGIN = 'plugin:comfyui';
const OPENING_MS = 20_000;
const LONGEST_MS = 300_000;
/**
 * At most 11 pauses lie between 12 attempts, so a busy project adds about 550 ms of waiting to an
 * edit before its conflict is told.
 */
const ATTEMPTS = 12;
const PAUSE_MS = 50;
/** Read elsewhere, also without an editor. */
const OWN = ['backend.status'];
/** What runs takes the machine, and may cost money. */
const ASKED = 'workflow.queue';

export type EditorHost = Pick<EditorSurfaceHost, 'list' | 'executeAsync' | 'onChanged'>;

/**
 * Used where no host is given: no editor is listed, no change is told, and a call is answered with
 * a refusal instead of a throw.
 */
const NO_EDITORS: EditorHost = {
  list: () => [],
  onChanged: () => () => {},
  executeAsync: async () => refused('SURFACE_NOT_ATTACHED', 'There are no editors here.'),
};

const openEditors = (host: EditorHost, { projectId, canvasId }: Place) =>
  host.list(PLUGIN, projectId, canvasId);

/** The card whose editor answers. Of several, one has to be named. */
function cardOf(host: EditorHost, { surfaceNodeId }: JsonObject, place: Place): string | undefined {
  if (isNonEmptyText(surfaceNodeId)) return surfaceNodeId;
  const [only, ...others] = openEditors(host, place);
  // One open editor is taken without being named. With none, or with two, the answer is undefined,
  // and openedCard looks at the cards of the canvas instead.
  return others.length === 0 ? only?.nodeId : undefined;
}

async function openedCard(host: EditorHost, params: JsonObject, call: MethodCall): Promise<string> {
  const { place, signal } = call;
  const known = cardOf(host, params, place);
  // This reads wanted, which is only declared further down, so it must not be called before that
  // line has run.
  const isOpen = () => openEditors(host, place).some(({ nodeId }) => nodeId === wanted);
  const { document } = await openCanvas(call);
  const cards = document.nodes.filter((node) => dataOf(node).pluginId === 'comfyui');
  // An editor that is named or open goes first. Otherwise the canvas decides, but only if it holds
  // exactly one such card.
  const wanted = known ?? (cards.length === 1 ? cards[0]!.id : undefined);
  // A named card must also be in the document. If it is not, the number of ComfyUI cards picks the
  // code: two or more make it ambiguous, fewer mean that there is nothing to attach to.
  if (!wanted || !nodesById(document).has(wanted)) {
    throw failure(cards.length > 1 ? 'AMBIGUOUS_SURFACE' : 'SURFACE_NOT_ATTACHED');
  }
  if (isOpen()) return wanted;
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  // Listening starts before the card is opened, and nothing is awaited since isOpen was asked, so
  // an editor that comes up at once is not missed.
  const end = host.onChanged(() => isOpen() && resolve(wanted));
  // Whichever comes first ends the wait: the call is stopped, or 20 seconds have passed. Both are
  // told as SURFACE_NOT_ATTACHED.
  const waits = AbortSignal.any([signal, AbortSignal.timeout(OPENING_MS)]);
  const giveUp = () => reject(failure('SURFACE_NOT_ATTACHED'));
  waits.addEventListener('abort', giveUp, { once: true });
  openPluginNode(place, wanted);
  // Both listeners go whether the editor came up or not; otherwise each opening would leave one
  // behind on the host.
  return promise.finally(() => {
    end();
    waits.removeEventListener('abort', giveUp);
  });
}

async function ask(
  host: EditorHost,
  method: string,
  given: JsonObject,
  call: MethodCall,
): Promise<JsonObject> {
  const { place, actionId, backend } = call;
  const { projectId, canvasId } = place;
  const nodeId = await openedCard(host, given, call);
  // surfaceNodeId only chooses the editor. It is passed on as nodeId and taken out of what the
  // method itself is given.
  const { surfaceNodeId: _, ...params } = given;
  for (let attempt = 1; ; attempt += 1) {
    call.signal.throwIfAborted();
    // The revision is read anew for each attempt. An edit that was refused for an old one would be
    // refused again if it were sent with the same number.
    const { revision } = await backend.projectOpen!({ projectId, canvasId });
    const authority = {
      __agentActionId: actionId,
      __agentProjectId: projectId,
      __agentAuthorityRevision: revision,
    };
    const isEdit = method === 'workflow.edit';
    const answer = await host.executeAsync(
      PLUGIN,
      method,
      { ...params, ...(isEdit && authority) },
      nodeId,
      LONGEST_MS,
      projectId,
      undefined,
      canvasId,
    );
    if (answer.ok) return objectOf(answer.data);
    const { code, message } = answer.error;
    // Others write to the project all the time; the workflow itself is compared where it is saved.
    const isOvertaken = isEdit && /revision_conflict/.test(message) && attempt < ATTEMPTS;
    // Only an overtaken edit is tried again. Any other error, or a conflict at the twelfth
    // attempt, ends the call with the editor's own code and message.
    if (!isOvertaken) throw failure(code, { text: message });
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}

export const createWorkflowMethods = (host: EditorHost = NO_EDITORS): readonly AgentMethod[] =>
  COMFY_WORKFLOW_METHODS.filter(({ name }) => !OWN.includes(name)).map(
    ({ name: method, description, mutates, inputSchema }: PluginMethod) =>
      withOwnParamsOnly({
        pluginId: PLUGIN,
        mutates,
        declaration: { method, description, inputSchema },
        nodeOf: (params, place) => cardOf(host, params, place),
        ...(method === ASKED && {
          isAlwaysAsked: true,
          // The editor is opened before the user is asked, so the card that he is told of has been
          // found and is open. Nothing is queued here.
          async preview(params, call) {
            const nodeId = await openedCard(host, params, call);
            const { document } = await openCanvas(call);
            const data = dataOf(nodesById(document).get(nodeId));
            const { workflowName } = objectOf(data.legacyPluginState);
            // The name of the workflow goes before the title of the card, and its id is the last
            // resort, so that the user always has something to read.
            const title = textOf(workflowName) || data.title || nodeId;
            return { data: { status: 'validation_only' }, targets: [{ id: nodeId, title }] };
          },
        }),
        async execute(params, call) {
          // For methods other than workflow.edit a graph in the answer is blanked below.
          // historyRef and canonicalRevision are lifted out beside the data, and only if they have
          // the right type.
          const data = await ask(host, method, params, call);
          const { historyRef, canonicalRevision, graph } = data;
          // What a run answers besides can be long.
          const told = isObject(graph) && method !== 'workflow.edit' ? { ...data, graph: undefined } : data;
          return {
            data: told,
            ...(isNonEmptyText(historyRef) && { historyRef }),
            ...(typeof canonicalRevision === 'number' && { canonicalRevision }),
          };
        },
      }),
  );
