// Which models can speak the lines of a dialogue.
import { NATIVE_SPEECH } from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';

export interface DialogueModelOption extends Omit<GenerationModelOption, 'category'> {
  /** Recommended for dialogues. */
  readonly defaultForAudioDialogue?: boolean;
}

const USUAL_MODEL = 'velko3';
/**
 * Allows one blank or hyphen before the number: "Velko 3 large" and "velko-3" both match.
 */
const USUAL_LABEL = /velko[ -]?3/i;

export function dialogueSpeechModels<Option extends DialogueModelOption>(
  options: readonly Option[],
): Option[] {
  // A renamed option is a copy, so the caller's list stays as it was. Order is kept.
  return options.filter(speaks).map((option) => {
    const isUsual = option.defaultForAudioDialogue && USUAL_LABEL.test(option.label);
    return isUsual ? { ...option, label: USUAL_MODEL } : option;
  });
}

function speaks(option: DialogueModelOption): boolean {
  const { id, origin, providerId, voiceDesign, referenceAudio, audioGenerationModes = [] } = option;
  // Being local isn't enough: of other providers only the native speech model counts.
  const isOfMachine = origin === 'local' && (providerId === 'local-adapter' || id === NATIVE_SPEECH);
  const makesSpeech =
    audioGenerationModes.some((mode) => mode === 'native' || mode === 'clone') ||
    option.voiceCatalog?.task === 'speech';
  // A model that designs voices passes only if it also takes reference audio. Unknown support
  // counts as none.
  return isOfMachine && (!voiceDesign || referenceAudio === true) && makesSpeech;
}
