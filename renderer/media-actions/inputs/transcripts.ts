// The words that a model speaks or reads: the node's own, else those of the nodes before it.
import { ownPromptText } from '../../../config/canvas-model/kinds/own-prompt.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  dataOf,
  type NodeData,
  type Stored,
  withData,
} from '../../../config/contracts/node-data/node-data.ts';
import type { ConnectedAttachment, ConnectedMediaInputs } from '../../media/connected-media-inputs.ts';

export function productPromptText(data: NodeData, inputs?: ConnectedMediaInputs): string {
  const written = ownPromptText(data);
  if (written) return written;
  const heard = inputs
    ? transcriptsOf(inputs)
        .map(({ text }) => text)
        .join('\n')
    : '';
  return heard || data.connectedAudioText || '';
}

/** A sound that is connected for its words is no sound to work on. */
export function transcriptInputs(inputs: ConnectedMediaInputs): {
  texts: string[];
  nodeIds: Set<string>;
  inputs: ConnectedMediaInputs;
} {
  const transcripts = transcriptsOf(inputs);
  const nodeIds = new Set(transcripts.map(({ nodeId }) => nodeId));
  const references = inputs.references.filter(
    ({ nodeId, role }) => role === 'reference' || !nodeIds.has(nodeId),
  );
  return { texts: transcripts.map(({ text }) => text), nodeIds, inputs: { ...inputs, references } };
}

/** Without words of its own, a sound says those that are connected to it. */
export function withConnectedSpeech(
  node: CanvasNode,
  inputs: ConnectedMediaInputs,
): { node: CanvasNode; inputs: ConnectedMediaInputs } {
  const { texts, nodeIds, inputs: others } = transcriptInputs(inputs);
  if (ownPromptText(dataOf(node)) || texts.length === 0) return { node, inputs };
  const spoken = { connectedAudioText: texts.join('\n'), audioTextSourceNodeIds: [...nodeIds] };
  return { node: withData(node, spoken), inputs: others };
}

export const transcriptTextPatch = ({ operation }: NodeData, text: string): Stored<NodeData> => ({
  text,
  prompt: text,
  editInstruction: operation === 'edit' ? text : undefined,
});

const transcriptsOf = ({ attachments, references }: ConnectedMediaInputs): ConnectedAttachment[] =>
  attachments.filter(
    ({ nodeId, text, textNode }) =>
      text !== '' &&
      (textNode ||
        references.some(
          (reference) =>
            reference.nodeId === nodeId && reference.kind === 'audio' && reference.role !== 'reference',
        )),
  );
