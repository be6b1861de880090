// What a paired phone wants done with sounds. What it prepared on another version of the sound is refused, not applied.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { dataOf, readNodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { RemoteNodeActionCommand } from '../../../config/contracts/remote/remote-node-actions.ts';
import { blobFromBase64, toBase64 } from '../../backend/binary-read.ts';
import { generateSoundEffect, soundEffectCloudAvailable } from '../../media/sounds/generate-sound-effect.ts';
import {
  decodeSoundEffectSample,
  encodeSoundEffectSample,
  type SoundEffectRequest,
} from '../../media/sounds/sound-effect.ts';
import type { SoundEffectEdit } from '../../media/sounds/sound-effect-edit.ts';
import {
  auditionAudioAdjustment,
  saveDesignedVoice,
  synthesizeVoiceSample,
  type VoicePreviewWorkflow,
} from '../../media-generation/voices/audioVoiceWorkbench.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import {
  type AudioCandidate,
  saveAudioCandidate,
  saveSoundEffectSample,
} from '../../model/importing/save-audio-candidate.ts';
import { mediaKindOfNode } from '../../model-routes/media-routes.ts';

/**
 * The payload is JSON as the phone sent it, so the handlers test the fields they rely on before
 * casting them.
 */
interface Asked {
  scope: { projectId: string; canvasId: string };
  payload: JsonObject;
}

/**
 * The whole id must be 20 to 40 hex digits or hyphens; a UUID written with hyphens has 36
 * characters and fits.
 */
const CANDIDATE_ID = /^[0-9a-fA-F-]{20,40}$/;
/**
 * Typed as unknown so that includes accepts a value whose type has not been checked yet.
 */
const EFFECT_MODES: readonly unknown[] = ['local', 'model', 'cloud'];

/**
 * Actions that can run without a card. The node is still passed on if there is one, and the
 * audition compares its workflow with it.
 */
const WITHOUT_NODE: Readonly<Record<string, (asked: Asked, node?: CanvasNode) => Promise<unknown>>> = {
  async 'voice-audition'({ scope, payload }, node) {
    const { modelId, prompt, data, connectedReference, workflow } = payload;
    // A workflow may be left out, but one that is sent has to name this very card. Null does not
    // count as left out and is refused.
    const isOwn =
      workflow === undefined ||
      (isObject(workflow) && workflow.nodeId === node?.id && typeof workflow.workflowId === 'string');
    if (typeof modelId !== 'string' || !isNonBlank(prompt) || !isObject(data) || !isOwn) {
      throw failure('remote_audition_invalid');
    }
    // Marks a copy, leaving the payload as it came; without a workflow the value stays undefined.
    const spoken = workflow && { ...workflow, forPhone: true };
    return transferred(
      await synthesizeVoiceSample(
        scope,
        modelId,
        prompt,
        readNodeData(data),
        connectedReference as ConnectedReference | undefined,
        spoken as VoicePreviewWorkflow | undefined,
      ),
    );
  },
  async 'voice-library-save'({ scope, payload: { name, base64 } }) {
    if (!isNonBlank(name) || typeof base64 !== 'string') throw failure('remote_voice_invalid');
    const { id } = await saveDesignedVoice(scope.projectId, blobFromBase64(base64), name, scope.canvasId);
    // A save that yields no id is reported as a failure, so the phone does not get an entry it
    // cannot refer to.
    if (!id) throw failure('remote_voice_unread');
    // Where its recording lies is this machine's business.
    return { id, name };
  },
  'sound-effect-capability': ({ scope }) => soundEffectCloudAvailable(scope),
  async 'sound-effect-generate'({ scope, payload: { request } }) {
    // Influence may be anything from 0 to 1 with both ends included: 0 and 1 pass, 1.2 is refused.
    const { mode, description, influence, loop } = objectOf(request);
    const isSound =
      EFFECT_MODES.includes(mode) &&
      typeof description === 'string' &&
      isFiniteNumber(influence) &&
      influence >= 0 &&
      influence <= 1 &&
      typeof loop === 'boolean';
    if (!isSound) throw failure('remote_effect_invalid');
    // The phone gets the sample in encoded form; sound-effect-save decodes it when the phone sends
    // one back.
    return encodeSoundEffectSample(
      await generateSoundEffect(request as unknown as SoundEffectRequest, scope),
    );
  },
};

/**
 * Actions on the sound of a card. The dispatcher calls them only with an audio node.
 */
const OF_NODE: Readonly<Record<string, (asked: Asked, node: CanvasNode) => Promise<unknown>>> = {
  async 'voice-adjustment'({ scope, payload: { assetId, settings } }, node) {
    const { assetId: current } = dataOf(node);
    // There has to be a current sound, and it must be the one the phone adjusted; otherwise the
    // settings would be applied to a different recording.
    if (!current || assetId !== current || !isObject(settings)) throw failure('remote_sound_changed');
    return transferred(await auditionAudioAdjustment(scope, node.id, current, settings));
  },
  async 'audio-candidate-save'({ scope, payload }, node) {
    // Comes first, so a candidate based on an outdated sound is refused before its data is looked
    // at or decoded.
    requireBasis(payload, node);
    const { candidate, base64 } = payload;
    const { id, duration, label } = objectOf(candidate);
    const isSound =
      CANDIDATE_ID.test(textOf(id)) &&
      isFiniteNumber(duration) &&
      duration > 0 &&
      typeof label === 'string' &&
      typeof base64 === 'string';
    if (!isSound) throw failure('remote_candidate_invalid');
    const { provenance } = objectOf(candidate);
    // The later keys win over the spread. A candidate that arrives with its own changedOnPhoneAt
    // still gets the time of this machine, and its blob is the one decoded here.
    const sound = {
      ...objectOf(candidate),
      provenance: objectOf(provenance),
      blob: blobFromBase64(base64),
      changedOnPhoneAt: Date.now(),
    };
    await saveAudioCandidate(scope, node, sound as unknown as AudioCandidate);
  },
  async 'sound-effect-save'({ scope, payload }, node) {
    requireBasis(payload, node);
    // Splits off the range so that the remaining levels can be tested with it. The number test
    // runs first, which is what makes the two casts below hold. A range from 0.5 to 2 passes; one
    // from 2 to 2 is empty and is refused.
    const { start, end, ...levels } = objectOf(payload.edit);
    const isSound =
      [start, end, levels.gain, levels.fadeIn, levels.fadeOut].every(isFiniteNumber) &&
      (start as number) >= 0 &&
      (end as number) > (start as number);
    if (!isSound) throw failure('remote_effect_edit_invalid');
    const sample = decodeSoundEffectSample(payload.sample);
    const edit = payload.edit as unknown as SoundEffectEdit;
    await saveSoundEffectSample(scope, node, sample, edit, Date.now());
  },
};

/**
 * Tries the actions that need no card first, then demands an audio card for the rest. A card of
 * another kind fails just as a missing one does.
 */
export async function executeDesktopAudioNodeAction(
  command: RemoteNodeActionCommand,
  node?: CanvasNode,
): Promise<unknown> {
  // A command without a canvas id is taken to mean the canvas that shares the project's id.
  const { action, projectId, canvasId = projectId, payload = {} } = command;
  const asked = { scope: { projectId, canvasId }, payload };
  // Looks at own keys only; a plain index would also find inherited names such as toString.
  const free = Object.hasOwn(WITHOUT_NODE, action) ? WITHOUT_NODE[action] : undefined;
  if (free) return free(asked, node);
  if (!node || mediaKindOfNode(node) !== 'audio') throw failure('remote_sound_node_missing');
  const own = Object.hasOwn(OF_NODE, action) ? OF_NODE[action] : undefined;
  if (!own) throw new Error('REMOTE_AUDIO_NODE_ACTION_UNSUPPORTED');
  return own(asked, node);
}

/**
 * Compares the sound the phone started from with the one on the card now. No sound on either side
 * counts as equal, so a first recording can be saved; a card that has gained a sound since then no
 * longer matches a basis of null.
 */
function requireBasis({ basisAssetId }: JsonObject, node: CanvasNode): void {
  if ((dataOf(node).assetId || null) !== (basisAssetId ?? null)) throw failure('remote_sound_changed');
}

/**
 * A Blob does not survive JSON, so its bytes travel as base64 with the type beside them.
 */
const transferred = async (sound: Blob) => ({ base64: await toBase64(sound), mimeType: sound.type });
