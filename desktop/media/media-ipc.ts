// The channels for media of this machine. What the server does for pages is passed on by `app/forwarded-ipc.ts`.
import { readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CanvasWriteAnswer } from '../../config/contracts/asset-operations.ts';
import { requireProjectId } from '../../config/contracts/identifiers.ts';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { listOf, objectOf } from '../../config/contracts/json-values.ts';
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import type { ModelProductRegistrySnapshot } from '../../config/contracts/models/registry/registry-snapshot.ts';
import { COMPOSITION_RUNTIME_FILE } from '../../config/contracts/motion/composition-runtime.ts';
import { MOTION_PAGE_SCRIPT } from '../../config/contracts/motion/script-page.ts';
import { MEDIA, MEDIA_ROUTES } from '../../config/contracts/operations/media.ts';
import { modelCatalogPath } from '../../config/contracts/operations/model-catalog-path.ts';
import { MODELS } from '../../config/contracts/operations/models.ts';
import packageRegistry from '../../config/package-registry.json' with { type: 'json' };
import { createProjectFileStorage } from '../../local-backend/files/project-file-storage.ts';
import { createCaptionFonts } from '../../local-backend/media/timeline/caption-fonts.ts';
import type { WorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import type { ApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import { saidOver } from '../app/dialog-texts.ts';
import { answerOperation } from '../app/ipc/answer-operation.ts';
import { askServer } from '../app/server-process/ask-server.ts';
import type { AgentBridgeRequestAuthority } from '../app/server-process/server-requests.ts';
import type { DesktopRuntime, IpcRegistry, Sender } from '../runtime/desktop-runtime.ts';
import type { Network } from '../runtime/system/network.ts';
import { createMediaAnalysis } from './media-analysis.ts';
import { createMediaTools } from './media-tools.ts';
import {
  createDesktopMediaTransformAuthority,
  type MediaTransformAuthorityOptions,
} from './media-transform-authority.ts';
import { registerMotionScriptIpc } from './motion/motionScriptIpc.ts';
import { createPickedFiles } from './picked-files.ts';
import { inspectMediaReadabilityBatch, inspectProjectAssetReadabilityBatch } from './readability.ts';
import { renderMaster } from './render-master.ts';
import { renderTimeline } from './timeline/render-timeline.ts';

export interface DesktopMediaIpcCollaborators {
  /** The persistence-aware one: no new render begins while the application quits. */
  ipc: Pick<IpcRegistry, 'handle'>;
  runtime: Pick<DesktopRuntime, 'app' | 'dialogs'>;
  network: Pick<Network, 'fetch'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
  services: {
    readonly projectStore: WorkerProjectStoreManager;
    readonly projectsRoot: string;
    readonly resourceLayout: ApplicationResourceLayout;
  };
  hostApplications: MediaTransformAuthorityOptions['hostApplications'];
  /** Holds what films and pictures of the user's are left in. */
  documents: string;
}

/**
 * Shared by both dialogs, so a kind of film added here can be chosen as media and as an
 * attachment.
 */
const FILMS = ['mp4', 'mov', 'mkv', 'webm'];
const MEDIA_FILTER = {
  name: 'Media',
  extensions: [...FILMS, 'avi', 'mp3', 'wav', 'm4a', 'aac', 'flac', 'png', 'jpg', 'jpeg', 'webp'],
};
/**
 * Not simply a wider MEDIA_FILTER: it adds ogg, gif and several kinds of text, but has no avi, aac
 * or flac.
 */
const ATTACHMENT_FILTER = {
  name: 'Agent attachments',
  extensions: [
    ...FILMS,
    'mp3',
    'wav',
    'm4a',
    'ogg',
    'png',
    'jpg',
    'jpeg',
    'webp',
    'gif',
    'txt',
    'md',
    'json',
    'csv',
    'srt',
    'vtt',
    'pdf',
  ],
};
const MOST_ATTACHMENTS = 30;
/**
 * 64 MiB, which is 67,108,864 bytes, for each file and not for all of them together.
 */
const MAX_ATTACHMENT_BYTES = 64 * 1024 ** 2;

/**
 * Builds the media services once and ties each channel to one of them. They share one set of
 * tools, one list of own folders and one closing signal, so a change to any of these reaches
 * analysis and rendering alike. Call it once for a registry, since it also adds a listener for the
 * end of the application.
 */
export function registerDesktopMediaIpc(collaborators: DesktopMediaIpcCollaborators): void {
  const { ipc, runtime, network, requests, services, hostApplications, documents } = collaborators;
  const { projectStore, projectsRoot, resourceLayout } = services;
  const { resourceRoot } = resourceLayout;
  // One signal for all long work: it reaches the runs of ffmpeg and ffprobe through the tools, and
  // the motion channels directly.
  const closing = new AbortController();
  // The same list decides for the tools and for both readability checks, so that they agree on
  // which folders may lie on another server.
  const ownFolders = [projectsRoot, documents];
  const tools = createMediaTools({
    isPackaged: runtime.app.isPackaged,
    resourceRoot,
    ownFolders,
    signal: closing.signal,
  });
  const analysis = createMediaAnalysis(tools, join(documents, 'snapshots'));
  const { probeMedia } = analysis;
  // What both renderers need. The timeline also gets the fonts for its captions below.
  const rendering = { tools, probeMedia, exportFolder: join(documents, 'exports') };
  const fonts = createCaptionFonts(resourceRoot);
  // Has to be one object for all channels: pickFiles remembers the chosen files in it, and the
  // channel for reading bytes looks there.
  const picked = createPickedFiles();
  const transforms = createDesktopMediaTransformAuthority({
    projectStore,
    projectRoot: projectsRoot,
    resourceLayout,
    hostApplications,
    // The catalog is fetched from the server whenever this is called, so the transform service
    // holds no copy from the time of registration.
    getModelIndex: async () => {
      const catalog = await requests.invoke(modelCatalogPath(undefined, { indexOnly: true }));
      return listOf(objectOf(catalog).models) as object[];
    },
    getModelProductConfiguration: async () =>
      (await askServer(requests, MODELS.modelProductConfiguration)) as ModelProductRegistrySnapshot,
  });
  // The abort ends media runs that are still going. Nothing waits for dispose here, so the
  // listener returns at once.
  runtime.app.on('final-quit', () => {
    closing.abort();
    void transforms.dispose();
  });

  answerOperation(ipc, MEDIA.mediaTransform, (request) => transforms.transform(request));
  answerOperation(ipc, MEDIA.mediaTransformStart, transforms.start);
  answerOperation(ipc, MEDIA.mediaTransformStatus, transforms.status);
  answerOperation(ipc, MEDIA.mediaTransformCancel, transforms.cancel);

  ipc.handle(CHANNELS.probeMedia, (_sender, input) => probeMedia(input));
  answerOperation(ipc, MEDIA.analyzeSilences, analysis.analyzeSilences);
  answerOperation(ipc, MEDIA.captureFrame, analysis.captureMediaFrame);
  // The picture is drawn on this machine, but the server stores it. The page gets the server's
  // answer about the write, not the image; the ids and expectedRevision are passed on as they
  // came.
  answerOperation(ipc, MEDIA.renderWaveform, async (request) => {
    const { dataUrl } = await analysis.renderWaveform(request);
    const { projectId, assetId, expectedRevision, sourceNodeId, sourceMediaId, label } = request;
    const metadata = { sourceNodeId, sourceMediaId, label };
    const artifact = { projectId, assetId, dataUrl, metadata, expectedRevision };
    return (await askServer(requests, MEDIA_ROUTES.waveformWrite, artifact)) as CanvasWriteAnswer;
  });
  answerOperation(ipc, MEDIA.renderMaster, ({ inputs }) => renderMaster(rendering, inputs));
  answerOperation(ipc, MEDIA.renderTimeline, (request) => renderTimeline({ ...rendering, fonts }, request));

  // Reads a built script from the application's dist folder. It is only called through the
  // functions below, so a missing file shows when a script is wanted and doesn't stop the
  // registration.
  const built = (file: string) => readFileSync(join(runtime.app.path('app'), 'dist', file), 'utf8');
  registerMotionScriptIpc({
    ipc,
    projectStore,
    storage: createProjectFileStorage(undefined, { projectsRoot }),
    // A function instead of a path, because the tools look for the binary anew for each run.
    ffmpeg: () => tools.binary('ffmpeg'),
    pageScript: () => built(MOTION_PAGE_SCRIPT),
    compositionRuntime: () => built(COMPOSITION_RUNTIME_FILE),
    packages: {
      registry: process.env.FABRIO_PACKAGE_REGISTRY || packageRegistry.address,
      cache: join(runtime.app.path('userData'), 'motion-package-cache'),
      fetch: network.fetch,
    },
    closing: closing.signal,
  });

  ipc.handle(CHANNELS.mediaReadability, (_sender, inputs) =>
    inspectMediaReadabilityBatch(inputs, ownFolders),
  );
  ipc.handle(CHANNELS.projectMediaReadability, (_sender, payload) => {
    // The payload comes from a page and has no type that holds at run time, so it is taken apart
    // as an unknown object and the project id has to pass its own check.
    const { inputs, projectId } = objectOf(payload);
    return inspectProjectAssetReadabilityBatch(inputs, requireProjectId(projectId), {
      ownFolders,
      getAsset: projectStore.getAsset,
    });
  });

  // The page goes along with the path, as what was picked is remembered for the page that picked
  // it.
  ipc.handle(CHANNELS.readMediaBytes, ({ page }, path) => picked.read(page, path));

  // Opens the dialog for both selection channels. The optional check comes before remembering: if
  // it throws, the page gets the error, no paths, and none of the chosen files is remembered.
  async function pickFiles(
    { page, window }: Sender,
    title: Sentence,
    filter: typeof MEDIA_FILTER,
    check?: (paths: readonly string[]) => Promise<void>,
  ): Promise<string[]> {
    // Bound to the page before the dialog opens, and called with the paths only after they passed
    // the check.
    const remember = picked.rememberSelectedMedia(page);
    const paths = await runtime.dialogs.openFiles(window, {
      title: saidOver(window, title),
      multiple: true,
      filters: [filter],
    });
    await check?.(paths);
    await remember(paths);
    return paths;
  }
  ipc.handle(CHANNELS.selectMediaFiles, (sender) =>
    pickFiles(sender, ['选择媒体文件', 'Choose media files'], MEDIA_FILTER),
  );
  ipc.handle(CHANNELS.selectAgentAttachmentFiles, (sender) =>
    pickFiles(sender, ['选择附件', 'Choose attachments'], ATTACHMENT_FILTER, checkAttachments),
  );
}

/**
 * Refuses the whole choice as soon as one file doesn't fit. An empty choice passes.
 */
async function checkAttachments(paths: readonly string[]): Promise<void> {
  // Counted before any file is looked at: 30 are accepted, 31 are not.
  if (paths.length > MOST_ATTACHMENTS) throw new Error('REFERENCE_LIMIT_EXCEEDED');
  for (const path of paths) {
    const status = await stat(path);
    // Folders and empty files get the same error as files that are too large; a file of exactly 64
    // MiB still passes. If stat itself fails, its own error goes on to the caller.
    const isUsable = status.isFile() && status.size > 0 && status.size <= MAX_ATTACHMENT_BYTES;
    if (!isUsable) throw new Error('AGENT_ATTACHMENT_SIZE_INVALID');
  }
}
