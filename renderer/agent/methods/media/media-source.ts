// Which card a call for media starts from. Where the user has said it, the model can't choose another one.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import {
  currentProjectMediaAssetId,
  isModelFileNode,
} from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { mediaActionSpec } from '../../../../config/contracts/media/media-actions.ts';
import { dataOf, type NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import { parseProjectReferencesAppendix } from '../../conversations/provider-prompt.ts';
import { checkComposerReferences } from '../../conversations/references/reference-checks.ts';
import { sourceNodeReferencesFromText } from '../../conversations/references/source-nodes.ts';
import type { SaidByUser } from '../../intent/own-words.ts';

const CALLED =
  /(?:调用|使用|通过|用|\b(?:invoke|call|use)\b)\s*((?:image|video|audio)\.(?:generate|edit|voice_change))/gi;
const STORYBOARD = 'image.storyboard-grid';

const familyOf = (method: string): string => method.split('.')[0]!;

export const mediaNodesForMethod = (method: string, { nodes }: Pick<CanvasDocument, 'nodes'>): CanvasNode[] =>
  nodes.filter(
    (node) =>
      mediaKindOfNode(node) === familyOf(method) || (familyOf(method) === '3d' && node.type === 'image'),
  );

/** The tool that is open at a card, else the one that was used there. */
export function nodeMediaActionId(
  kind: string,
  { editorTool, editorRecipeActionId, mediaActionId }: NodeData,
): string | undefined {
  const known = [editorTool && `${kind}.${editorTool}`, editorRecipeActionId, mediaActionId]
    .map(mediaActionSpec)
    .find(Boolean);
  return known?.kind === kind ? known.id : undefined;
}

/** Of several calls that the user has named in one message, only what belongs to this one. */
function wordsFor(method: string, text: string): string {
  const named = [...text.matchAll(CALLED)].map((found) => ({
    at: found.index,
    method: found[1]!.toLowerCase(),
  }));
  const own = named.filter((each) => each.method === method);
  const isShared = named.some((each) => each.method !== method && familyOf(each.method) === familyOf(method));
  const [only, ...more] = own;
  if (!only || more.length > 0 || !isShared) return text;
  const next = named.find(({ at }) => at > only.at);
  return `${text.slice(0, named[0]!.at)}\n${text.slice(only.at, next?.at)}`;
}

export function resolveMediaSourceNode(
  method: string,
  document: CanvasDocument,
  params: JsonObject,
  { userText, providerPrompt }: SaidByUser,
  projectId: string,
): JsonObject {
  const { explicit, required, references } = sourceNodeReferencesFromText(
    wordsFor(method, userText),
    document,
    projectId,
  );
  const isListed = references.length === 0 && required;
  const candidates = isListed
    ? parseProjectReferencesAppendix(providerPrompt, projectId).filter(({ kind }) => kind === 'canvas-node')
    : references;
  const { valid, invalid } = checkComposerReferences(document, candidates, { projectId, assetsById: {} });
  const [refused] = invalid;
  if (refused) {
    const code = `MEDIA_SOURCE_NODE_REFERENCE_INVALID:${refused.code}`;
    throw failure('MEDIA_SOURCE_NODE_REFERENCE_INVALID', { text: code });
  }
  const ids = sourcesAmong(
    [...new Set(valid.flatMap(({ nodeId }) => nodeId ?? []))],
    explicit,
    eligibleNodes(method, document, params),
    familyOf(method),
  );
  const { sourceNodeId } = params;
  const isNamed = isNonEmptyText(sourceNodeId);
  // "One more like the selected picture" is made beside it: only an empty card waits for what is made.
  if (isListed && /^(?:image|video|audio)\.generate$/.test(method)) {
    const waiting = ids.filter((id) => !currentProjectMediaAssetId(nodesById(document).get(id)!));
    return isNamed || waiting.length !== 1 ? params : { ...params, sourceNodeId: waiting[0] };
  }
  if (ids.length > 1 && !isNamed) throw failure('MEDIA_SOURCE_NODE_AMBIGUOUS');
  if (ids.length > 0 && isNamed && !ids.includes(sourceNodeId)) throw failure('MEDIA_SOURCE_NODE_MISMATCH');
  // Something new may only speak of a card; whoever is to change one has to know which.
  if (required && ids.length === 0 && !isNamed && !method.endsWith('.generate')) {
    throw failure('MEDIA_SOURCE_NODE_REQUIRED');
  }
  return ids.length === 0 || isNamed ? params : { ...params, sourceNodeId: ids[0] };
}

/** Whether the user has pointed at cards of this kind, and this is none of them. */
export function isOtherThanChosen(
  method: string,
  nodeId: string,
  document: CanvasDocument,
  { providerPrompt }: SaidByUser,
  projectId: string,
): boolean {
  const fitting = mediaNodesForMethod(method, document).map(({ id }) => id);
  const chosen = parseProjectReferencesAppendix(providerPrompt, projectId).flatMap((each) =>
    fitting.filter((id) => id === each.nodeId),
  );
  return chosen.length > 0 && !chosen.includes(nodeId);
}

function eligibleNodes(method: string, document: CanvasDocument, { actionId }: JsonObject): CanvasNode[] {
  if (actionId !== STORYBOARD) return mediaNodesForMethod(method, document);
  return document.nodes.filter((node) => mediaKindOfNode(node) === 'image' || isModelFileNode(node));
}

/** What was named counts as it is; of what was only spoken of, what the method can work with. */
function sourcesAmong(
  ids: readonly string[],
  explicit: boolean,
  eligible: readonly CanvasNode[],
  family: string,
): readonly string[] {
  if (explicit) return ids;
  const fitting = eligible.filter(({ id }) => ids.includes(id));
  const own = fitting.filter((node) => mediaKindOfNode(node) === family);
  return (own.length > 0 ? own : fitting).map(({ id }) => id);
}

/** The card that an edit works on, and with which tool: the one that is open there, where the call names none. */
export function resolveMediaActionTarget(
  method: string,
  document: CanvasDocument,
  { sourceNodeId, actionId }: JsonObject,
): { node: CanvasNode; actionId: string } {
  const node = nodesById(document).get(String(sourceNodeId ?? ''));
  if (!node) throw failure(sourceNodeId ? 'MEDIA_SOURCE_NODE_NOT_FOUND' : 'MEDIA_SOURCE_NODE_REQUIRED');
  const chosen = isNonEmptyText(actionId) ? actionId : nodeMediaActionId(familyOf(method), dataOf(node));
  if (!chosen) throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS: actionId is required' });
  return { node, actionId: chosen };
}
