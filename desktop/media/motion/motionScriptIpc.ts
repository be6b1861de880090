// Runs the motion scripts of drawings: as a preview, or as a film that lands beside its drawing. A window runs one at a time.
import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDrawingAnimationNode } from '../../../config/contracts/drawing/drawing-scene.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isMotionArchiveSize,
  MOTION_CONFIG,
  type MotionFiles,
  motionConfigOf,
  readMotionArchiveMembers,
} from '../../../config/contracts/motion/motion-archive.ts';
import {
  compileStandardProject,
  type MotionAudioTrack,
  type MotionProgram,
  motionAudioTracks,
} from '../../../config/contracts/motion/motion-program.ts';
import {
  type ProControlRequest,
  validateProControlsResult,
} from '../../../config/contracts/motion/pro-controls.ts';
import { type MotionGeometry, renderGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { MEDIA } from '../../../config/contracts/operations/media.ts';
import type { WorkerProjectStoreManager } from '../../../local-backend/repositories/manager/worker-manager.ts';
import { type AssetPlaces, resolveProjectAssetForReveal } from '../../projects/asset-place.ts';
import type { IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import { filmMotion, framesOf } from './film-motion.ts';
import { openMotionPage } from './motion-page.ts';
import { motionScriptAudioArguments } from './motion-sound.ts';
import { openWorkFolder, removeForsakenWork, removeWorkFolder } from './motion-work.ts';
import type { ProPreparation, ProProgram } from './motionProCompiler.ts';
import { type MotionRenderRequest, renderInput } from './render-input.ts';

/**
 * Answers the render channel: a request is checked, a work folder opened, the program prepared,
 * and a page runs it while it is filmed to an mp4. The film goes back as preview bytes or is
 * imported into the project beside its drawing; a request for controls ends before filming and
 * returns only those. One abort signal per request passes through these steps, and fires when the
 * page leaves, the host closes or no frame arrives in time. The drawing is looked up at the start
 * and again before the import, since the canvas can change during filming.
 */
export interface MotionScriptHost {
  ipc: Pick<IpcRegistry, 'handle'>;
  projectStore: Pick<WorkerProjectStoreManager, 'openProject' | 'getAsset' | 'importAssets'>;
  storage: AssetPlaces['storage'];
  ffmpeg(): string;
  /** The script of the page in which programs run. */
  pageScript(): string;
  /** The module on which Pro compositions run. */
  compositionRuntime(): string;
  /** Where the packages of Pro compositions come from, and the folder that keeps them. */
  packages: { registry: string; cache: string; fetch: typeof fetch };
  /** Ends what still runs. */
  closing: AbortSignal;
}

interface Prepared {
  program: { source: string } | MotionProgram | ProProgram;
  /** Nothing where only the running composition knows it. */
  geometry?: MotionGeometry;
  /**
   * Set only for a Pro package that asks for its controls. `run` then answers with those, and
   * `tracks` stays empty.
   */
  control?: ProControlRequest;
  files: MotionFiles;
  tracks: readonly MotionAudioTrack[];
}

interface Run {
  folder: string;
  signal: AbortSignal;
  /**
   * Starts the idle time anew. A run that does not call it for `IDLE_MS` is cancelled.
   */
  onFrame(): void;
}

/** Without a new picture for so long, a script will never end. */
const IDLE_MS = 300_000;
/**
 * Compared with the size on disk before the film is read, so a larger one is not loaded into
 * memory. A film of exactly 48 MiB still passes.
 */
const MAX_PREVIEW_BYTES = 48 * 1024 * 1024;
/**
 * Between the right edge of the drawing and its film: a drawing at x 10 that is 100 wide gets its
 * film at x 150.
 */
const GAP = 40;
/** Of the page in which a composition says how large it is. */
const FIRST_SIZE = { width: 640, height: 360 };

export function registerMotionScriptIpc(host: MotionScriptHost): void {
  const { ipc, projectStore } = host;
  const busy = new Set<Sender['page']>();
  // Lives as long as the registration, so each Pro preparation is handed the same map.
  const bundles: ProPreparation['bundles'] = new Map();
  void removeForsakenWork();

  ipc.handle(MEDIA.renderMotionScript.channel, async ({ page }, raw) => {
    const request = renderInput(raw);
    // No `await` may come between this check and the `add` below, or two requests of one page
    // could both pass. Other pages are not held up.
    if (busy.has(page)) throw failure('motion_render_busy');
    busy.add(page);
    const stop = new AbortController();
    // The failure becomes the reason of the signal, which `throwIfAborted` throws. Only the first
    // abort counts; later ones change nothing.
    const cancel = () => stop.abort(failure('motion_cancelled'));
    const offLeft = page.on('left', cancel);
    // Runs from here, not from the first frame, so all preparation before that frame has to fit
    // into the same 300 seconds.
    let idle = setTimeout(cancel, IDLE_MS);
    const onFrame = () => {
      clearTimeout(idle);
      idle = setTimeout(cancel, IDLE_MS);
    };
    host.closing.addEventListener('abort', cancel);
    const folder = await openWorkFolder();
    try {
      // The `await` matters: without it, `finally` would remove the folder while the run still
      // writes to it, and `catch` would miss its failures.
      return await run(request, { folder, signal: stop.signal, onFrame });
    } catch (error) {
      // Whatever broke in the wake of the end, the end is why.
      stop.signal.throwIfAborted();
      throw error;
    } finally {
      // A timer left behind would hold this run's state for up to five minutes, and listeners
      // would pile up on the signal of the host, which outlives each request.
      clearTimeout(idle);
      host.closing.removeEventListener('abort', cancel);
      offLeft();
      busy.delete(page);
      await removeWorkFolder(folder);
    }
  });

  // Reads the document anew on each call, and answers nothing when the node is gone or is no
  // drawing animation. An agent's request also needs an unlocked canvas and a node still bound to
  // the archive it names; the other forms pass without these two checks.
  async function target(request: MotionRenderRequest): Promise<CanvasNode | undefined> {
    const { projectId, canvasId, sourceNodeId } = request;
    const { document } = await projectStore.openProject(projectId, { canvasId });
    const node = document.nodes.find(({ id }) => id === sourceNodeId);
    if (!node || !isDrawingAnimationNode(node)) return undefined;
    if (request.form !== 'agent') return node;
    const isBound = dataOf(node).motionProject?.assetId === request.motionProjectAssetId;
    return isBound && !document.canvasLocked ? node : undefined;
  }

  async function storedArchive(projectId: string, assetId: string): Promise<Uint8Array> {
    // Throws instead of returning, so it fits both as a `catch` handler and as the last branch
    // below. Whatever goes wrong in finding or measuring the asset ends in the same failure.
    const unusable = () => {
      throw failure('motion_asset_unusable');
    };
    const { asset, path } = await resolveProjectAssetForReveal(host, projectId, assetId).catch(unusable);
    // An asset of another kind counts as 0 bytes and goes through the same size check. The size is
    // known before anything is read.
    const size = asset.kind === 'file' ? (await stat(path).catch(unusable)).size : 0;
    return isMotionArchiveSize(size) ? readFile(path) : unusable();
  }

  // A script brings its own geometry and needs no files or sound. The other two forms differ only
  // in where the archive comes from; after that both are read, configured and compiled alike, and
  // only a Pro project leaves `geometry` open.
  async function prepared(request: MotionRenderRequest, { folder, signal }: Run): Promise<Prepared> {
    if (request.form === 'script') {
      const { source, geometry } = request;
      return { program: { source }, geometry, files: new Map(), tracks: [] };
    }
    const archive =
      request.form === 'agent'
        ? await storedArchive(request.projectId, request.motionProjectAssetId)
        : request.archive;
    const { manifest, files } = await readMotionArchiveMembers(archive);
    const written = files.get(MOTION_CONFIG);
    if (!written) throw failure('motion_settings_missing');
    const config = motionConfigOf(written, manifest.projectType);
    if (!config) throw failure('motion_settings_invalid');
    const isPro = manifest.projectType === 'pro';
    const control = request.form === 'package' ? request.control : undefined;
    if (control && !isPro) throw failure('motion_without_controls');
    // Controls are answered before any film is made, so their request gathers no sound.
    const tracks = control ? [] : motionAudioTracks(files, config);
    if (isPro) {
      // What bundles packages is large, and few ever need it.
      const { prepareProProject } = await import('./motionProCompiler.ts');
      const preparation = { ...host.packages, bundles, stage: join(folder, 'modules'), signal };
      const program = await prepareProProject(files, config, host.compositionRuntime(), preparation);
      return { program, files, tracks, ...(control && { control }) };
    }
    const geometry = renderGeometry(config);
    return { program: compileStandardProject(files, config), geometry, files, tracks };
  }

  async function run(request: MotionRenderRequest, running: Run) {
    const { folder, signal, onFrame } = running;
    // Looked up first, so that a missing drawing fails before the costly preparation.
    if (!(await target(request))) throw failure('motion_node_missing');
    const { program, control, files, tracks, geometry: known } = await prepared(request, running);
    signal.throwIfAborted();
    // Goes to the page and later into the ids of the asset and the node, so both carry the same
    // mark.
    const renderId = randomUUID();
    const output = join(folder, 'motion-script.mp4');
    const page = await openMotionPage({
      script: host.pageScript(),
      program,
      controlOnly: control !== undefined,
      size: known ?? FIRST_SIZE,
      renderId,
      folder,
      signal,
    });
    let geometry: MotionGeometry;
    let length: number;
    try {
      if (control) {
        const controls = validateProControlsResult(await page.controls(control));
        signal.throwIfAborted();
        return { ok: true, controls };
      }
      // A Pro page opens at 640 by 360 and then tells its real geometry, which is checked here.
      // The page must be resized before filming, or the pictures would have the first size.
      geometry = known ?? renderGeometry(page.geometry);
      if (!known) await page.resize(geometry.width, geometry.height);
      // In seconds: 90 frames at 30 per second give 3. The sound is made for this length, and the
      // import records it as the duration.
      length = framesOf(geometry) / geometry.fps;
      const sound = await motionScriptAudioArguments(folder, files, tracks, length);
      await filmMotion({ ffmpeg: host.ffmpeg(), page, geometry, sound, output, signal, onFrame });
    } finally {
      // Also reached by the early return of the controls and by failures. After a film, the page
      // is gone before the preview is read or the import begins.
      await page.close();
    }
    if (request.form !== 'agent' && request.preview) {
      if ((await stat(output)).size > MAX_PREVIEW_BYTES) throw failure('motion_preview_large');
      const previewBytes = await readFile(output);
      signal.throwIfAborted();
      return { ok: true, previewBytes };
    }
    return imported(request, { renderId, output, geometry, length, signal });
  }

  /** Whatever was drawn meanwhile: a film of minutes lands as long as its drawing is there. */
  async function imported(
    request: MotionRenderRequest,
    film: { renderId: string; output: string; geometry: MotionGeometry; length: number; signal: AbortSignal },
  ) {
    const { projectId, canvasId, sourceNodeId } = request;
    const { renderId, output, geometry, length, signal } = film;
    const { width, height } = geometry;
    const node = await target(request);
    // When the signal has fired, the handler's `catch` replaces this failure with the reason of
    // the abort, so `motion_node_changed` reaches the caller only for a drawing that is gone or no
    // longer fits.
    if (signal.aborted || !node) throw failure('motion_node_changed');
    const [assetId, nodeId] = [`asset:motion_render_${renderId}`, `motion_render_${renderId}`];
    const answer = await projectStore.importAssets(projectId, {
      canvasId,
      expectedRevision: 0,
      onAnyRevision: true,
      items: [
        {
          assetId,
          nodeId,
          sourceNodeId,
          sourcePath: output,
          kind: 'video',
          label: '脚本动效',
          position: { x: node.position.x + node.size.width + GAP, y: node.position.y },
          metadata: {
            width,
            height,
            duration: length,
            provenance: {
              source: 'motion-script-render',
              sourceNodeId,
              ...(request.form === 'agent' && {
                agentActionId: request.agentActionId,
                motionProjectAssetId: request.motionProjectAssetId,
              }),
            },
          },
        },
      ],
    });
    if (!answer.ok) throw failure('motion_import_failed');
    const { revision, ledgerId, placements } = answer;
    // The asset id that the store placed wins over the one proposed here, which serves only when
    // no placement comes back.
    return { ok: true, assetId: placements[0]?.assetId ?? assetId, nodeId, revision, ledgerId };
  }
}
