// Enlarges a video with a model: the one on this machine.
import { dirname } from 'node:path';
import { pick } from '../../../config/contracts/json-values.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';

/**
 * The settings handed on to the upscaler by name; a new one reaches it only when it is added here.
 */
const SETTINGS = ['resolution', 'tileSize', 'threadCounts', 'runtimeRoot', 'gpuId'];

export async function planVideoUpscale(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, signal, place, progress, runtimes } = run;
  // Checked before the runtime, so another engine gives the model error even where no resolver is
  // installed.
  if (settings.processingEngine !== 'local-vulkan') {
    throw new Error('VIDEO_SUPER_RESOLUTION_NODE_MODEL_REQUIRED');
  }
  if (!runtimes.videoSuperResolver) throw new Error('VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE');
  const output = place('video.mp4');
  // The picked settings are spread first, so the fields below win over a setting of the same name.
  await runtimes.videoSuperResolver.enhance({
    ...pick(settings, SETTINGS),
    source: source.file,
    output,
    workDir: dirname(output),
    signal,
    onProgress: (percent) => progress('processing', percent),
  });
  const suffix = 'super-resolution';
  return [{ kind: 'video', mimeType: 'video/mp4', extension: '.mp4', output, suffix, prepared: true }];
}
