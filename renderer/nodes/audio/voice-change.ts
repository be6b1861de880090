// Says a recording again in another voice: what is asked for, or why that can't be.
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { NATIVE_VOICE_CONVERSION } from '../../../config/contracts/media/audio-voice-catalog.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { dataOf, type NodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import { loadAudioVoiceCatalog, type VoiceBackend } from '../../model-routes/catalog/voice-catalogs.ts';
import {
  isReferenceRecording,
  isVoiceWeight,
  type VoiceCatalogView,
} from '../../voices/voice-catalog-view.ts';
import { audioVoiceSelectionProblem, requireNoProblem } from '../../voices/voice-problems.ts';
import { effectiveAudioCapabilities } from './audio-capabilities.ts';

/**
 * Copied from the node as they are. A field the node lacks is still set, to undefined.
 */
const KEPT: readonly (keyof NodeData)[] = [
  'speakerVoice',
  'speakerVoicePath',
  'speakerVoiceText',
  'emotion',
  'audioControls',
];

/** A cloud route that only converts is judged without the conversion service of this machine. */
export function conversionCatalogForNode(
  data: NodeData,
  catalog: VoiceCatalogView,
  fallback: VoiceCatalogView,
): VoiceCatalogView {
  const { task, operations = [], source } = catalog;
  // A catalog with no task and only 'voice-change' counts as converting; with 'generate' beside
  // it, it does not, and the fallback is used.
  const onlyConverts =
    task !== 'speech' && operations.includes('voice-change') && !operations.includes('generate');
  const isConversion = task === 'voice-change' || onlyConverts;
  if (isVoiceWeight(data.speakerVoicePath) || !isConversion) return fallback;
  if (source !== 'reviewed-cloud-sts-route') return catalog;
  // Without conversionAvailable the check in buildVoiceChangeRequest can't refuse this route,
  // because it refuses only on an explicit false. The rest of the catalog is kept in a copy.
  const {
    conversionAvailable: _,
    conversionCapabilities: _capabilities,
    conversionMessage: _message,
    ...own
  } = catalog;
  return own;
}

/** Recordings are imitated by the speech model; a weight needs a program of its own, which is asked for it. */
export async function converterOf(
  backend: VoiceBackend,
  { speakerVoicePath: voicePath }: NodeData,
  catalog: VoiceCatalogView,
): Promise<VoiceCatalogView> {
  // No request is made for any other voice; the caller gets back the very catalog it passed.
  if (!isVoiceWeight(voicePath)) return catalog;
  return loadAudioVoiceCatalog(backend, NATIVE_VOICE_CONVERSION, { voicePath });
}

/** What the node's model and voice do with the sound that the node has. */
export function nodeAudioOperation(data: NodeData, catalog: VoiceCatalogView): 'generate' | 'voice-change' {
  const { task, operations = [], voiceFormats = [] } = catalog;
  if (isVoiceWeight(data.speakerVoicePath)) {
    // For a weight only the accepted file formats count; the task and the operations are not
    // looked at.
    return voiceFormats.includes('pth') ? 'voice-change' : 'generate';
  }
  return task === 'voice-change' || operations.includes('voice-change') ? 'voice-change' : 'generate';
}

/** Only a recording or a trained weight tells a local model how the new voice sounds. */
function voiceFileProblem(data: NodeData, { task }: VoiceCatalogView): Said | undefined {
  const { speakerVoicePath: path } = data;
  const isFile = isReferenceRecording(path) || isVoiceWeight(path);
  return task === 'voice-change' || isFile ? undefined : '请选择参考录音或 RVC 音色，再转换原音频。';
}

/**
 * Throws the first reason against the change, or gives the data for it. The order of the checks
 * decides which reason the user reads: first the sound, then the model, then the voice.
 */
export function buildVoiceChangeRequest(
  data: NodeData,
  catalog: VoiceCatalogView,
  sourceDuration: number | undefined,
  allowManual = false,
): Stored<NodeData> {
  if (!data.assetId) throw failure('voice_change_sound_required');
  if (nodeAudioOperation(data, catalog) !== 'voice-change') {
    throw failure('voice_change_recording_unsupported');
  }
  const { speakerVoicePath: path } = data;
  const imitates = catalog.referenceVoiceConversion === true && isReferenceRecording(path);
  // Imitating a recording needs no transcript here, so that demand is lifted in a copy, for this
  // one check.
  const checked = imitates ? { ...catalog, referenceTextRequired: false } : catalog;
  requireNoProblem(audioVoiceSelectionProblem(checked, data, allowManual));
  // Imitation is done by the speech model, so a missing conversion service doesn't stop it. An
  // unset value counts as available.
  if (!imitates && catalog.conversionAvailable === false) {
    const { conversionMessage: message } = catalog;
    throw message ? new Error(message) : failure('voice_change_unavailable');
  }
  requireNoProblem(voiceFileProblem(data, catalog));
  // A weight passes by its file. Any other voice needs 'voice-change' among the operations, so a
  // catalog that names it only as its task is refused here.
  if (!isVoiceWeight(path) && !catalog.operations?.includes('voice-change')) {
    throw failure('voice_change_unsupported');
  }
  // A model that takes no length gets that of the source: with a source of 3 s and 10 on the node,
  // the request says 3. If the model takes one, or the source length is unknown or zero, the
  // node's 10 stays.
  const takesLength = Boolean(effectiveAudioCapabilities(data, catalog)?.duration);
  const hasLength = isFiniteNumber(sourceDuration) && sourceDuration > 0;
  // Keys set to undefined are meant to be there: spread over a node's data, they clear the old
  // value, which a missing key would not do.
  return {
    operation: 'voice-change',
    text: '',
    prompt: '',
    ...(imitates && {
      mediaRoute: { source: 'local', providerId: 'local-adapter', modelId: catalog.modelId },
      mediaProductSelection: undefined,
    }),
    editInstruction: undefined,
    mediaActionId: undefined,
    voiceAdjustment: undefined,
    ...Object.fromEntries(KEPT.map((field) => [field, data[field]])),
    ...stillToChange(data),
    targetVoiceId: data.speakerVoice || undefined,
    duration: !takesLength && hasLength ? sourceDuration : data.duration,
    sourceAssetId: data.assetId,
    sourceAudioUrl: data.audioUrl,
  };
}

/** A sound that was spoken fast or high is so already. */
function stillToChange({ speed, pitch, generationRecipe }: NodeData): Stored<NodeData> {
  // The recipe holds what the sound was made with. An equal value is already in the sound and
  // would be applied twice: 1.5 upon 1.5 would come to 2.25 times the speed.
  const { speed: spokenSpeed, pitch: spokenPitch } = dataOf(generationRecipe);
  return {
    speed: speed === spokenSpeed ? undefined : speed,
    pitch: pitch === spokenPitch ? undefined : pitch,
  };
}
