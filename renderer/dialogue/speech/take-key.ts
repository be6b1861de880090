// Tells from which words, tone and voice a take was made. A line that has them again has its take again.
import { withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { canonicalPluginStateJSON as orderedJson } from '../../../config/contracts/values/plugin-state-json.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { DialogueVoiceOption } from '../draft/dialogue-take.ts';
import { directedText, toneText } from './tone.ts';

export function dialogueTakeKey(
  modelId: string,
  line: AudioDialogueLine,
  voice: DialogueVoiceOption,
  isInline: boolean,
  additionalVoices: readonly DialogueVoiceOption[] = [],
): string {
  const tone = toneText(line);
  const delivery = withoutAbsent({ ...line.delivery });
  return sha256Hex(
    JSON.stringify([
      modelId,
      line.id,
      ...identityOf(voice),
      line.text.trim(),
      tone,
      ...(isInline && tone ? [directedText(line)] : []),
      // Whoever stores a draft may put its members in another order.
      ...(Object.keys(delivery).length > 0 ? [orderedJson(delivery)] : []),
      ...(additionalVoices.length > 0 ? [JSON.stringify(additionalVoices.map(identityOf))] : []),
    ]),
  );
}

const identityOf = ({ id, data, reference, version }: DialogueVoiceOption) => [
  id,
  data.speakerVoicePath,
  reference?.assetId,
  version,
];
