// The tool that makes an avatar of a picture: a page in a window of its own, which gets the picture of one node and hands
// back an archive that is placed beside it.
import { randomUUID } from 'node:crypto';
import { access, mkdir, realpath, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { requireProjectId } from '../../../config/contracts/identifiers.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { isNonEmptyText, objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaTransformResult } from '../../../config/contracts/media/media-transform.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { createMediaProbeService } from '../../../local-backend/assets/media-probe-service.ts';
import { comparablePath } from '../../../local-backend/files/contained-path.ts';
import { createProjectFileStorage } from '../../../local-backend/files/project-file-storage.ts';
import { settlePreparedMediaBatch } from '../../../local-backend/media/settlement/settle-batch.ts';
import { showsPicture } from '../../../local-backend/media/transform/transform-source.ts';
import { scopedCanvasRepository } from '../../../local-backend/repositories/canvases/scoped-canvas-repository.ts';
import type { WorkerProjectStoreManager } from '../../../local-backend/repositories/manager/worker-manager.ts';
import { resolveProjectAssetForReveal } from '../../projects/asset-place.ts';
import type { AppWindow, DesktopRuntime, IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import { checkAvatarArchive } from './archive-check.ts';
import { type LentSource, workbenchBridge } from './workbench-bridge.ts';

export interface AvatarWorkbenchCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  runtime: Pick<DesktopRuntime, 'isolatedWindows'>;
  projectStore: WorkerProjectStoreManager;
  /** The folder that directly holds the project folders. */
  projectsRoot: string;
  /** Holds the tool's page and its check of archives. */
  toolFolder: string;
}

/** From the opening of a window to its end. */
interface AvatarWorkbenchSession {
  /**
   * Also names the output file and, without its hyphens, the stem of the placed media.
   */
  readonly id: string;
  readonly projectId: string;
  readonly assetId: string;
  readonly repository: WorkerProjectStoreManager;
  /**
   * The node as it was when the window opened; its position and size decide where the result goes.
   */
  readonly node: CanvasNode;
  readonly source: string;
  readonly mimeType: string;
  /**
   * The same test serves at opening and at settling, so both mean the same picture on the same
   * node.
   */
  matchesSource(node: CanvasNode): boolean;
  /** A finish that is under way or done. */
  result?: Promise<MediaTransformResult>;
}

const TITLE = 'Pellumar Studio';
const SIZE = { width: 1280, height: 850 };
/**
 * 134,217,728 bytes, for the picture that goes in as well as for the archive that comes out.
 */
const maxAvatarBytes = 128 * 1024 ** 2;
const SMALLEST_ARCHIVE_BYTES = 22;
const USUAL_WIDTH = 360;
const DISTANCE = 70;

/**
 * Opening runs through `openSession`, which checks the source, and `openWindow`, which shows the
 * tool. Later the page fetches its picture and hands back an archive, which goes through `finish`
 * to `settle`. The session carries what these steps share, so the page never names a project, node
 * or file itself.
 */
export function registerAvatarWorkbenchIpc(collaborators: AvatarWorkbenchCollaborators): void {
  const { ipc, runtime, projectStore, projectsRoot, toolFolder } = collaborators;
  const storage = createProjectFileStorage(undefined, { projectsRoot });
  const mediaProbe = createMediaProbeService();

  // Makes all its checks before a window exists, so that a source that can't be used is reported
  // to the caller and not in the tool.
  async function openSession(payload: unknown): Promise<AvatarWorkbenchSession> {
    const { projectId: named, canvasId, nodeId, assetId } = objectOf(payload);
    const projectId = requireProjectId(named);
    if (!canvasId || !nodeId || !isNonEmptyText(assetId)) throw failure('avatar_source_required');
    const repository = scopedCanvasRepository(projectStore, projectId, String(canvasId));
    const snapshot = await repository.openProject(projectId);
    // Spares the user work that could not be placed. The lock is checked again when the result is
    // saved.
    if (snapshot.document.canvasLocked) throw failure('avatar_canvas_locked');
    const matchesSource = showsPicture(String(nodeId), assetId);
    const node = snapshot.document.nodes.find(matchesSource);
    if (!node) throw failure('avatar_source_changed');
    const place = { projectStore: repository, storage };
    const { asset, path } = await resolveProjectAssetForReveal(place, projectId, assetId);
    if (asset.kind !== 'image') throw failure('avatar_source_no_image');
    // Links are resolved once here; the size check and the lending to the page then use this path.
    const source = await realpath(path);
    await requireSize(source);
    const mimeType = asset.mimeType || 'image/png';
    return { id: randomUUID(), projectId, assetId, repository, node, source, mimeType, matchesSource };
  }

  // Checks the archive before it touches the project folder, so a refused one leaves no trace
  // there.
  async function settle(session: AvatarWorkbenchSession, bytes: Uint8Array): Promise<MediaTransformResult> {
    await checkAvatarArchive(toolFolder, bytes);
    const { id, projectId, assetId, repository, node, matchesSource } = session;
    // The result goes to the right of the source at the same height. With x = 100 and a width of
    // 400 it lands at 100 + 400 + 70 = 570; without a width, 360 is used and it lands at 530.
    const { position, size } = node;
    const folder = join(await realpath(join(projectsRoot, projectId)), '.creative-tools');
    await mkdir(folder, { recursive: true });
    // The project folder is already resolved, so a difference can only come from `.creative-tools`
    // itself, for instance when it is a link to another place. Nothing is written then.
    if (comparablePath(await realpath(folder)) !== comparablePath(folder)) {
      throw failure('avatar_folder_redirected');
    }
    const output = join(folder, `${id}.pellumar`);
    try {
      // `wx` fails if the file exists, instead of writing over it.
      await writeFile(output, bytes, { flag: 'wx' });
      // The `await` is needed: with a bare `return` the `finally` would delete the output while
      // the batch is still working with it.
      return await settlePreparedMediaBatch({
        repository,
        projectId,
        mediaProbe,
        matchesSource,
        sourceNodeId: node.id,
        plans: [
          {
            kind: 'file',
            prepared: true,
            mimeType: 'application/vnd.pellumar+zip',
            extension: '.pellumar',
            output,
            suffix: '虚拟形象',
            forceCopy: true,
            provenance: { workbench: 'pellumar-studio', sourceAssetId: assetId },
          },
        ],
        position: { x: position.x + (size.width || USUAL_WIDTH) + DISTANCE, y: position.y },
        stem: id.replaceAll('-', ''),
        actionId: 'workbench.pellumar-studio',
        label: TITLE,
        unsaved: 'avatar_unsaved',
        // The tool may have been open for a long time since `openSession` looked, and the canvas
        // may have been locked in between.
        validateSnapshot({ document }: ProjectSnapshot) {
          if (document.canvasLocked) throw failure('avatar_canvas_locked_meanwhile');
        },
      });
    } finally {
      // Runs after success and failure alike. An error while deleting is swallowed, so that it
      // doesn't replace the result or the real error.
      await rm(output, { force: true }).catch(() => {});
    }
  }

  /** A page that hands its archive over twice gets one node; after a failure it may try again. */
  function finish(session: AvatarWorkbenchSession, bytes: unknown): Promise<MediaTransformResult> {
    // The bytes come from the page, so their type is tested as well as their length. Both limits
    // themselves are allowed.
    const isArchive =
      bytes instanceof Uint8Array && bytes.length >= SMALLEST_ARCHIVE_BYTES && bytes.length <= maxAvatarBytes;
    if (!isArchive) throw failure('avatar_archive_invalid');
    // The promise is stored at once, before any work has finished, so a second call gets the same
    // one. On failure it is removed before the error goes on, and whoever sees the error can
    // already start anew.
    session.result ??= settle(session, bytes).catch((error) => {
      delete session.result;
      throw error;
    });
    return session.result;
  }

  async function openWindow(session: AvatarWorkbenchSession, owner: AppWindow): Promise<void> {
    const page = join(toolFolder, 'index.html');
    // Checked before the window is created, so that a missing tool gives a clear error and no
    // empty window.
    await access(page).catch((cause: Error) => {
      throw failure('avatar_tool_missing', { reason: cause.message }, { cause });
    });
    // Created hidden and shown only when the page has loaded and has a title. The two answers are
    // bound to this session, so each window reaches its own picture only.
    const window = await runtime.isolatedWindows.create({
      place: () => SIZE,
      show: false,
      bridgeScript: `(${workbenchBridge})(desktopBridge);`,
      answers: {
        async 'avatar-workbench:source'({ page: asking }: Sender): Promise<LentSource> {
          // The file may have grown since the session was opened, so its size is checked again
          // before it is lent.
          await requireSize(session.source);
          return { lentFile: await asking.lendFile(session.source), mimeType: session.mimeType };
        },
        'avatar-workbench:finish': (_sender, bytes) => finish(session, bytes),
      },
    });
    // The tool closes with the window it was opened from. If the tool closes first, `forget` takes
    // the listener off the owner, which would otherwise gather one for each tool opened.
    const forget = owner.on('closed', window.destroy);
    window.on('closed', forget);
    try {
      await window.page.load(pathToFileURL(page).href);
    } catch (error) {
      // The window is still hidden at this point, so nobody could close it by hand.
      window.destroy();
      throw error;
    }
    // Sets the title only where the page has none; `JSON.stringify` turns the text into a quoted
    // literal for the script.
    await window.page.evaluate(`document.title ||= ${JSON.stringify(TITLE)}`);
    if (owner.visible) await window.show();
  }

  // Answers once the tool's window has loaded, not when an avatar is finished; that result goes to
  // the tool's page.
  ipc.handle(CHANNELS.openAvatarWorkbench, async ({ window }, payload) => {
    await openWindow(await openSession(payload), window);
    return { opened: true };
  });
}

async function requireSize(file: string): Promise<void> {
  if ((await stat(file)).size > maxAvatarBytes) throw failure('avatar_source_too_large');
}
