// Whether a call makes a film with the maker's video model, and with which prompts: read before the call is carried out.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { nodeMatchesPlugin } from '../../../config/canvas-model/plugins/plugin-identity.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { isNimbraRoute } from '../../../config/contracts/nimbra/nimbra-route.ts';
import {
  type NimbraPromptMode,
  nimbraPromptFormatIssue,
} from '../../../config/contracts/nimbra/prompt-format.ts';
import {
  findNimbraPromptInputs,
  type NimbraPromptInput,
} from '../../../config/contracts/nimbra/prompt-inputs.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { collectConnectedMediaInputs } from '../../media/connected-media-inputs.ts';
import { resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';
import type { EditorSurfaceHost } from '../../plugins/editor-surface-host.ts';
import { GUIDE_FOLDER, GUIDE_SKILL } from './official-guide.ts';

/**
 * How much is filled in depends on the way taken. A film made from a card brings mode, route,
 * prompt and references; a queued workflow brings its prompts alone; whatever has nothing to do
 * with the model, or can't be pinned down, has just nimbra set to false.
 */
export interface NimbraPromptContext {
  readonly nimbra: boolean;
  readonly mode?: NimbraPromptMode;
  readonly route?: MediaRoute;
  /** Its prompt is looked at again once its graph is written. */
  readonly validatesCompiledProduct?: boolean;
  readonly prompt?: string;
  readonly references?: readonly { readonly kind: string; readonly role: string }[];
  readonly prompts?: readonly NimbraPromptInput[];
}

export interface NimbraContextHost {
  loadDocument(): Promise<CanvasDocument>;
  readonly projectId: string;
  readonly editors: Pick<EditorSurfaceHost, 'list' | 'executeAsync'>;
  readonly backend: Pick<LocalBackend, 'offers' | 'workflowDetail'>;
}

const PLUGIN = 'plugin:comfyui';
const QUEUE = 'workflow.queue';
/**
 * Shorter ids must fit exactly: "abcd" finds a card "abcd12", but "abc" finds none except a card
 * of that very name.
 */
const SHORTEST_PREFIX = 4;
const PATIENCE_MS = 15_000;
const OTHER: NimbraPromptContext = { nimbra: false };
/**
 * Used where a call names no card. It has no data of its own, so the route has to come from the
 * settings of the document.
 */
const NEW_CARD: Pick<CanvasNode, 'id' | 'type' | 'data'> = { id: '', type: 'video', data: {} };

/**
 * The code is repeated at the head of the text, so it can still be recognised where the text alone
 * is passed on.
 */
const unavailable = (text: string) =>
  failure('NIMBRA_WORKFLOW_CONTEXT_UNAVAILABLE', { text: `NIMBRA_WORKFLOW_CONTEXT_UNAVAILABLE:${text}` });

/**
 * Only workflow.queue is judged by the graph in an open editor. Other methods are taken as making
 * a film from a card. The document is loaded again for each call.
 */
export function nimbraWorkflowMethodHost(host: NimbraContextHost) {
  return async (params: JsonObject, method: string): Promise<NimbraPromptContext> => {
    const document = await host.loadDocument();
    return method === QUEUE ? queuedContext(host, document, params) : filmContext(host, document, params);
  };
}

async function filmContext(
  { backend }: NimbraContextHost,
  document: CanvasDocument,
  { sourceNodeId }: JsonObject,
): Promise<NimbraPromptContext> {
  // An id that no card has leaves node undefined and ends in OTHER, unlike a missing id, which
  // stands for a new card.
  const node = targetOf(document, sourceNodeId);
  const route = node && resolveNodeMediaRoute(node, objectOf(document.settings), 'video');
  if (!route) return OTHER;
  // An input without a role counts as a reference, and so can turn the mode to "ref" below.
  const references = collectConnectedMediaInputs(document, node.id).references.map(
    ({ kind, role = 'reference' }) => ({ kind, role }),
  );
  const { prompt, text } = dataOf(node);
  const hasReference = references.some(({ role }) => role === 'reference');
  const validatesCompiledProduct =
    route.source === 'local' && route.providerId === 'comfyui' && Boolean(route.productId);
  // An empty list and undefined mean different things from here on. Empty says that the workflow
  // was read and has no such prompts, so nimbra is false whatever the route looks like. Undefined
  // says that nothing is known, and the route and the connected inputs decide.
  const found = validatesCompiledProduct ? undefined : await workflowInputs(backend, route);
  // What the workflow says goes first: if it has just a "base" prompt, the mode is "base" even
  // with a reference connected to the card. Without a workflow, one input with the role
  // "reference" makes it "ref", while inputs with other roles alone leave it at "base".
  const isReference = found ? found.some(({ mode }) => mode === 'ref') : hasReference;
  return {
    nimbra: found ? found.length > 0 : isNimbraRoute(route),
    mode: isReference ? 'ref' : 'base',
    route,
    validatesCompiledProduct,
    prompt: prompt || text || '',
    references,
  };
}

/** The card that is named; whoever names none gets a new one. */
const targetOf = (document: CanvasDocument, sourceNodeId: unknown) =>
  isNonEmptyText(sourceNodeId) ? nodesById(document).get(sourceNodeId) : NEW_CARD;

/** Nothing where the workflow says nothing about it. */
async function workflowInputs(
  backend: NimbraContextHost['backend'],
  { providerId, workflowId }: MediaRoute,
): Promise<NimbraPromptInput[] | undefined> {
  // Asked only for a comfyui route with a workflow, and only if this backend can tell.
  if (providerId !== 'comfyui' || !workflowId || !backend.offers('workflowDetail')) return undefined;
  const graph = objectOf(
    objectOf(await backend.workflowDetail({ id: workflowId, includeGraph: true })).graph,
  );
  // A graph without nodes counts as unknown, not as a workflow without prompts, so the route is
  // still consulted.
  return Object.keys(graph).length > 0 ? findNimbraPromptInputs(graph) : undefined;
}

async function queuedContext(
  { editors, projectId }: NimbraContextHost,
  document: CanvasDocument,
  { surfaceNodeId }: JsonObject,
): Promise<NimbraPromptContext> {
  // The editors are listed for the whole project. Keeping to the cards of this document leaves out
  // those that are open on its other canvases.
  const cards = new Set(document.nodes.filter((node) => nodeMatchesPlugin(node, PLUGIN)).map(({ id }) => id));
  const open = editors
    .list(PLUGIN, projectId)
    .filter(({ nodeId, methods }) => cards.has(nodeId) && methods.includes(QUEUE));
  // Exactly one editor has to remain. With two open and none named, or with a prefix that fits
  // both, it isn't clear which graph is meant, and the answer is OTHER.
  const [editor, ...others] = isNonEmptyText(surfaceNodeId) ? named(open, surfaceNodeId) : open;
  if (!editor || others.length > 0) return OTHER;
  // The graph is asked of the editor itself, since the one on screen is what will be queued.
  const answer = await editors.executeAsync(
    PLUGIN,
    'workflow.get',
    {},
    editor.nodeId,
    PATIENCE_MS,
    projectId,
    undefined,
    editor.canvasId,
  );
  // Thrown instead of answered with OTHER: a graph that can't be read must not pass for one
  // without prompts of this model.
  if (!answer.ok) throw unavailable(answer.error.message || '无法读取实际工作流，请先恢复编辑器图再提交。');
  const { apiPrompt } = objectOf(answer.data);
  if (!isObject(apiPrompt)) throw unavailable('实际工作流没有可信 API 图，请先读回并修复图投影后提交。');
  const prompts = findNimbraPromptInputs(apiPrompt);
  return { nimbra: prompts.length > 0, prompts };
}

function named<Editor extends { readonly nodeId: string }>(
  open: readonly Editor[],
  id: string,
): readonly Editor[] {
  // An exact id wins over a prefix. With "abcd" and "abcd12" open, "abcd" means the first alone
  // and isn't ambiguous.
  const own = open.filter(({ nodeId }) => nodeId === id);
  if (own.length > 0 || id.length < SHORTEST_PREFIX) return own;
  return open.filter(({ nodeId }) => nodeId.startsWith(id));
}

/** An agent writes its prompts by itself: it hears what is wrong with them, and where it is said how they are written. */
export async function requireNimbraPrompts(host: NimbraContextHost, params: JsonObject): Promise<void> {
  // A context without prompts passes, as there is nothing to look at.
  const { prompts = [] } = await nimbraWorkflowMethodHost(host)(params, QUEUE);
  for (const { prompt, mode } of prompts) {
    const issue = nimbraPromptFormatIssue(prompt, mode);
    if (!issue) continue;
    // The path follows the mode of the faulty prompt, so a "ref" prompt is sent to ref-en.txt. The
    // first fault ends the loop; later prompts are looked at when the call is tried again.
    const guide = `skill.read_file {"name":"${GUIDE_SKILL}","path":"${GUIDE_FOLDER}references/${mode}-en.txt"}`;
    throw failure('NIMBRA_PROMPT_FORMAT_REQUIRED', { text: `${issue} Guide: ${guide}` });
  }
}
