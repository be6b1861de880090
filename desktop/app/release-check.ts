// The run in which the application looks over its own build: what it is given for that.
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { objectOf } from '../../config/contracts/json-values.ts';
import { smallJsonOf } from '../../local-backend/files/path-facts.ts';
import { firstUsableBinary } from '../../local-backend/processes/media-binaries.ts';
import { isProcessAlive } from '../../local-backend/processes/process-alive.ts';
import { APPLICATION_FILES } from '../../local-backend/runtime/application-resources.ts';
import { hostMediaTools } from '../media/host-media-tools.ts';
import { type ReleaseSmokeOptions, runReleaseSmoke } from '../release/releaseSmoke.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import type { DesktopApplicationServices } from './application-services.ts';
import { phonePhotoFault } from './phone-photo-check.ts';
import { runRendererInteractionSmoke } from './rendererInteractionSmoke.ts';
import { runRendererSurfaceSmoke } from './rendererSurfaceSmoke.ts';
import { packagedRuntimePlans } from './runtime-status.ts';

const MAX_MANIFEST_BYTES = 64 * 1024;

/**
 * Clears away what earlier runs left, then starts the check without waiting for it. The caller
 * gets no result and no promise. What the check needs is mostly handed over as functions, so that
 * ports, files and programs are looked up when they are asked for and not now.
 */
export function checkRelease({
  app,
  services,
  ...options
}: Pick<ReleaseSmokeOptions, 'agentProviderSettings' | 'createWindow'> & {
  app: DesktopRuntime['app'];
  services: Required<DesktopApplicationServices>;
}): void {
  const { resourceRoot } = services.resourceLayout;
  // The parent of the projects folder is this run's own folder, and its siblings are those of
  // other runs.
  removeEarlierRuns(dirname(services.projectsRoot));
  void runReleaseSmoke({
    ...options,
    app,
    runtimeAuthority: services.runtimeAuthority,
    plans: () => packagedRuntimePlans(app),
    resolveMediaBinary(name) {
      const tools = hostMediaTools(services.resourceLayout);
      // The tools are keyed by name and suffix: for "ffmpeg" the list is ffmpegCandidates, and the
      // first usable entry wins.
      const found = firstUsableBinary(tools[`${name}Candidates`]);
      if (!found) throw new Error(`media_binary_unavailable:${name}`);
      return found;
    },
    getAgentBridgePort: () => services.agentBridgePort,
    readModelPolicy() {
      const manifest = smallJsonOf(join(resourceRoot, 'install-ownership-manifest.json'), MAX_MANIFEST_BYTES);
      // The cast checks nothing: the value is passed on as the manifest has it.
      return objectOf(manifest).modelPolicy as string | undefined;
    },
    missingFiles: () => APPLICATION_FILES.filter((name) => !existsSync(join(resourceRoot, name))),
    interact: runRendererInteractionSmoke,
    visit: runRendererSurfaceSmoke,
    phonePhotoFault,
  });
}

/**
 * Folders of runs are named by process id. One named 4242 is deleted when no process 4242 is
 * alive, and the run's own folder is kept without asking. Because of the recursive deletion, the
 * parent must hold nothing but such folders.
 */
function removeEarlierRuns(own: string): void {
  const folder = dirname(own);
  for (const name of readdirSync(folder)) {
    const isOver = name !== basename(own) && !isProcessAlive(Number(name));
    if (isOver) rmSync(join(folder, name), { recursive: true, force: true });
  }
}
