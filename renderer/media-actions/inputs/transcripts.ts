// The words that a model speaks or reads: the node's own, else those of the nodes before it.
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
