// What a node keeps of the way of speaking that is chosen with its model.
import { NATIVE_SPEECH } from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { isVoicePack } from '../../voices/voice-catalog-view.ts';

interface SpeakingModel {
  readonly id: string;
  readonly mode: string;
}

export interface ChosenModel extends SpeakingModel {
  /** In which it can speak; nothing while nobody has asked it. */
  readonly modes: readonly string[] | undefined;
}

/** Another model, or another way of speaking, begins without the voice and the settings of the last. */
export function chosenModePatch(
  data: NodeData,
  chosen: ChosenModel,
  current: SpeakingModel,
): Record<string, unknown> {
  const { mode, modes } = chosen;
  // One without voices of its own would be left with none to choose: the card finds out how it speaks.
  const isSure = modes ? modes.includes(mode) : mode !== 'native';
  const voiceGenerationMode = isSure ? mode : undefined;
  const patch = { voiceGenerationMode, operation: 'generate', editInstruction: undefined };
  const isSame = chosen.id === current.id && mode === current.mode;
  if (isSame || (chosen.id === NATIVE_SPEECH && isVoicePack(data.speakerVoicePath))) return patch;
  return {
    ...patch,
    speakerVoice: '',
    speakerVoicePath: undefined,
    speakerVoiceText: undefined,
    targetVoiceId: undefined,
    voiceFileReference: undefined,
    voiceRecordedReference: undefined,
    voiceAdjustment: undefined,
    emotion: undefined,
    audioControls: undefined,
    voiceReferenceSource: 'file',
    speed: 1,
    pitch: 0,
  };
}
