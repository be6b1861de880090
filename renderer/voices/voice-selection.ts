// With which voice a node speaks: which ways its model knows, and what fits them.
import { isNonBlank } from '../../config/contracts/json-values.ts';
import type { NodeData } from '../../config/contracts/node-data/node-data.ts';
import {
  isReferenceRecording,
  isSameVoicePath,
  isUnread,
  isVoicePack,
  isVoiceWeight,
  type VoiceCatalogView,
} from './voice-catalog-view.ts';
import { isOptionOfPath, type VoiceOption, voiceOptions } from './voice-options.ts';

/**
 * `string & {}` admits any other text, yet editors still suggest the three known words.
 */
export type VoiceMode = 'native' | 'clone' | 'music' | (string & {});

export interface ConnectedSound {
  readonly kind?: string;
  readonly assetId?: string;
  readonly role?: string;
  readonly nodeId?: string;
  readonly title?: string;
}

/** What a node receives over its edges. */
export interface ConnectedInputs {
  readonly references: readonly ConnectedSound[];
  readonly nodeIds?: readonly string[];
}

/** The ways in which the model makes a sound from words. */
export function audioVoiceModes(catalog: VoiceCatalogView | undefined): VoiceMode[] {
  // Without a catalogue, native speech is assumed.
  if (!catalog) return ['native'];
  const { task, voices, voicePacks = [], allowManual, referenceAudio, voiceRequired, discovery } = catalog;
  if (task === 'voice-change') return [];
  if (task === 'music') return ['music'];
  const has = (kind: string) => voices.some((voice) => voice.kind === kind);
  // Such a model needs no listed voice: either it says that none is required, or its metadata is
  // all that is known and it takes no reference audio.
  const speaksAlone =
    task === 'speech' && (voiceRequired === false || (discovery === 'metadata' && !referenceAudio));
  const isNative = allowManual || has('builtin') || voicePacks.length > 0 || speaksAlone;
  const isClone = referenceAudio || has('cloned') || voicePacks.length > 0;
  // Both ways can hold at once: a single pack is enough for `native` and `clone`, native always
  // first. The list may also be empty, when the model declares nothing usable.
  return [...(isNative ? ['native'] : []), ...(isClone ? ['clone'] : [])];
}

export function selectedVoiceGenerationMode(
  data: NodeData,
  catalog: VoiceCatalogView | undefined,
): VoiceMode {
  if (catalog?.task === 'music') return 'music';
  const stored = data.voiceGenerationMode;
  // These two are kept even when the model doesn't offer them, so that the functions for problems
  // can tell the user instead of the mode changing silently.
  if (stored === 'native' || stored === 'clone') return stored;
  const modes = audioVoiceModes(catalog);
  // While the catalogue is unread its modes prove nothing, so another stored mode is kept; once it
  // is read, the mode must be among them.
  if (stored && (modes.includes(stored) || (catalog && isUnread(catalog)))) return stored;
  // With one way there is nothing to choose: a ready speech catalogue with only builtin voices and
  // no reference audio gives `native`. Otherwise the file or cloned voice of the node decides.
  if (catalog?.status === 'ready' && modes.length === 1) return modes[0]!;
  return data.speakerVoicePath || isClonedVoice(data, catalog) ? 'clone' : 'native';
}

export function isClonedVoice({ speakerVoice }: NodeData, catalog: VoiceCatalogView | undefined): boolean {
  // A blank voice must not match an entry whose name happens to be blank too.
  const isChosen = ({ id, name }: { id: string; name: string }) =>
    isNonBlank(speakerVoice) && (id === speakerVoice || name === speakerVoice);
  return catalog?.voices.some((voice) => voice.kind === 'cloned' && isChosen(voice)) ?? false;
}

export function voiceOptionCompatible(
  { id, filePath }: VoiceOption,
  catalog: VoiceCatalogView,
  mode?: VoiceMode,
): boolean {
  const { voices, voicePacks = [], referenceAudio, task, voiceFormats = [] } = catalog;
  // Packs are settled first, by whether the catalogue lists the same file; they fit both `native`
  // and `clone`, but no other mode.
  if (filePath && isVoicePack(filePath)) {
    const isOfModel = voicePacks.some((pack) => isSameVoicePath(pack.filePath, filePath));
    return isOfModel && (!mode || mode === 'native' || mode === 'clone');
  }
  // With a mode the test is strict: files serve only cloning, and a voice must be of the matching
  // kind. An unread catalogue gets the benefit of the doubt for recordings, as it can't yet say
  // whether it takes them.
  if (mode) {
    if (filePath) {
      return mode === 'clone' && (referenceAudio || isUnread(catalog)) && isReferenceRecording(filePath);
    }
    const kind = mode === 'clone' ? 'cloned' : 'builtin';
    return voices.some((voice) => voice.id === id && voice.kind === kind);
  }
  if (task === 'music') return false;
  // Voices of the model can't be checked in an unread catalogue, but files exist apart from it and
  // stay selectable.
  if (isUnread(catalog)) return filePath !== undefined;
  if (!filePath) return voices.some((voice) => voice.id === id);
  if (!isVoiceWeight(filePath)) return referenceAudio && isReferenceRecording(filePath);
  const { conversionCapabilities, conversionAvailable } = catalog;
  return (
    voiceFormats.includes('pth') && conversionCapabilities !== undefined && conversionAvailable !== false
  );
}

export function selectedVoiceOption(
  data: NodeData,
  catalog: VoiceCatalogView,
  mode?: VoiceMode,
  filter: (option: VoiceOption) => boolean = () => true,
  options: readonly VoiceOption[] = voiceOptions(catalog),
): VoiceOption | undefined {
  const { speakerVoicePath: path, speakerVoice: voice } = data;
  // Compatibility is tested before the match, so a stored choice that the model can't use gives
  // `undefined`. With a path only options with a file can match; without one, the voice or else
  // the catalogue's default is sought by id, and the voice by label too.
  return options
    .filter((option) => voiceOptionCompatible(option, catalog, mode) && filter(option))
    .find((option) =>
      option.filePath
        ? Boolean(path && isOptionOfPath(option, path))
        : !path && (option.id === (voice || catalog.defaultVoiceId) || option.label === voice),
    );
}

/** The recording of another node that the model is to imitate. */
export const connectedReferenceAudio = (
  inputs: ConnectedInputs | undefined,
): (ConnectedSound & { assetId: string }) | undefined =>
  inputs?.references.find(
    (reference): reference is ConnectedSound & { assetId: string } =>
      reference.kind === 'audio' &&
      isNonBlank(reference.assetId) &&
      (reference.role === undefined || reference.role === 'reference'),
  );
