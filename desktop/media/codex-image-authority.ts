// The host's own pictures by the Codex tool: what a page asks for here goes on when the server is started anew.
import { join } from 'node:path';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import {
  type CodexImageCliPlaces,
  resolveCodexImageCli,
} from '../../local-backend/agents/codex-images/image-capabilities.ts';
import {
  type CodexImageCollaborators,
  type CodexImageGenerationService,
  createCodexImageGenerationService,
} from '../../local-backend/agents/codex-images/image-generation-service.ts';
import { createMediaProbeService } from '../../local-backend/assets/media-probe-service.ts';
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import type { ApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import type { IpcRegistry } from '../runtime/desktop-runtime.ts';
import { hostMediaTools } from './host-media-tools.ts';

export interface CodexImageAuthorityOptions {
  projectStore: CodexImageCollaborators['repository'];
  /** The folder that directly holds the project folders. */
  projectRoot: string;
  resourceLayout: ApplicationResourceLayout;
  providerSettings: CodexImageCliPlaces['providerSettings'];
  env?: NodeJS.ProcessEnv;
}

export function createDesktopCodexImageAuthority({
  projectStore,
  projectRoot,
  resourceLayout,
  providerSettings,
  env = process.env,
}: CodexImageAuthorityOptions): CodexImageGenerationService {
  // The same env serves the search for the media tools here and resolveCodexImageCli below, so a
  // caller that hands in its own changes both together.
  const { ffmpegCandidates, ffprobeCandidates } = hostMediaTools(resourceLayout, env);
  const configPath = join(resourceLayout.configRoot, 'agent-providers.json');
  // Only the ffprobe candidates go into the probe service; the ffmpeg candidates go to the image
  // service itself.
  return createCodexImageGenerationService({
    repository: projectStore,
    storage: createProjectFileStorage(undefined, { projectsRoot: projectRoot }),
    mediaProbe: createMediaProbeService({ candidates: ffprobeCandidates }),
    ffmpegCandidates,
    // A callback, so the CLI is looked up when the service asks for it and not while the authority
    // is built. The path of the settings file is settled once, above.
    resolveCli: () => resolveCodexImageCli({ projectRoot, providerSettings, configPath, env }),
  });
}

/**
 * Builds one service and binds three channels to it. The same instance is returned, so the host
 * and the pages work on one and the same service.
 */
export function attachDesktopCodexImageAuthority({
  ipc,
  ...options
}: CodexImageAuthorityOptions & { ipc: Pick<IpcRegistry, 'handle'> }): CodexImageGenerationService {
  const authority = createDesktopCodexImageAuthority(options);
  // The payload goes on just as the page sent it, and the sender is not passed along: nothing here
  // ties a generation to the window that asked.
  ipc.handle(CHANNELS.codexImageGenerate, (_sender, payload) => authority.generate(payload));
  ipc.handle(CHANNELS.codexImageRecover, (_sender, payload) => authority.recover(payload));
  ipc.handle(CHANNELS.codexImageCatalog, () => authority.catalog());
  return authority;
}
