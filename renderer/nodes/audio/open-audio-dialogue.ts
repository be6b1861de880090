// Whoever wants a dialogue edited says so on the window; its workspace is loaded with the first one.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

const OPEN_EVENT = 'canvas:open-audio-dialogue';

export interface AudioDialogueRequest {
  readonly projectId: string;
  readonly canvasId: string;
  /** An audio node, or a group. */
  readonly nodeId: string;
}

export function openAudioDialogue(request: AudioDialogueRequest): void {
  window.dispatchEvent(new CustomEvent(OPEN_EVENT, { detail: request }));
}

export function onAudioDialogueRequest(take: (request: AudioDialogueRequest) => void): () => void {
  const listener = (event: Event) => take((event as CustomEvent<AudioDialogueRequest>).detail);
  window.addEventListener(OPEN_EVENT, listener);
  return () => window.removeEventListener(OPEN_EVENT, listener);
}

/** A clip of a finished dialogue, and the whole of it, belong to the group that holds its script. */
export function dialogueOwnerOf(document: CanvasDocument, nodeId: string): CanvasNode | undefined {
  const nodes = nodesById(document);
  const node = nodes.get(nodeId);
  const { audioDialogueTake, audioDialogueMix } = dataOf(node);
  const group = (audioDialogueTake ?? audioDialogueMix) ? nodes.get(node?.parentId ?? '') : undefined;
  return dataOf(group).audioDialogueDraft === undefined ? undefined : group;
}
