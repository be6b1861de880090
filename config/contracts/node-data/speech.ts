// With which voice a sound is spoken, and the dialogues of several voices.
import { anything, list, number, object, optional, record, text } from '../schema.ts';

const CHOSEN = {
  speakerVoice: optional(text),
  speakerVoicePath: optional(text),
  /** What the reference recording says. */
  speakerVoiceText: optional(text),
};
const VOICE = record(CHOSEN);

export const SPEECH = {
  ...CHOSEN,
  /** Of the voice that a recording is said again in. */
  targetVoiceId: optional(text),
  sourceAudioUrl: optional(text),
  voiceGenerationMode: optional(text),
  voiceReferenceSource: optional(anything),
  /** The voice of each source, while the other one is in use. */
  voiceFileReference: optional(VOICE),
  voiceRecordedReference: optional(VOICE),
  voiceAdjustment: optional(object),
  conditioning: optional(list(object)),
  speed: optional(number),
  pitch: optional(number),
  emotion: optional(text),
  language: optional(text),
  lyrics: optional(text),
  audioControls: optional(object),
  audioDialogueDraft: optional(object),
  audioDialogueTake: optional(object),
  audioDialogueMix: optional(object),
};
