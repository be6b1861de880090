// Words, pictures and recordings that go to whoever makes something of a card.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { collectConnectedMediaInputs } from '../../../media/connected-media-inputs.ts';
import { imageActionSourceAssetId } from '../../../media-actions/edits/action-source.ts';
import { withLinkedTexts } from '../../../media-actions/inputs/bind-connected-inputs.ts';
import { withConnectedSpeech } from '../../../media-actions/inputs/transcripts.ts';
import { composeImageReferencePrompt } from '../../../media-generation/connected/reference-prompt.ts';
import { workflowPrompt } from '../../../media-generation/executor/generation-prompt.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { SentMedium } from '../agent-method.ts';
import { tellingTitle } from '../canvas/card-in-brief.ts';

/** All that its model is told. An agent may have written one thing on the card, and linked another one. */
export function sentWords(document: CanvasDocument, node: CanvasNode): string {
  const linked = collectConnectedMediaInputs(document, node.id);
  const kind = mediaKindOfNode(node) ?? '';
  const data = dataOf(kind === 'audio' ? withConnectedSpeech(node, linked).node : node);
  return workflowPrompt({ ...data, ...withLinkedTexts(data, linked) }, kind);
}

export const linkedTexts = (document: CanvasDocument, { id }: CanvasNode): string[] =>
  collectConnectedMediaInputs(document, id).attachments.map(({ nodeId }) => nodeId);

export const sentKind = (kind: string | undefined): SentMedium['kind'] =>
  kind === 'image' || kind === 'video' || kind === 'audio' ? kind : 'file';

/** What is linked to the card, and the poses and clothes that are taken over from other pictures. */
export async function linkedMedia(document: CanvasDocument, node: CanvasNode): Promise<SentMedium[]> {
  const nodes = nodesById(document);
  const taken = (await composeImageReferencePrompt(node))?.references ?? [];
  return [...collectConnectedMediaInputs(document, node.id).references, ...taken].map(
    ({ assetId, kind, title, nodeId }) => {
      const card = nodeId === node.id ? undefined : nodes.get(nodeId);
      return { assetId, kind: sentKind(kind), title: card ? tellingTitle(card) : title };
    },
  );
}

/** Whoever changes a medium gets it, and may get what it was made from. */
export async function editedMedia(document: CanvasDocument, node: CanvasNode): Promise<SentMedium[]> {
  const linked = await linkedMedia(document, node);
  const assetId = editedAssetId(node);
  if (!assetId) return linked;
  const card = [node, ...document.nodes].find((each) => currentProjectMediaAssetId(each) === assetId) ?? node;
  const edited = { assetId, kind: sentKind(mediaKindOfNode(node)), title: tellingTitle(card) };
  return [edited, ...linked.filter((other) => other.assetId !== assetId)];
}

/** A grid of shots may name another picture than that of its card. */
function editedAssetId(node: CanvasNode): string | undefined {
  const { editorSettings, sourceAssetId, assetId } = dataOf(node);
  const named = textOf(objectOf(editorSettings).storyboardSourceAssetId);
  if (mediaKindOfNode(node) === 'image') return named || imageActionSourceAssetId(node);
  return sourceAssetId || assetId;
}
