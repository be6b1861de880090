// Speaks lines one after another. Each is handed over, and kept, before the next one begins: speech takes minutes.
import { failure } from '../../../config/contracts/failure.ts';
import { AUDIO_DIALOGUE_SAMPLE_RATE } from '../../../config/contracts/media/audio-dialogue.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  prepareLocalVoiceSample,
  type SynthesizeVoice,
} from '../../media-generation/voices/audioVoiceWorkbench.ts';
import { loadAudioVoiceCatalog } from '../../model-routes/catalog/voice-catalogs.ts';
import type { DialogueSynthesisRequest } from '../draft/dialogue-work.ts';
import { type DialogueSynthesisItem, planDialogueSynthesis } from './plan-synthesis.ts';
import { dialogueVoiceOptions } from './voice-choices.ts';
import { soundDurationMs } from './wav-duration.ts';

/**
 * Plans the chosen lines, prepares their voices, then speaks. Rejects at the first failure or
 * stop; takes handed over before that remain with the caller.
 */
export async function synthesizeDialogueLines(request: DialogueSynthesisRequest): Promise<void> {
  const { scope, draft, connectedReference, lineIds, onTake, signal } = request;
  const { persistReturnedTakes = false, singleLineSessionId } = request;
  const backend = getLocalBackend(scope);
  if (!backend.offers('modelAdapterGenerate')) throw failure('dialogue_speech_unavailable');
  const catalog = await loadAudioVoiceCatalog(backend, draft.modelId);
  const voices = dialogueVoiceOptions(catalog, connectedReference);
  // The whole selection is planned before anything is spoken, so a faulty last line fails the run
  // at once and not after minutes.
  const items = planDialogueSynthesis(draft, catalog, voices, lineIds);

  // Lines with the same voice setup share one prepared speaker, so a voice is prepared once per
  // run.
  const speakers = new Map<string, SynthesizeVoice>();
  for (const item of items) {
    const setup = setupOf(item);
    if (speakers.has(setup)) continue;
    signal.throwIfAborted();
    const { data, reference, additionalVoices } = item;
    speakers.set(
      setup,
      await prepareLocalVoiceSample(scope, draft.modelId, data, reference, additionalVoices),
    );
  }
  // A run of several lines gets an id of its own, even if a session id was passed. A single line
  // uses that session id, or no batch at all.
  const isRun = items.length > 1;
  const batchId = isRun ? randomUUID() : singleLineSessionId;
  for (const [index, item] of items.entries()) {
    signal.throwIfAborted();
    // Between single lines the model stays loaded.
    const batch = batchId ? { id: batchId, last: isRun && index === items.length - 1 } : undefined;
    const blob = await speakers.get(setupOf(item))!(item.text, item.data, true, batch);
    // The stop may have come during speaking. By default the finished sound is then dropped; with
    // persistReturnedTakes it is still handed over, and the next round stops.
    if (!persistReturnedTakes) signal.throwIfAborted();
    // The length is measured first, so a sound without a readable length never reaches onTake.
    await onTake(item.id, {
      key: item.key,
      blob,
      durationMs: await soundDurationMs(blob, AUDIO_DIALOGUE_SAMPLE_RATE),
    });
  }
}

/**
 * Must cover whatever prepareLocalVoiceSample is given that can differ between lines, or a line
 * would be spoken with another's voice. An absent member becomes null in the array, so the places
 * don't shift.
 */
const setupOf = ({ data, reference, additionalVoices }: DialogueSynthesisItem): string =>
  JSON.stringify([
    data.speakerVoice,
    data.speakerVoicePath,
    reference?.assetId,
    additionalVoices.map(({ id }) => id),
  ]);
