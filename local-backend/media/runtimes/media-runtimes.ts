// The models of this machine that change pictures, sounds and videos. Putting them together starts nothing and reads no
// model. To add one: its file beside this one, a member here, and whoever needs it takes it from the run of an action.
import type { ApplicationResourceLayout } from '../../runtime/application-resources.ts';
import { createSeeThroughLayerRuntime, type SeeThroughOptions } from '../layers/see-through.ts';
import { createDrawingAnimationRuntime, type DrawingRenderer } from './films/drawing-animation.ts';
import { createVideoTrackingRuntime, type VideoTracker } from './films/video-tracking.ts';
import { createImageElementLayersRuntime } from './images/element-layers.ts';
import { createImageForegroundRuntime, type ImageForegroundRuntime } from './images/foreground-runtime.ts';
import { createImageProcessingRuntime, type ImageProcessor } from './images/image-processing.ts';
import { createObjectAlphaMatteRuntime } from './images/object-matte.ts';
import {
  createImageOperationBackends,
  type ImageOperationBackendOptions,
} from './images/operation-backends.ts';
import { createPhotoshopMaskRuntime, type PhotoshopMaskOptions } from './images/photoshop-mask.ts';
import { type AudioTranscriber, createBundledAudioTranscriber } from './speech/bundled-transcriber.ts';
import type { GetModelIndex, ModelFileIndex } from './speech/custom-models.ts';
import { type AudioStemSeparator, createAudioStemSeparationRuntime } from './stems/stem-separation.ts';
import { createVideoSuperResolutionRuntime, type VideoSuperResolver } from './upscaler/super-resolution.ts';
import { createVideoSubtitleRuntime, type VideoSubtitleRuntime } from './whisper-subtitles.ts';

export interface MediaRuntimes {
  /** For subtitles in the language of a video. */
  readonly subtitleTranscriber?: VideoSubtitleRuntime;
  /** For recordings, and for whoever chooses a recogniser. */
  readonly audioTranscriber?: AudioTranscriber;
  /** Parts voices from music. */
  readonly audioStemSeparator?: AudioStemSeparator;
  /** Draws the films of drawings. */
  readonly drawingRenderer?: DrawingRenderer;
  /** Follows things through videos. */
  readonly videoTracker?: VideoTracker;
  /** Enlarges videos. */
  readonly videoSuperResolver?: VideoSuperResolver;
  /** Cuts out, mends and composes pictures. */
  readonly imageProcessor?: ImageProcessor;
  /** Prepares the pictures from which ComfyUI makes 3D shapes. */
  readonly foregroundRuntime?: ImageForegroundRuntime;
}

export interface MediaRuntimeOptions
  extends Pick<ImageOperationBackendOptions, 'getModelProductConfiguration'>,
    Required<Pick<PhotoshopMaskOptions, 'hostApplications'>>,
    Required<Pick<SeeThroughOptions, 'getManagedRootCandidates'>> {
  getManagedRoot(): string | undefined;
  getModelIndex: GetModelIndex;
}

export function createMediaRuntimes(
  layout: Pick<
    ApplicationResourceLayout,
    'resourceRoot' | 'workerRoot' | 'modelRoot' | 'toolRoot' | 'configRoot' | 'pythonRoot'
  >,
  { getModelIndex, hostApplications, getManagedRootCandidates, ...given }: MediaRuntimeOptions,
) {
  const { resourceRoot, workerRoot, modelRoot, toolRoot, configRoot, pythonRoot } = layout;
  const { getManagedRoot } = given;
  const folders = { resourceRoot, workerRoot, modelRoot, toolRoot, getManagedRoot };
  const subtitleTranscriber = createVideoSubtitleRuntime({ ...folders, configRoot });
  const models = { ...folders, ...given };
  const operationBackends = createImageOperationBackends({
    ...models,
    configRoot,
    getModelIndex,
    adapters: [
      ['photoshop-com-mask', createPhotoshopMaskRuntime({ ...folders, hostApplications })],
      ['object-alpha-matte', createObjectAlphaMatteRuntime(models)],
      ['image-element-layers', createImageElementLayersRuntime(models)],
      ['see-through', createSeeThroughLayerRuntime({ ...folders, configRoot, getManagedRootCandidates })],
    ],
  });
  return Object.freeze({
    subtitleTranscriber,
    audioTranscriber: createBundledAudioTranscriber({
      resourceRoot,
      workerRoot,
      getModelIndex,
      legacy: subtitleTranscriber,
    }),
    audioStemSeparator: createAudioStemSeparationRuntime({ ...folders, getModelIndex }),
    drawingRenderer: createDrawingAnimationRuntime({ ...folders, configRoot, pythonRoot }),
    videoSuperResolver: createVideoSuperResolutionRuntime({ ...folders, configRoot }),
    videoTracker: createVideoTrackingRuntime({ ...folders, configRoot }),
    imageProcessor: createImageProcessingRuntime({ ...folders, configRoot, operationBackends }),
    foregroundRuntime: createImageForegroundRuntime({ ...folders, getModelIndex }),
  } satisfies MediaRuntimes);
}

/** What a person can choose among for sounds. */
export async function readAudioToolModels(
  { audioTranscriber, audioStemSeparator }: Required<MediaRuntimes>,
  index: ModelFileIndex,
) {
  const [recognizers, stemModels] = await Promise.all([
    audioTranscriber.recognizers(index),
    audioStemSeparator.listModels(index),
  ]);
  return { recognizers, stemModels };
}
