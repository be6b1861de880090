// A voice is imitated from a file or from a recording, and a node keeps what was chosen for each.
import { pick } from '../../config/contracts/json-values.ts';
import { type NodeData, readNodeData, type Stored } from '../../config/contracts/node-data/node-data.ts';

export type VoiceReferenceSource = 'file' | 'recording';

export interface VoiceSelection {
  readonly speakerVoice: string;
  readonly speakerVoicePath: string | undefined;
  readonly speakerVoiceText: string | undefined;
}

/**
 * The node field in which each source keeps its choice while the other is in use.
 */
const REMEMBERED = { file: 'voiceFileReference', recording: 'voiceRecordedReference' } as const;
const SELECTION = ['speakerVoice', 'speakerVoicePath', 'speakerVoiceText'] as const;
/**
 * The keys are present with `undefined` on purpose: spread over a node, they clear the old path
 * and text, which absent keys would leave in place.
 */
const NO_VOICE: VoiceSelection = Object.freeze({
  speakerVoice: '',
  speakerVoicePath: undefined,
  speakerVoiceText: undefined,
});

/**
 * A missing or unknown value counts as `file`.
 */
export const voiceReferenceSource = ({ voiceReferenceSource: source }: NodeData): VoiceReferenceSource =>
  source === 'recording' ? 'recording' : 'file';

export function voiceSelectionSnapshot(data: NodeData): VoiceSelection {
  const { speakerVoice = '', speakerVoicePath, speakerVoiceText } = data;
  return {
    speakerVoice,
    speakerVoicePath: speakerVoicePath || undefined,
    speakerVoiceText: speakerVoiceText || undefined,
  };
}

/** Each source keeps its own choice while the other one is in use. */
export function switchVoiceReferenceSource(data: NodeData, target: VoiceReferenceSource): NodeData {
  const current = voiceReferenceSource(data);
  // Nothing is stored or cleared when the source stays the same; otherwise the current choice
  // would be lost.
  if (current === target) return { voiceReferenceSource: target };
  // A patch, not the whole node. From `file` with path A to `recording`, A goes into
  // `voiceFileReference`, the selection is emptied, and an earlier recorded choice, if there is
  // one, is laid over it.
  return {
    [REMEMBERED[current]]: voiceSelectionSnapshot(data),
    voiceReferenceSource: target,
    ...NO_VOICE,
    ...pick(data[REMEMBERED[target]] ?? {}, SELECTION),
  };
}

export function applyVoiceReferenceSource(
  data: NodeData,
  source: VoiceReferenceSource,
  fields: Stored<NodeData>,
): Stored<NodeData> {
  // The source comes last, so `fields` can't change it.
  const patch = { ...switchVoiceReferenceSource(data, source), ...fields, voiceReferenceSource: source };
  // The snapshot is taken of the node as it will be after the patch, so what is remembered for
  // this source equals what is now in use.
  return { ...patch, [REMEMBERED[source]]: voiceSelectionSnapshot(readNodeData({ ...data, ...patch })) };
}
