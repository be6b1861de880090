// Checks the lines that are to be spoken, all of them before the first one, and says what the model gets for each.
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, withoutAbsent } from '../../../config/contracts/json-values.ts';
import {
  AUDIO_VOICE_PREVIEW_MAX_TEXT,
  speechPreviewTextValid,
} from '../../../config/contracts/media/audio-dialogue.ts';
import {
  AUDIO_DIALOGUE_MAX_PAUSE_MS,
  type AudioDialogueDraft,
  type AudioDialogueLine,
  validAudioDialogueDraft,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { audioControlInputIssue } from '../../../config/contracts/models/audio-controls.ts';
import { isPlainText } from '../../../config/contracts/models/declared-controls.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import type { DialogueVoiceOption } from '../draft/dialogue-take.ts';
import { lineProblem } from './line-problem.ts';
import { dialogueTakeKey } from './take-key.ts';
import {
  directedText,
  isUnsafeTone,
  STYLE_CONTROL,
  takesInlineDirections,
  takesStyleInstruction,
  toneText,
} from './tone.ts';
import { voicesOfLine } from './voice-choices.ts';

export interface DialogueSynthesisItem {
  /** Of the line. */
  readonly id: string;
  /** What the model is sent. */
  readonly text: string;
  /**
   * The settings of the voice with the delivery of the line laid over them.
   */
  readonly data: NodeData;
  readonly reference?: ConnectedReference;
  readonly additionalVoices: readonly DialogueVoiceOption[];
  /**
   * Made from the same parts as in dialogueLineKey, so the two agree as long as the draft, the
   * voices and the catalog stay as they are.
   */
  readonly key: string;
}

/**
 * Checks the model and the whole draft first, then each wanted line. The first failure throws, so
 * a caller gets items for all the lines or for none. They come in the order of lineIds, not in
 * that of the script.
 */
export function planDialogueSynthesis(
  draft: AudioDialogueDraft,
  catalog: VoiceCatalogView | undefined,
  voices: readonly DialogueVoiceOption[],
  lineIds: readonly string[],
): DialogueSynthesisItem[] {
  // A catalog that leaves generationAvailable undefined passes; only an explicit false stops it.
  const canSpeak =
    draft.modelId !== '' &&
    catalog?.modelId === draft.modelId &&
    catalog.status === 'ready' &&
    catalog.generationAvailable !== false &&
    catalog.task === 'speech';
  // The catalog's own message comes first, whichever of the conditions failed.
  if (!canSpeak) throw catalog?.message ? new Error(catalog.message) : failure('dialogue_model_required');
  if (!validAudioDialogueDraft(draft)) throw failure('dialogue_script_damaged');
  // A line asked for twice fails just like an empty list: ['a', 'a'] has two entries but a set of
  // one.
  if (lineIds.length === 0 || !areApart(lineIds)) {
    throw failure('dialogue_lines_required');
  }
  // Lines and roles are looked up by id and the first match wins, so a second one with the same id
  // could never be reached.
  if (!areApart(draft.roles.map(({ id }) => id)) || !areApart(draft.lines.map(({ id }) => id))) {
    throw failure('dialogue_identity_repeated');
  }
  return lineIds.map((id) => {
    const index = draft.lines.findIndex((line) => line.id === id);
    if (index < 0) throw failure('dialogue_line_deleted');
    return itemOf(draft, index, catalog, voices);
  });
}

const areApart = (ids: readonly string[]): boolean => new Set(ids).size === ids.length;

function itemOf(
  draft: AudioDialogueDraft,
  index: number,
  catalog: VoiceCatalogView,
  voices: readonly DialogueVoiceOption[],
): DialogueSynthesisItem {
  const line = draft.lines[index]!;
  // The first voice speaks the line and the others go along as additional ones. requireSpeakable
  // never returns an empty list, which is what the assertions on voice below rest on.
  const [voice, ...additionalVoices] = requireSpeakable(draft, index, catalog, voices);
  const isInline = takesInlineDirections(catalog);
  const tone = toneText(line);
  // A tone reaches the model by one way only: inside the text where the catalog takes inline
  // directions, otherwise as the style control. That control is spread last, so it replaces one
  // the line has set itself.
  const text = isInline && tone ? directedText(line) : line.text.trim();
  const audioControls = {
    ...line.delivery?.audioControls,
    ...(!isInline && tone && { [STYLE_CONTROL]: tone }),
  };
  const hasControls = Object.keys(audioControls).length > 0;
  // Without controls the field is set to undefined rather than left out, so it still overrides
  // audioControls that come with the data of the voice.
  const delivery = { ...line.delivery, audioControls: hasControls ? audioControls : undefined };
  // A tone that the model has no way to take is refused, not dropped. The text is checked as it
  // will be sent, with its directions in it.
  const isGivable =
    (!tone || isInline || takesStyleInstruction(catalog)) &&
    !isUnsafeTone(line, isInline) &&
    speechPreviewTextValid(text, isInline) &&
    !audioControlInputIssue(delivery, catalog.capabilities);
  if (!isGivable) throw lineProblem('dialogue_line_tone', index);
  return {
    id: line.id,
    text,
    data: withoutAbsent({ ...voice!.data, ...delivery }),
    additionalVoices,
    ...(voice!.reference && { reference: voice!.reference }),
    key: dialogueTakeKey(draft.modelId, line, voice!, isInline, additionalVoices),
  };
}

/**
 * Answers the voices of the line, at least one, or throws the first problem in this order: text,
 * pause, role, voice, recording.
 */
function requireSpeakable(
  draft: AudioDialogueDraft,
  index: number,
  catalog: VoiceCatalogView,
  voices: readonly DialogueVoiceOption[],
): DialogueVoiceOption[] {
  const line = draft.lines[index]!;
  const { pauseMs, roleId, referenceVoiceIds, audioAssetId } = line;
  if (!isSpeakableText(line)) {
    throw lineProblem('dialogue_line_text', index, { limit: AUDIO_VOICE_PREVIEW_MAX_TEXT });
  }
  const isPause = Number.isInteger(pauseMs) && pauseMs >= 0 && pauseMs <= AUDIO_DIALOGUE_MAX_PAUSE_MS;
  if (!isPause) throw lineProblem('dialogue_line_pause', index);
  const role = draft.roles.find(({ id }) => id === roleId);
  // An empty roleId stands for no role and passes. Any other has to lead to a role with a name, so
  // a role that was deleted is caught here.
  if (roleId !== '' && !isNonBlank(role?.name)) throw lineProblem('dialogue_line_role', index);
  const chosen = voicesOfLine(draft, line, catalog, voices);
  // The message depends on where the voice should have come from: the references of the line, its
  // role, or the default.
  if (chosen.length === 0) {
    if (referenceVoiceIds) throw lineProblem('dialogue_line_references', index);
    throw role
      ? lineProblem('dialogue_line_role_voice', index, { role: role.name })
      : lineProblem('dialogue_line_default_voice', index);
  }
  // A line with a sound of its own is not spoken, even if a voice is at hand; dialogueLineKey
  // gives no key for it either.
  if (audioAssetId !== undefined) throw lineProblem('dialogue_line_recorded', index);
  return chosen;
}

/**
 * Counts the text without the space around it, as itemOf sends it when no directions are added.
 * dialogueLineKey asks the same question, so both refuse the same texts.
 */
export function isSpeakableText({ text }: Pick<AudioDialogueLine, 'text'>): boolean {
  const words = text.trim();
  return words !== '' && isPlainText(words, AUDIO_VOICE_PREVIEW_MAX_TEXT);
}
