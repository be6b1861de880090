// To hear a voice before a whole text is spoken with it, to change one, and to keep one. The phone has the desktop do it.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isObject, objectOf, textOf, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { MediaTransformRequest } from '../../../config/contracts/media/media-transform.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { blobFromBase64, toBase64 } from '../../backend/binary-read.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { saveVoiceRecordingToLibrary } from '../../voices/library/voice-library.ts';
import { decodeAudioToWav, RECORDING_MAX_SECONDS } from '../../voices/recording.ts';
import { readFirst } from '../roads/read-first.ts';
import { prepareVoiceReferenceConditioning, type VoiceConditioning } from './voice-conditioning.ts';
import type { ConnectedReference } from './voice-reference-text.ts';

/**
 * Passed on unchanged, so callers of this module can turn a sound into WAV and know the longest
 * recording without importing the recording module themselves.
 */
export { decodeAudioToWav, RECORDING_MAX_SECONDS };

/**
 * Where a sound belongs. It is spread whole into the requests to the backend and the desktop, so a
 * field added here travels with them.
 */
export interface SoundContext {
  readonly projectId: string;
  readonly canvasId?: string;
}

/** A voice that speaks through a workflow of ComfyUI, at its node. */
export interface VoicePreviewWorkflow {
  readonly nodeId: string;
  readonly workflowId: string;
  readonly forPhone?: boolean;
}

/**
 * One more speaker for the same request. Its `data` names the voice, and `reference` the connected
 * sound to imitate where no voice is chosen.
 */
export interface ExtraVoice {
  readonly data: NodeData;
  readonly reference?: ConnectedReference;
}

/** `batch` marks one of many requests, so that the model stays loaded between them. */
export type SynthesizeVoice = (
  text: string,
  fields: NodeData,
  normalizeLoudness?: boolean,
  batch?: { id: string; last: boolean },
) => Promise<Blob>;

export const voiceSampleText = '你好，欢迎来到 Fabrio。今天我们来试试这段声音。';

const NO_SOUND = '未收到可试听的音频。';
const VOICES_NOT_APART = '请选择不同的参考录音，并确认每段音色可用。';
const ORIGIN = { x: 0, y: 0 };

/**
 * Accepts any value, because answers of the desktop and of the backend come in untyped. A missing
 * or empty `base64` becomes the error that the user reads, so no caller gets a Blob without sound.
 */
export function blobFromPreview(preview: unknown): Blob {
  const { base64, mimeType } = objectOf(preview);
  if (!textOf(base64)) throw new Error(NO_SOUND);
  return blobFromBase64(textOf(base64), textOf(mimeType));
}

/**
 * Takes one of three roads: the desktop where it can be asked, then a ComfyUI workflow, then a
 * local model. The last one prepares the voice and speaks in one go; use `prepareLocalVoiceSample`
 * to speak several texts without preparing the voice again.
 */
export async function synthesizeVoiceSample(
  context: SoundContext,
  modelId: string,
  text: string,
  data: NodeData,
  connectedReference?: ConnectedReference,
  workflow?: VoicePreviewWorkflow,
): Promise<Blob> {
  const { offers, remoteDesktopNodeAction: askDesktop } = getLocalBackend(context);
  // Must come before the check for a workflow: a phone hands the workflow over in the payload and
  // lets the desktop choose between the other two roads.
  if (offers('remoteDesktopNodeAction')) {
    const payload = { modelId, prompt: text, data, connectedReference, workflow };
    const nodeId = workflow?.nodeId;
    return blobFromPreview(await askDesktop({ ...context, nodeId, action: 'voice-audition', payload }));
  }
  if (workflow) return sampleOfWorkflow(context, modelId, text, data, connectedReference, workflow);
  return (await prepareLocalVoiceSample(context, modelId, data, connectedReference))(text, data);
}

/**
 * Runs a real generation at a node that exists only in memory. An earlier `generationFailure` is
 * taken out of the data, so that it doesn't travel into the new attempt.
 */
async function sampleOfWorkflow(
  context: SoundContext,
  modelId: string,
  text: string,
  { generationFailure: _, ...data }: NodeData,
  reference: ConnectedReference | undefined,
  { nodeId, workflowId, forPhone }: VoicePreviewWorkflow,
): Promise<Blob> {
  // The text stands in both `text` and `prompt`, and the connected sound becomes an input with the
  // role of a reference. These come after the spread of `data`, so they win over what the node
  // held before.
  const node: CanvasNode = {
    id: nodeId,
    type: 'audio',
    position: ORIGIN,
    size: { width: 0, height: 0 },
    data: {
      ...data,
      text,
      prompt: text,
      operation: 'generate',
      ...(reference && { connectedInputAssets: [{ ...reference, kind: 'audio', role: 'reference' }] }),
    },
  };
  // Loaded only once a workflow is to be heard; the other two roads do without the generation
  // module.
  const { executeMediaGeneration } = await import('../media-generation.ts');
  const { preview } = await executeMediaGeneration({
    ...context,
    node,
    kind: 'audio',
    operation: 'generate',
    sourceNodeId: nodeId,
    workflowVoicePreview: true,
    ...(forPhone && { forPhone }),
    route: { source: 'local', providerId: 'comfyui', modelId, workflowId },
  });
  return blobFromPreview(preview);
}

/** Checks every voice once; what it answers then speaks as often as one likes. */
export async function prepareLocalVoiceSample(
  context: SoundContext,
  modelId: string,
  data: NodeData,
  connectedReference?: ConnectedReference,
  extraVoices: readonly ExtraVoice[] = [],
): Promise<SynthesizeVoice> {
  // The checks run from cheap to costly: first whether the backend can generate at all, then
  // whether two paths are equal, and only then the preparation, which may import recordings into
  // the project.
  const backend = getLocalBackend(context);
  const { offers, modelAdapterGenerate } = backend;
  if (!offers('modelAdapterGenerate')) throw failure('voice_preview_unavailable');
  const { projectId, canvasId } = context;
  // The main voice stands first, and the order is kept from here on: `voices[0]`, the conditioning
  // and the texts rely on it.
  const all = [{ data, reference: connectedReference }, ...extraVoices];
  // Each import of a recording gets an id of its own: that two voices are one recording, their paths tell.
  const paths = all.flatMap((voice) => voice.data.speakerVoicePath || []);
  // Voices without a path are left out of the count. Two voices with the path `a.wav` give a list
  // of 2 and a set of 1, so this throws before anything is imported.
  if (new Set(paths).size < paths.length) throw new Error(VOICES_NOT_APART);
  const voices: (VoiceConditioning | undefined)[] = [];
  // One after the other, so that the imports into the same project don't run at the same time and
  // results stay in the order of the speakers.
  for (const voice of all) {
    const spoken = { ...voice.data, operation: 'generate' };
    const options = { connectedReference: voice.reference, canvasId };
    voices.push(
      await prepareVoiceReferenceConditioning(
        backend,
        projectId,
        modelId,
        spoken,
        ORIGIN,
        undefined,
        options,
      ),
    );
  }
  const conditioning = voices.flatMap((voice) => voice?.conditioning ?? []);
  const texts = voices.map((voice) => voice?.voiceText);
  // With several speakers each one needs exactly one recording. A voice of the model itself gives
  // no conditioning and a voice pack gives a path instead, so both are turned away here. Two
  // connected references to the same asset have no paths to compare, and are caught by their asset
  // ids.
  if (extraVoices.length > 0) {
    const areApart =
      voices.every((voice) => voice?.conditioning?.length === 1) &&
      new Set(conditioning.map(({ assetId }) => assetId)).size === conditioning.length;
    if (!areApart) throw new Error(VOICES_NOT_APART);
    // Words are needed for all speakers or for none. With the texts `['Hello', undefined]` some
    // are there but not every one, so it fails; `[undefined, undefined]` passes and sends no
    // texts.
    if (texts.some(Boolean) && !texts.every(Boolean)) throw failure('voice_recordings_unheard');
  }
  // A single voice sends `voiceText`, several send the list `voiceTexts`, whose positions match
  // those in `conditioning`.
  const spokenTexts =
    extraVoices.length > 0
      ? { voiceTexts: texts.every(Boolean) ? texts : undefined }
      : { voiceText: texts[0] };

  // The voices are fixed by the closure: from `fields` come speed, pitch, duration, emotion,
  // controls and the adjustment, while a changed `speakerVoice` or path in it has no effect. To
  // speak with another voice, prepare again.
  return async (text, fields, normalizeLoudness = false, batch) => {
    const { speed, pitch, duration, emotion, audioControls: controls, voiceAdjustment } = fields;
    // `batch` goes along only together with `normalizeLoudness`; without it the request carries
    // neither of the two.
    const request = {
      ...context,
      modelId,
      preview: true,
      operation: 'generate',
      voiceAdjustment,
      ...(normalizeLoudness && { normalizeDialogueLoudness: true, audioBatch: batch }),
      input: withoutAbsent({
        prompt: text,
        conditioning: conditioning.length > 0 ? conditioning : undefined,
        voicePath: voices[0]?.voicePath,
        voice: data.speakerVoice || undefined,
        ...spokenTexts,
        speed,
        pitch,
        duration,
        emotion,
        controls,
      }),
    };
    // `readFirst` supplies the `readCode`, which has to be part of the request, so the request is
    // put together anew inside the callback.
    const answer = objectOf(
      await readFirst((readCode) => modelAdapterGenerate(withoutAbsent({ ...request, readCode }))),
    );
    // The sound may lie in `preview` or directly in the answer; both forms are read the same way
    // from here on.
    const preview = isObject(answer.preview) ? answer.preview : answer;
    // An answer without `ok` still counts if it carries a sound. One that gives a message or an
    // error is passed on as that failure, and an empty one without either becomes the general
    // message about no sound.
    if (answer.ok === false || !textOf(preview.base64)) {
      throw textOf(answer.message) || answer.error ? failureAsError(answer) : new Error(NO_SOUND);
    }
    return blobFromPreview(preview);
  };
}

/**
 * Makes an Error that keeps `code` and `values`, so callers can still tell failures apart. The
 * text is the first there is of the message, `values.text` and the code, and is also put back into
 * `values`.
 */
function failureAsError(answer: Record<string, unknown>): Error {
  const { code, values } = failureOf(answer);
  const text = textOf(answer.message) || textOf(values.text) || code;
  return Object.assign(new Error(text), { code: textOf(answer.code) || code, values: { ...values, text } });
}

/**
 * Lets one hear changed settings on a sound that the project already has. Like the samples, it
 * asks the desktop first and otherwise needs `mediaTransform` here.
 */
export async function auditionAudioAdjustment(
  context: SoundContext,
  nodeId: string,
  assetId: string,
  settings: Record<string, unknown>,
): Promise<Blob> {
  const { offers, remoteDesktopNodeAction: askDesktop, mediaTransform } = getLocalBackend(context);
  if (offers('remoteDesktopNodeAction')) {
    const payload = { assetId, settings };
    return blobFromPreview(await askDesktop({ ...context, nodeId, action: 'voice-adjustment', payload }));
  }
  if (!offers('mediaTransform')) throw failure('voice_adjustment_preview_unavailable');
  const request: MediaTransformRequest = {
    ...context,
    sourceNodeId: nodeId,
    assetId,
    actionId: 'audio.voice-adjust',
    settings,
    preview: true,
  };
  return blobFromPreview(objectOf(await mediaTransform(request)).preview);
}

/**
 * Through the desktop the sound goes as it is, and the desktop saves it. Here it is decoded to WAV
 * first, since the library is given the bytes of a WAV recording.
 */
export async function saveDesignedVoice(
  projectId: string,
  sound: Blob,
  name: string,
  canvasId?: string,
): Promise<VoiceLibraryEntry> {
  const { offers, remoteDesktopNodeAction: askDesktop } = getLocalBackend();
  if (offers('remoteDesktopNodeAction')) {
    const payload = { base64: await toBase64(sound), name };
    const scope = { projectId, ...(canvasId && { canvasId }) };
    return (await askDesktop({ ...scope, action: 'voice-library-save', payload })) as VoiceLibraryEntry;
  }
  const dataBase64 = await toBase64((await decodeAudioToWav(sound)).blob);
  return (await saveVoiceRecordingToLibrary({ projectId, dataBase64, referenceText: '', name })).entry;
}

/**
 * For a voice that is already an asset of the project. The type is checked before saving, so an
 * image or a video never reaches the decoder or the desktop as a voice.
 */
export async function saveDesignedVoiceAsset(
  context: SoundContext,
  assetId: string,
  name: string,
): Promise<VoiceLibraryEntry> {
  const { projectId, canvasId } = context;
  const content = objectOf(await getLocalBackend(context).projectReadAssetBytes({ projectId, assetId }));
  if (!textOf(content.mimeType).startsWith('audio/'))
    throw new Error('VOICE_REFERENCE_SOURCE_AUDIO_REQUIRED');
  return saveDesignedVoice(projectId, blobFromPreview(content), name, canvasId);
}

/** Has the model loaded while one still writes. Nobody has asked for it, so nobody hears of a failure. */
export function prepareSelectedSpeech(context: SoundContext, modelId: string): void {
  getLocalBackend(context)
    .modelAdapterPreflight({ modelId, prepareSpeech: true })
    .catch(() => {});
}
