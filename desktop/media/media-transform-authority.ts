// The host's own service for changing pictures, sounds and films: what a page asks for runs here, and goes on when the
// server is started anew.
import { join } from 'node:path';
import { configuredManagedRoot } from '../../local-backend/comfy/comfy-settings-files.ts';
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import { createMediaProbeService } from '../../local-backend/media/probe/media-probe-service.ts';
import {
  createMediaRuntimes,
  type MediaRuntimeOptions,
} from '../../local-backend/media/runtimes/media-runtimes.ts';
import {
  binaryFileName,
  resolveMediaBinaryCandidates,
} from '../../local-backend/media/tools/media-binaries.ts';
import type { TransformRepository } from '../../local-backend/media/transform/media-action.ts';
import {
  createMediaTransformService,
  type MediaTransformService,
} from '../../local-backend/media/transform/media-transform-service.ts';
import { createVoiceLibraryRepository } from '../../local-backend/repositories/voices/voice-library-repository.ts';
import type { ApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';

export interface MediaTransformAuthorityOptions
  extends Pick<MediaRuntimeOptions, 'getModelIndex' | 'getModelProductConfiguration'> {
  projectStore: TransformRepository;
  /** The folder that directly holds the project folders. */
  projectRoot: string;
  resourceLayout: ApplicationResourceLayout;
  env?: NodeJS.ProcessEnv;
}

export function createDesktopMediaTransformAuthority({
  projectStore,
  projectRoot,
  resourceLayout,
  env = process.env,
  ...models
}: MediaTransformAuthorityOptions): MediaTransformService {
  if (!projectStore || !projectRoot || !resourceLayout) {
    throw new Error('DESKTOP_MEDIA_TRANSFORM_AUTHORITY_REQUIRED');
  }
  const { resourceRoot } = resourceLayout;
  const bundled = (name: string) => join(resourceRoot, 'ffmpeg', binaryFileName(name));
  const tools = {
    ...{ projectRoot, resourcesRoot: resourceRoot },
    env: {
      ...env,
      QUILLION_FFMPEG: env.QUILLION_FFMPEG || bundled('ffmpeg'),
      QUILLION_FFPROBE: env.QUILLION_FFPROBE || bundled('ffprobe'),
    },
  };
  return createMediaTransformService({
    repository: projectStore,
    storage: createProjectFileStorage(undefined, { projectsRoot: projectRoot }),
    mediaProbe: createMediaProbeService({ candidates: resolveMediaBinaryCandidates('ffprobe', tools) }),
    runtimes: createMediaRuntimes(resourceLayout, {
      ...models,
      getManagedRoot: () => configuredManagedRoot(projectRoot),
    }),
    voiceLibrary: createVoiceLibraryRepository(projectRoot),
    ffmpegCandidates: resolveMediaBinaryCandidates('ffmpeg', tools),
  });
}
