// With which voice a sound is spoken, and the dialogues of several voices.
import { anything, list, number, object, optional, text } from '../schema.ts';

export const SPEECH = {
  speakerVoice: optional(text),
  speakerVoicePath: optional(text),
  /** What the reference recording says. */
  speakerVoiceText: optional(text),
  voiceGenerationMode: optional(text),
  voiceReferenceSource: optional(anything),
  voiceFileReference: optional(object),
  voiceRecordedReference: optional(object),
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
