import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import type { DialogueSpeech } from '../draft/dialogue-take.ts';
import { isSpeakableText } from './plan-synthesis.ts';
import { dialogueTakeKey } from './take-key.ts';
import { takesInlineDirections } from './tone.ts';
import { voicesOfLine } from './voice-choices.ts';

/** The key that a take of the line would have now; nothing for a line that can't be spoken as it stands. */
export function dialogueLineKey(
  { draft, catalog, voices }: DialogueSpeech,
  line: AudioDialogueLine,
): string | undefined {
  if (!catalog || line.audioAssetId !== undefined || !isSpeakableText(line)) return undefined;
  const [voice, ...additional] = voicesOfLine(draft, line, catalog, voices);
  return voice && dialogueTakeKey(draft.modelId, line, voice, takesInlineDirections(catalog), additional);
}
