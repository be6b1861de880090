// The voice and the music of a recording, each as a sound of its own.
import { textOf } from '../../../config/contracts/json-values.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';

export async function planVoiceIsolation(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, signal, runtimes, place } = run;
  const { audioStemSeparator } = runtimes;
  if (!audioStemSeparator) throw new Error('AUDIO_STEM_RUNTIME_UNAVAILABLE');
  // An empty id adds no `modelId` key to the call below, so the separator sees none rather than an
  // empty text.
  const modelId = textOf(settings.modelId);
  const stems = await audioStemSeparator.separate({
    source: source.file,
    outputDir: place(''),
    segmentSize: settings.segmentSize,
    signal,
    ...(modelId && { modelId }),
    onProgress: (percent) => run.progress('processing', percent),
  });
  // One plan for each stem, in the separator's order. The role becomes the suffix that tells them
  // apart, and provenance is added only where a stem names its model.
  return stems.map(({ role, path, modelId: id, modelSha256 }) => ({
    kind: 'audio',
    mimeType: 'audio/wav',
    extension: '.wav',
    output: path,
    suffix: role,
    prepared: true,
    ...(id && { provenance: { stemModel: { id, sha256: modelSha256 } } }),
  }));
}
