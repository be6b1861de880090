// Where the host's own services find ffmpeg and ffprobe: what the environment names, else those in its resource folder.
import { join } from 'node:path';
import {
  binaryFileName,
  resolveMediaBinaryCandidates,
} from '../../local-backend/processes/media-binaries.ts';
import type { ApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';

export function hostMediaTools(
  { resourceRoot }: Pick<ApplicationResourceLayout, 'resourceRoot'>,
  env: NodeJS.ProcessEnv = process.env,
) {
  const bundled = (name: string) => join(resourceRoot, 'ffmpeg', binaryFileName(name));
  const tools = {
    resourcesRoot: resourceRoot,
    env: {
      ...env,
      QUILLION_FFMPEG: env.QUILLION_FFMPEG || bundled('ffmpeg'),
      QUILLION_FFPROBE: env.QUILLION_FFPROBE || bundled('ffprobe'),
    },
  };
  return {
    ffmpegCandidates: resolveMediaBinaryCandidates('ffmpeg', tools),
    ffprobeCandidates: resolveMediaBinaryCandidates('ffprobe', tools),
  };
}
