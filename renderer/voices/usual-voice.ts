// The pages of a story are told by one voice: a card that has none begins with the one that was last chosen for its model.
import { isText } from '../../config/contracts/json-values.ts';
import type { NodeData, Stored } from '../../config/contracts/node-data/node-data.ts';
import { forget, recall, remember } from '../backend/stored-text.ts';
import type { VoiceCatalogView } from './voice-catalog-view.ts';
import { type ConnectedInputs, connectedReferenceAudio } from './voice-selection.ts';

const keyOf = (modelId: string) => `quillion.voice.v1:${modelId}`;

/** Recordings aren't kept: they may be meant for one text alone. */
export function rememberVoice(modelId: string, { speakerVoice, speakerVoicePath }: Stored<NodeData>): void {
  if (!isText(speakerVoice) || speakerVoicePath) return;
  if (speakerVoice) remember(keyOf(modelId), speakerVoice);
  else forget(keyOf(modelId));
}

export function usualVoice(
  { speakerVoice, speakerVoicePath, voiceGenerationMode }: NodeData,
  { modelId, voices, allowManual }: VoiceCatalogView,
  inputs?: ConnectedInputs,
): string | undefined {
  const isDecided = speakerVoice !== undefined || speakerVoicePath || voiceGenerationMode === 'clone';
  if (isDecided || connectedReferenceAudio(inputs)) return undefined;
  const voice = recall(keyOf(modelId));
  return voice && (allowManual || voices.some(({ id }) => id === voice)) ? voice : undefined;
}
