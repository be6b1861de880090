// The words that a model speaks or reads: the node's own, else those of the nodes before it.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isNonEmptyText, textOf } from '../../../config/contracts/json-values.ts';
import type { ConnectedAttachment, ConnectedMediaInputs } from '../../media/connected-media-inputs.ts';

type Data = Readonly<Record<string, unknown>>;

/** What is written in the node itself, in the order in which a run reads it. */
export const ownPromptText = (data: Data): string =>
  [data.operation === 'edit' ? data.editInstruction : undefined, data.text, data.prompt].find(
    isNonEmptyText,
  ) ?? '';

export function productPromptText(data: Data, inputs?: ConnectedMediaInputs): string {
  const written = ownPromptText(data);
  if (written) return written;
  const heard = inputs
    ? transcriptsOf(inputs)
        .map(({ text }) => text)
        .join('\n')
    : '';
  return heard || textOf(data.connectedAudioText);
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
  if (ownPromptText(node.data) || texts.length === 0) return { node, inputs };
  const spoken = { connectedAudioText: texts.join('\n'), audioTextSourceNodeIds: [...nodeIds] };
  return { node: { ...node, data: { ...node.data, ...spoken } }, inputs: others };
}

export const transcriptTextPatch = (data: Data, text: string): Record<string, unknown> => ({
  text,
  prompt: text,
  editInstruction: data.operation === 'edit' ? text : undefined,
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
