/** What a phone may want done with sounds; the work itself is loaded with the first of them. */
export const AUDIO_ACTIONS: readonly string[] = [
  'voice-audition',
  'voice-adjustment',
  'voice-library-save',
  'audio-candidate-save',
  'sound-effect-capability',
  'sound-effect-generate',
  'sound-effect-save',
];
