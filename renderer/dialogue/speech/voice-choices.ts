// The voices that a model offers for a dialogue, and those that a line is spoken with.
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import { readCachedVoiceLibrary } from '../../voices/library/cached-library.ts';
import { isVoicePack, isVoiceWeight, type VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { type VoiceOption, voiceOptions } from '../../voices/voice-options.ts';
import { voiceOptionCompatible } from '../../voices/voice-selection.ts';
import type { DialogueVoiceOption } from '../draft/dialogue-take.ts';

const DEFAULT = 'default';

/**
 * Lists connected audio first, then the catalog's and library's voices in the order of
 * voiceOptions. The ids made here are what roles and lines store, so changing their form would
 * orphan saved choices.
 */
export function dialogueVoiceOptions(
  catalog: VoiceCatalogView,
  connected: ConnectedReference | undefined,
  entries: readonly VoiceLibraryEntry[] = readCachedVoiceLibrary().entries,
): DialogueVoiceOption[] {
  const found = new Map<string, DialogueVoiceOption>();
  for (const option of voiceOptions(catalog, entries)) {
    if (!voiceOptionCompatible(option, catalog) || isVoiceWeight(option.filePath ?? '')) continue;
    const choice = choiceOf(option, catalog, entries);
    // Of several options with the same id the first one wins.
    if (!found.has(choice.id)) found.set(choice.id, choice);
  }
  const choices = [...found.values()];
  // The voice name stays empty: the sound comes from the reference. This return precedes the
  // fallback below, so a connected recording is offered even when it is the sole choice.
  if (catalog.referenceAudio && connected) {
    const data = { speakerVoice: '' };
    return [{ id: 'connected', label: '使用已连线的参考音频', data, reference: connected }, ...choices];
  }
  if (catalog.voiceRequired === false && choices.length === 0) {
    return [{ id: DEFAULT, label: '模型默认音色', data: { speakerVoice: '' } }];
  }
  return choices;
}

function choiceOf(
  { id, label, filePath }: VoiceOption,
  { defaultVoiceId }: VoiceCatalogView,
  entries: readonly VoiceLibraryEntry[],
): DialogueVoiceOption {
  // A voice is named either by its file or by its id. Later code tells built-in voices by the
  // absent path.
  const data = filePath ? { speakerVoice: '', speakerVoicePath: filePath } : { speakerVoice: id };
  if (!filePath || isVoicePack(filePath)) {
    // The id 'default' stays bare only if the catalog has it as its default; otherwise it becomes
    // "model:default".
    return { id: id === DEFAULT && defaultVoiceId === DEFAULT ? DEFAULT : `model:${id}`, label, data };
  }
  const entry = entries.find((each) => each.id === id);
  // Goes into the key of a take. A file of 9 bytes changed at 1 gives "9/1", and replacing it
  // makes old takes stop matching.
  const version = entry && `${entry.fileSizeBytes}/${entry.lastModified}`;
  return { id: `library:${id}`, label, data, ...(version && { version }) };
}

/**
 * Finds the voice of a line that names no references itself. Undefined means that the user still
 * has to choose.
 */
export function roleDefaultVoice(
  { roles }: Pick<AudioDialogueDraft, 'roles'>,
  { roleId }: Pick<AudioDialogueLine, 'roleId'>,
  catalog: VoiceCatalogView,
  voices: readonly DialogueVoiceOption[],
): DialogueVoiceOption | undefined {
  const { voiceRequired, defaultVoiceId } = catalog;
  const voiceId = roles.find(({ id }) => id === roleId)?.voiceId ?? '';
  const chosen = voiceId
    ? (voices.find(({ id }) => id === voiceId) ?? unlistedVoice(voiceId, catalog))
    : undefined;
  if (chosen) return chosen;
  const ofModel = voices.find(({ id }) => id === DEFAULT);
  // Only for a role without a choice. A chosen voice that has disappeared isn't silently replaced
  // by the default.
  if (voiceRequired === false && !voiceId && ofModel) return ofModel;
  // From here on it is about lines without a role; a role that got this far has no usable voice.
  if (roleId !== '') return undefined;
  const isBuiltIn = ({ id, data }: DialogueVoiceOption) =>
    id === DEFAULT || (data.speakerVoice !== '' && !data.speakerVoicePath);
  // Library voices have an empty speakerVoice, so the default can't match one of them. If it isn't
  // listed, the first built-in voice is taken.
  return (
    (defaultVoiceId && voices.find(({ data }) => data.speakerVoice === defaultVoiceId)) ||
    voices.find(isBuiltIn)
  );
}

/** Until the speech service runs, nobody knows all voices of its model: one that was chosen before is taken at its word. */
function unlistedVoice(id: string, { source }: VoiceCatalogView): DialogueVoiceOption | undefined {
  // The s flag lets a name contain line breaks. Ids of another form, such as "library:x", leave
  // the name undefined.
  const [, name] = /^model:(.+)$/s.exec(id) ?? [];
  return source === 'installed-voice-directory' && name
    ? { id, label: name, data: { speakerVoice: name } }
    : undefined;
}

/** The first one speaks; a model that takes several recordings also hears the others. None when one of them is missing. */
export function voicesOfLine(
  draft: Pick<AudioDialogueDraft, 'roles'>,
  line: Pick<AudioDialogueLine, 'roleId' | 'referenceVoiceIds'>,
  catalog: VoiceCatalogView,
  voices: readonly DialogueVoiceOption[],
): DialogueVoiceOption[] {
  const { referenceVoiceIds: ids } = line;
  if (!ids) {
    const voice = roleDefaultVoice(draft, line, catalog, voices);
    return voice ? [voice] : [];
  }
  // Keeps the order of the ids, since the first voice is the one that speaks. A missing one adds
  // nothing, which the count below notices.
  const chosen = ids.flatMap((id) => voices.find((voice) => voice.id === id) ?? []);
  // Without a stated maximum a model takes one recording. Two ids are then refused as a whole, not
  // cut down to the first.
  const isWhole = chosen.length === ids.length && ids.length <= (catalog.referenceAudioMaximum ?? 1);
  return isWhole ? chosen : [];
}
