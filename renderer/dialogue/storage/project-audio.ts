/*
 * Loads a sound of the project and makes a take of it, once its size and media type are accepted.
 * The accepted bytes are then measured for their duration and hashed for the key.
 */
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  AUDIO_DIALOGUE_MAX_WAV_BYTES,
  AUDIO_DIALOGUE_SAMPLE_RATE,
} from '../../../config/contracts/media/audio-dialogue.ts';
import { sha256BytesHex } from '../../../config/contracts/values/sha256.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import type { DialogueScope, DialogueTake } from '../draft/dialogue-take.ts';
import { soundDurationMs } from '../speech/wav-duration.ts';

const UNSUPPORTED = '项目音频格式或大小超出配音工作区支持范围。';
const TOO_LARGE = ['PROJECT_ASSET_SIZE_LIMIT', 'PROJECT_ASSET_SIZE_INVALID'];

/** Any sound of the project, as a take that can be heard in a dialogue. */
export async function readProjectAudioTake(scope: DialogueScope, assetId: string): Promise<DialogueTake> {
  const { projectId } = scope;
  if (!getLocalBackend(scope).offers('projectReadAssetBytes')) throw failure('dialogue_sounds_unreadable');
  const request = { projectId, assetKey: assetId, maxBytes: AUDIO_DIALOGUE_MAX_WAV_BYTES };
  // Only the size codes become the message for unsupported audio; other errors go on unchanged.
  const blob = await readProjectAssetBlob(request).catch((error: unknown) => {
    throw TOO_LARGE.includes(failureOf(error).code) ? new Error(UNSUPPORTED) : error;
  });
  // An empty file is refused, while one of exactly the maximum size still fits.
  const fits = blob.size > 0 && blob.size <= AUDIO_DIALOGUE_MAX_WAV_BYTES;
  if (!fits || !blob.type.startsWith('audio/')) throw new Error(UNSUPPORTED);
  const durationMs = await soundDurationMs(blob, AUDIO_DIALOGUE_SAMPLE_RATE, '无法读取项目音频的时长。');
  // This key stands for the bytes, not for a line's words, so `restorePersistedTakes` puts the
  // line's key in its place.
  const key = await sha256BytesHex(new Uint8Array(await blob.arrayBuffer()));
  return { key, blob, durationMs, sourceAssetId: assetId };
}
