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
  /** A script is taken whole or not at all: who opens it checks it. */
  audioDialogueDraft: optional(anything),
  /** Of which line it is the clip, and what that was spoken from. */
  audioDialogueTake: optional(record({ lineId: optional(text), key: optional(text) })),
  /** Of the sound of a whole dialogue: where each line lies in it. */
  audioDialogueMix: optional(
    record({ assetId: optional(anything), takes: optional(anything), source: optional(anything) }),
  ),
};
