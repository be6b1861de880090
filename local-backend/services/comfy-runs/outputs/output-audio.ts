// The sound of a run as people hear it: its voice adjusted, or a short taste of it that is stored nowhere.

import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { ComfyRunOutput, ComfyRunReceipt } from '../../../../config/contracts/comfy/comfy-run.ts';
import { audioVoiceAdjustment } from '../../../../config/contracts/media/voice-adjustment.ts';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import type { StagedOutput } from '../../../media/local-edits/local-edit.ts';
import { withVoiceAdjustmentFile } from '../../../media/recipes/speech-output.ts';
import {
  SOUND_EFFECT_PREVIEW_MAX_BYTES,
  SPEECH_PREVIEW_MAX_BYTES,
  type SpeechPreview,
  speechPreviewBytes,
} from '../../../media/recipes/speech-preview.ts';
import type { OutputEdit } from './settled-output.ts';

/**
 * `maxBytes` is the caller's limit for this one download; the staged file that comes back is the
 * caller's to remove.
 */
type Download = (run: ComfyRunReceipt, output: ComfyRunOutput, maxBytes: number) => Promise<StagedOutput>;

/**
 * Needs exactly one sound among the outputs. Other media beside it don't matter, but two sounds
 * are refused, since nothing tells which one is meant.
 */
export async function previewSound(
  run: ComfyRunReceipt,
  download: Download,
  fileStorage: ProjectFileStorage,
): Promise<SpeechPreview> {
  const [output, ...others] = run.outputs.filter(({ mediaType }) => mediaType === 'audio');
  if (!output || others.length > 0) throw new Error('AUDIO_WORKFLOW_PREVIEW_OUTPUT_INVALID');
  const isEffect = run.audioPreview === 'sound-effect';
  const maxBytes = isEffect ? SOUND_EFFECT_PREVIEW_MAX_BYTES : SPEECH_PREVIEW_MAX_BYTES;
  const staged = await download(run, output, maxBytes);
  try {
    // The `await` matters: without it, `finally` would remove the staged file while the adjustment
    // still reads it.
    return await withVoiceAdjustmentFile(staged.absolutePath, run.voiceAdjustment, async (file) => {
      // The limit held for the download, but an adjusted file can be larger than the one it was
      // made from, so it is measured again before it is read into memory.
      if ((await stat(file)).size > maxBytes) throw new Error('AUDIO_VOICE_PREVIEW_WAV_INVALID');
      return speechPreviewBytes(await readFile(file), maxBytes);
    });
  } finally {
    fileStorage.removeStaging(run.projectId, staged.path);
  }
}

/**
 * Stages the adjusted sound as a file of its own. The raw one isn't removed here; its digest goes
 * along as `rawOutputSha256`, so the result can be traced back to what the run made.
 */
export function adjustVoice(
  { projectId, voiceAdjustment }: ComfyRunReceipt,
  { filename }: ComfyRunOutput,
  staged: StagedOutput,
  fileStorage: ProjectFileStorage,
): Promise<OutputEdit> {
  // Only the extension changes, to suit the adjusted file: `take.mp3` becomes `take.wav`.
  const name = `${basename(filename, extname(filename))}.wav`;
  // The adjusted file is staged inside the callback, and awaited there, because it is only lent
  // for that long.
  return withVoiceAdjustmentFile(staged.absolutePath, voiceAdjustment, async (file) => ({
    staged: await fileStorage.stageStream(projectId, name, createReadStream(file)),
    mimeType: 'audio/wav',
    voiceAdjustment: audioVoiceAdjustment(voiceAdjustment),
    rawOutputSha256: staged.sha256,
  }));
}
