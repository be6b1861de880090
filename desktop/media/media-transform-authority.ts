// The host's own service for changing pictures, sounds and films: what a page asks for runs here, and goes on when the
// server is started anew.
import { createMediaProbeService } from '../../local-backend/assets/media-probe-service.ts';
import { configuredManagedRoot } from '../../local-backend/comfy/comfy-settings-files.ts';
import { discoverManagedRootCandidates } from '../../local-backend/comfy/settings/launch-settings.ts';
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import {
  createMediaRuntimes,
  type MediaRuntimeOptions,
} from '../../local-backend/media/runtimes/media-runtimes.ts';
import type { TransformRepository } from '../../local-backend/media/transform/media-action.ts';
import {
  createMediaTransformService,
  type MediaTransformService,
} from '../../local-backend/media/transform/media-transform-service.ts';
import { createVoiceLibraryRepository } from '../../local-backend/repositories/voices/voice-library-repository.ts';
import type { ApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import { hostMediaTools } from './host-media-tools.ts';

/**
 * The three picked members are handed on to the media runtimes untouched; the others say where
 * projects and tools are found.
 */
export interface MediaTransformAuthorityOptions
  extends Pick<MediaRuntimeOptions, 'getModelIndex' | 'getModelProductConfiguration' | 'hostApplications'> {
  projectStore: TransformRepository;
  /** The folder that directly holds the project folders. */
  projectRoot: string;
  resourceLayout: ApplicationResourceLayout;
  /**
   * Serves both the search for ffmpeg and ffprobe and the search for managed roots; process.env if
   * left out.
   */
  env?: NodeJS.ProcessEnv;
}

/**
 * Puts the transform service together for the host. Whatever option isn't named in the parameter
 * list ends up in models and so goes to createMediaRuntimes, also one that is added to the
 * interface later.
 */
export function createDesktopMediaTransformAuthority({
  projectStore,
  projectRoot,
  resourceLayout,
  env = process.env,
  ...models
}: MediaTransformAuthorityOptions): MediaTransformService {
  // Checks at run time what the types already demand, and refuses an empty projectRoot as well,
  // before any service is built on it.
  if (!projectStore || !projectRoot || !resourceLayout) {
    throw new Error('DESKTOP_MEDIA_TRANSFORM_AUTHORITY_REQUIRED');
  }
  // The candidates part ways here: those for ffprobe go to the media probe, those for ffmpeg to
  // the transform service.
  const { ffmpegCandidates, ffprobeCandidates } = hostMediaTools(resourceLayout, env);
  return createMediaTransformService({
    repository: projectStore,
    storage: createProjectFileStorage(undefined, { projectsRoot: projectRoot }),
    mediaProbe: createMediaProbeService({ candidates: ffprobeCandidates }),
    runtimes: createMediaRuntimes(resourceLayout, {
      ...models,
      // Passed as functions, so the managed roots are looked up when the runtimes ask and not
      // while the host starts.
      getManagedRoot: () => configuredManagedRoot(projectRoot),
      getManagedRootCandidates: () => discoverManagedRootCandidates(projectRoot, projectRoot, env),
    }),
    voiceLibrary: createVoiceLibraryRepository(projectRoot),
    ffmpegCandidates,
  });
}
