// What would keep a model from speaking a text, or from changing a voice, is told before anything is made.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonBlank, isText, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { audioControlInputIssue } from '../../../../config/contracts/models/audio-controls.ts';
import type { GenerationOperation } from '../../../../config/contracts/models/generation-operations.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { dataOf, type NodeData } from '../../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { collectConnectedMediaInputs } from '../../../media/connected-media-inputs.ts';
import { productPromptText, withConnectedSpeech } from '../../../media-actions/inputs/transcripts.ts';
import {
  readVoiceReferenceCapability,
  recordingOfPath,
} from '../../../media-generation/voices/voice-reference-text.ts';
import { loadAudioVoiceCatalog } from '../../../model-routes/catalog/voice-catalogs.ts';
import {
  isReferenceRecording,
  isVoicePack,
  type VoiceCatalogView,
} from '../../../voices/voice-catalog-view.ts';
import { audioVoiceSelectionProblem, requireNoProblem } from '../../../voices/voice-problems.ts';
import { connectedReferenceAudio } from '../../../voices/voice-selection.ts';

export interface AudioGenerationContext {
  /** With all that it is to be made from. */
  readonly node: CanvasNode;
  readonly operation: GenerationOperation;
  /** Nothing for a card that isn't on the canvas yet. */
  readonly sourceNodeId?: string;
  readonly route: MediaRoute;
}

type VoiceServices = Pick<LocalBackend, 'offers' | 'audioVoiceCatalog' | 'voiceLibraryList'>;

const ADAPTER = 'local-adapter';
const MOST_NAMED = 20;
const NO_TEXT = '请为音频节点填写口播正文或连接可读取的文本。';

/**
 * Resolves with nothing when all is well and throws at the first hindrance. The cheap exits come
 * before the catalog is loaded, and the voice is judged before the controls, so a card with both
 * problems hears of the voice first.
 */
export async function checkLocalAudioGeneration(
  document: CanvasDocument,
  { node, operation, route }: AudioGenerationContext,
  { voiceId, duration, durationSeconds }: JsonObject,
  backend: VoiceServices,
): Promise<void> {
  if (operation === 'voice-change' && isText(voiceId)) {
    // No answer, or one without entries, counts as an empty library, and then no id is accepted.
    // The entry must also point to a recording: a registered voice of another file type can't be
    // converted to.
    const { entries = [] } = (await backend.voiceLibraryList({})) ?? {};
    if (!entries.some(({ id, filePath }) => id === voiceId && isReferenceRecording(filePath))) {
      throw failure('AUDIO_CONVERSION_VOICE_NOT_REGISTERED');
    }
  }
  // What a product speaks with comes to it over its links.
  if (operation !== 'generate' || route.productId) return;
  if (route.source !== 'local') return requireVoiceOfService(node, route, backend);

  // From here on the card is read with the speech of its linked cards merged in, so a card without
  // words of its own passes when a text card is linked to it.
  const { node: speaking, inputs } = withConnectedSpeech(
    node,
    collectConnectedMediaInputs(document, node.id),
  );
  const data = dataOf(speaking);
  const { speakerVoicePath: path = '', speakerVoice: voice = '' } = data;
  const isAdapter = route.providerId === ADAPTER;
  if (isAdapter && !isNonBlank(productPromptText(data)))
    throw failure('MEDIA_PROMPT_REQUIRED', { text: NO_TEXT });
  const isRecording = isReferenceRecording(path);
  // A linked recording counts as the reference only when the card names neither a path nor a
  // voice. With "anna" chosen, a linked sound doesn't turn this into imitation.
  const isReferenced = isRecording || (!path && !voice && connectedReferenceAudio(inputs) !== undefined);
  // Without a catalog there is nothing to measure voice or controls by, so a plain voice goes
  // through unchecked. A reference is refused, because whether the model can follow it is read
  // through that service.
  if (!backend.offers('audioVoiceCatalog')) {
    if (isReferenced) throw failure('voice_imitation_unavailable');
    return;
  }
  const { modelId } = route;
  // The path is handed over only for a voice pack, so that the catalog is asked for with that
  // pack. Any other path leaves the request to the model alone.
  const catalog = isReferenced
    ? await readVoiceReferenceCapability(backend as LocalBackend, modelId, { verifySource: true })
    : await loadAudioVoiceCatalog(backend, modelId, isVoicePack(path) ? { voicePath: path } : {});
  // The result is dropped; the call is awaited so that its failure stops the generation here.
  if (isRecording) await recordingOfPath(path);
  // The adapter must have a voice that fits. Another local provider may leave the voice empty and
  // is checked only once the card names a voice or a path.
  const mustFit = !isReferenced && catalog.status === 'ready' && (isAdapter || Boolean(voice || path));
  if (mustFit) requireVoice(catalog, data, catalog.allowManual);
  // How long the sound is that the card shows is no wish.
  const isWished = (duration ?? durationSeconds) !== undefined || !data.assetId;
  // For a model that allows 10 seconds, a card showing a sound of 12.3 seconds isn't refused for
  // it. The duration is kept for the check when the call gives one or the card has no asset yet.
  const wishes = isWished ? data : { ...data, duration: undefined };
  const issue = catalog.capabilities && audioControlInputIssue(wishes, catalog.capabilities);
  if (issue) throw new Error(issue);
}

async function requireVoiceOfService(
  node: CanvasNode,
  { modelId }: MediaRoute,
  backend: VoiceServices,
): Promise<void> {
  if (!backend.offers('audioVoiceCatalog')) return;
  const catalog = await loadAudioVoiceCatalog(backend, modelId);
  // A catalog in any other state can't tell which voices are valid, so nothing is refused on its
  // word.
  if (catalog.status === 'ready' || catalog.status === 'manual') requireVoice(catalog, dataOf(node), true);
}

/** Whoever has to choose one is told which there are. */
function requireVoice(catalog: VoiceCatalogView, data: NodeData, isConfirmed: boolean): void {
  const problem = audioVoiceSelectionProblem(catalog, data, isConfirmed);
  const isChosen = Boolean(data.speakerVoice || data.speakerVoicePath);
  const named = catalog.voices.slice(0, MOST_NAMED).map(({ id }) => id);
  // The list is added only when nothing is chosen and the catalog has voices: the message then
  // ends in "voice: anna". Whoever has chosen a wrong voice gets the plain problem from the call
  // below.
  if (isText(problem) && !isChosen && named.length > 0)
    throw new Error(`${problem} voice: ${named.join(', ')}`);
  requireNoProblem(problem);
}
