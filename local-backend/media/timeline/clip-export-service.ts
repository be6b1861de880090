// Turns the timeline of a clip editor's node into a file among the project's exports. A file gets its name when it is
// complete, and never before.
import { randomUUID } from 'node:crypto';
import { readFile, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type {
  ClipExportCard,
  ClipExportFormat,
  ClipExportRequest,
  ClipExportResult,
  ClipFrame,
  ClipFrameRequest,
  ClipRenderedReceipt,
  RenderedStream,
} from '../../../config/contracts/media/clip-export.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { discardFile, renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { hashInBlocks, isByteSource } from '../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { resolveMediaBinaryCandidates } from '../../processes/media-binaries.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { photoTurningArgs } from '../recipes/picture.ts';
import { firstPictureOf } from '../recipes/webp-file.ts';
import type { Execute } from '../tools/transcoder.ts';
import { type CaptionFonts, createCaptionFonts } from './caption-fonts.ts';
import { exportJianyingDraft } from './draft-export.ts';
import type { ClipExportPlan, RenderPlan } from './export-plan.ts';
import { type ExportSources, type SourceFiles, sourcesOf } from './export-sources.ts';
import { captionItemsOf, type NormalizedClipTimeline, normalizeTimeline } from './export-timeline.ts';
import { buildFcpxml } from './fcpxml.ts';
import { buildPremiereXml } from './premiere-xml.ts';
import {
  buildAudioPlan,
  buildFramePlan,
  buildPlan,
  type PictureSettings,
  type RenderPlaces,
  seenAt,
} from './render-plan.ts';
import {
  type Convert,
  removeLostExports,
  requireRenderingNode,
  storeRenderedStream,
} from './rendered-stream.ts';
import { execute, runFirstAble } from './run-transcoder.ts';
import { createRunningExports, type RunningExport } from './running-exports.ts';
import { buildSrt } from './timeline-subtitles.ts';

export interface ClipExportOptions extends Omit<SourceFiles, 'repository'> {
  readonly repository: Pick<ProjectStoreManager, 'openProject'> & {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  readonly storage: SourceFiles['storage'] & Pick<ProjectFileStorage, 'roots'>;
  /** The application's own files. */
  readonly resourceRoot?: string;
  readonly ffmpegCandidates?: readonly string[];
  readonly exec?: Execute;
}

/**
 * The formats that end as one file. The two drafts are made by exportJianyingDraft and go past
 * planOf and withResult.
 */
type FileFormat = Exclude<ClipExportFormat, 'jianying' | 'capcut'>;

/**
 * Typed as a set of strings so that whatever a request carries can be looked up at run time.
 */
const FORMATS: ReadonlySet<string> = new Set<ClipExportFormat>([
  ...(['mp4', 'wav', 'fcpxml', 'premiere', 'srt', 'jianying', 'capcut'] as const),
]);

/** Each holds a whole photo in memory. */
const RUNS_TOGETHER = 4;

export function createClipExportService({
  resourceRoot,
  ffmpegCandidates = resolveMediaBinaryCandidates('ffmpeg', { resourcesRoot: resourceRoot }),
  exec = execute,
  ...files
}: ClipExportOptions) {
  const { repository, storage, mediaProbe } = files;
  const fonts = createCaptionFonts(resourceRoot);
  // One signal for the whole service. Once aborted it stays so, which means that nothing can be
  // rendered after dispose.
  const closing = new AbortController();
  const running = new Set<Promise<unknown>>();
  const exports = createRunningExports();

  // The caller gets the work itself, with its failure. The set holds a twin that never rejects and
  // removes itself at the end, so dispose can wait for all of them even when some fail.
  async function tracked<Answer>(work: Promise<Answer>): Promise<Answer> {
    const settled = work.catch(() => {}).finally(() => running.delete(settled));
    running.add(settled);
    return work;
  }

  // Handed to storeRenderedStream, so that a stream from outside is converted with the same ffmpeg
  // candidates and the same check for an empty result as an export.
  const convert: Convert = async (args, output, signal) => {
    await runFirstAble(ffmpegCandidates, args, exec, { signal });
    await requireContent(output);
  };

  // Reads the canvas afresh, flattens the node's timeline, finds its sources and then takes one of
  // two ways: a draft, or a single file. Both give back the same core of fields, to which the
  // request's ids are added.
  async function exportTimeline(given: ClipExportRequest, own: RunningExport): Promise<ClipExportResult> {
    const { projectId, nodeId } = given;
    const { document } = await openCanvas(repository, projectId, given.canvasId);
    const flat = normalizeTimeline(document, nodeId);
    // A missing or unknown format becomes mp4 instead of an error.
    const format = given.format && FORMATS.has(given.format) ? given.format : 'mp4';
    // Stays undefined for project files, subtitles and drafts, for which ffmpeg renders nothing.
    const rendered = format === 'mp4' || format === 'wav' ? format : undefined;
    const sources = await sourcesOf(files, projectId, flat, rendered);
    const exportRoot = await makeFolderIn(storage.roots(projectId).project, 'exports');
    removeLostExports(exportRoot);
    const answer =
      format === 'jianying' || format === 'capcut'
        ? await exportDraft(sources, exportRoot, format, given.installJianyingDraft === true)
        : await exportFile(sources, { exportRoot, projectId, format, settings: given }, own);
    return { ok: true, projectId, nodeId, ...answer };
  }

  async function exportDraft(
    { timeline, assetPaths }: ExportSources,
    exportRoot: string,
    flavor: 'jianying' | 'capcut',
    installLocally: boolean,
  ) {
    const captions = captionItemsOf(timeline.items).length;
    // A timeline without captions gets no subtitles at all, not an empty list of them.
    const subtitles = captions > 0 ? buildSrt(timeline) : undefined;
    const request = { timeline, assetPaths, exportRoot, flavor, subtitles, installLocally };
    const { output, mediaCount, draftId, entryNames, draftDirectory } = await exportJianyingDraft(request);
    return {
      outputPath: output,
      ...(await hashInBlocks(output)),
      probe: { duration: timeline.duration, codec: `${flavor}-draft`, mediaType: 'project' as const },
      sourceCount: mediaCount,
      captions,
      approximatedTransitions: [],
      renderedTransitions: [],
      draftId,
      entries: entryNames,
      ...(draftDirectory !== undefined && { draftDirectory }),
    };
  }

  // Makes the file under a hidden name through withResult, and gives it its lasting name only in
  // the callback, after the content was found not to be empty.
  async function exportFile(
    sources: ExportSources,
    target: { exportRoot: string; projectId: string; format: FileFormat; settings: PictureSettings },
    own: RunningExport,
  ) {
    const { exportRoot, projectId, format, settings } = target;
    const extension = format === 'premiere' ? 'xml' : format;
    const planFor = (places: RenderPlaces) => planOf(sources.timeline, format, places, settings, fonts);
    const place = { exportRoot, projectId, extension, hasPictures: format === 'mp4', own };
    return withResult(sources, place, planFor, async (temporary, plan) => {
      const outputPath = join(exportRoot, `clip-${randomUUID()}.${extension}`);
      // Both names lie in the same folder, so the finished file appears under its new name in one
      // step and nobody sees half of it.
      renameSyncWithSharingRetry(temporary, outputPath);
      const { sourceCount, captions, duration, approximatedTransitions, renderedTransitions } = plan;
      const identity = await hashInBlocks(outputPath);
      // A text plan has no streams to measure, so its length comes from the plan and its format
      // serves as the codec. A rendered file is measured as it really came out.
      const probe =
        'content' in plan
          ? { duration, codec: format, mediaType: 'project' as const }
          : await mediaProbe.probe(outputPath);
      return {
        outputPath,
        ...identity,
        probe,
        sourceCount,
        captions,
        approximatedTransitions,
        renderedTransitions,
      };
    });
  }

  /** Carries a plan out, and takes away whatever lies in the folder for it alone. */
  async function withResult<Answer>(
    sources: ExportSources,
    place: {
      exportRoot: string;
      projectId: string;
      extension: string;
      hasPictures: boolean;
      /**
       * Absent for a single frame, which has no progress to tell and can't be cancelled by its
       * card.
       */
      own?: RunningExport;
    },
    planFor: (places: RenderPlaces) => ClipExportPlan,
    use: (file: string, plan: ClipExportPlan) => Promise<Answer>,
  ): Promise<Answer> {
    const { exportRoot, projectId, extension, hasPictures, own } = place;
    const id = randomUUID();
    const hidden = (ending: string) => join(exportRoot, `.${id}.${ending}`);
    const temporary = hidden(`tmp.${extension}`);
    // Whatever is written on the way must be entered here, since the finally block clears away
    // only what this set holds.
    const working = new Set([temporary]);
    try {
      // Numbers each path by the size of the set, which grows with every call: the set starts with
      // one entry, so the first picture ends in 1.tmp.png and the next in 2.tmp.png. Adding the
      // path at once keeps the names apart and has the file removed even if writing it fails.
      const placed = (extension: string) => {
        const path = hidden(`${working.size}.tmp.${extension}`);
        working.add(path);
        return path;
      };
      // Has to come before the plan, which must name the replaced pictures and not the originals.
      const assetPaths = hasPictures
        ? await readablePictures(sources.assetPaths, placed)
        : sources.assetPaths;
      const places = {
        ...sources,
        assetPaths,
        assetFolder: storage.roots(projectId).assets,
        outputPath: temporary,
        temporaryAss: hidden('ass'),
        temporaryGraph: hidden('graph'),
        temporaryPicture: () => placed('png'),
      };
      const plan = planFor(places);
      // Text is complete as it stands and needs no ffmpeg. With the flag wx, writing fails if the
      // path is already taken, so nothing is overwritten.
      if ('content' in plan) await writeFile(temporary, plan.content, { flag: 'wx' });
      else {
        for (const { path, content } of plan.files) {
          // Entered before it is written, so that a half-written file is removed too.
          working.add(path);
          await writeFile(path, content, { flag: 'wx' });
        }
        // An export ends on its own cancel or when the service closes, whichever comes first.
        const signal = own ? AbortSignal.any([closing.signal, own.stop.signal]) : closing.signal;
        // These runs must be over before the main one starts, as it may read what they make.
        await runTogether(plan.before ?? [], signal);
        const notes = hidden('progress');
        working.add(notes);
        // Set only now, so until the main run begins there are no notes and no length from which
        // progress could be told.
        if (own) own.made = { notes, seconds: plan.duration };
        const args = own ? ['-progress', notes, ...plan.args] : plan.args;
        // Runs in the asset folder, so relative paths among the arguments are looked up there.
        await runFirstAble(ffmpegCandidates, args, exec, { signal, cwd: places.assetFolder });
      }
      await requireContent(temporary);
      // The await is needed: without it the finally block would remove the file while the callback
      // still reads or renames it.
      return await use(temporary, plan);
    } finally {
      // Runs after success, failure and cancel alike. After an export the temporary path is in the
      // set still, though the rename has already taken the file away.
      for (const path of working) discardFile(path);
    }
  }

  /** None is left running when one has failed: it would write into a folder that was tidied. */
  async function runTogether(runs: RenderPlan['before'] & object, signal: AbortSignal): Promise<void> {
    // One iterator for all lines. With ten runs, four start at once and the fifth goes to
    // whichever line is free first; an iterator for each line would do every run four times.
    const left = runs.values();
    const lines = Array.from({ length: RUNS_TOGETHER }, async () => {
      for (const args of left) await runFirstAble(ffmpegCandidates, args, exec, { signal });
    });
    // Waits for every line before it throws. A line that failed takes no more runs, while the
    // others go on until the list is used up; the first failure in the order of the lines is the
    // one reported.
    for (const line of await Promise.allSettled(lines)) if (line.status === 'rejected') throw line.reason;
  }

  /** As the film would show it. */
  async function frameOf({ projectId, canvasId, nodeId, ...wanted }: ClipFrameRequest): Promise<ClipFrame> {
    const { document } = await openCanvas(repository, projectId, canvasId);
    const flat = normalizeTimeline(document, nodeId);
    // Narrowed before the sources are looked up, so that one frame doesn't ask for the files of
    // clips that aren't seen at that moment.
    const items = [...seenAt(flat, wanted.atSec), ...captionItemsOf(flat.items)];
    const { timeline, ...sources } = await sourcesOf(files, projectId, { ...flat, items }, 'mp4');
    const exportRoot = await makeFolderIn(storage.roots(projectId).project, 'exports');
    const place = { exportRoot, projectId, extension: 'jpg', hasPictures: true };
    const planFor = (places: RenderPlaces) => buildFramePlan(timeline, places, wanted, fonts);
    return withResult({ timeline, ...sources }, place, planFor, async (file, plan) => {
      // The plan comes from buildFramePlan and is never text, which the shared type can't tell.
      const { width = 0, height = 0 } = plan as RenderPlan;
      // Read into the answer while the file still exists; withResult removes it right after, so a
      // frame leaves nothing among the exports.
      const dataUrl = `data:image/jpeg;base64,${await readFile(file, 'base64')}`;
      return { dataUrl, width, height };
    });
  }

  /** Some pictures can't be read by ffmpeg, or not as people see them: it is given others in their place. */
  async function readablePictures(
    assetPaths: ReadonlyMap<string, string>,
    placed: (extension: string) => string,
  ): Promise<ReadonlyMap<string, string>> {
    // A copy, as the map of the sources is being walked and must stay as it was. Assets that need
    // no other picture keep their path.
    const readable = new Map(assetPaths);
    for (const [assetId, path] of assetPaths) {
      const extension = extname(path).toLowerCase();
      // It would look for the pictures of a moving WebP for ever.
      const still = extension === '.webp' ? firstPictureOf(await readFile(path)) : undefined;
      if (still) {
        const file = placed('webp');
        await writeFile(file, still, { flag: 'wx' });
        readable.set(assetId, file);
      } else if (extension === '.png' || extension === '.avif') {
        const file = placed('png');
        const turning = await photoTurningArgs(path, file);
        // Without arguments there is nothing to turn, and the original stays. The path reserved
        // for it was never written.
        if (!turning) continue;
        await runFirstAble(ffmpegCandidates, turning, exec, { signal: closing.signal });
        readable.set(assetId, file);
      }
    }
    return readable;
  }

  async function storeRendered(given: RenderedStream): Promise<ClipRenderedReceipt> {
    const { projectId, nodeId, format, lengthMs, body, kind = 'clip' } = given;
    // The same id in capitals has to count as the same request.
    const requestId = given.requestId.toLowerCase();
    const { document } = await openCanvas(repository, projectId, given.canvasId);
    // Checked before the body is touched, so a wrong node is refused without reading the stream.
    requireRenderingNode(document, nodeId, kind);
    if (!isByteSource(body)) throw new Error('clip_rendered_stream_invalid');
    const asked = given.signal ? [given.signal] : [];
    // The caller's signal is optional, but closing the service ends the work in either case.
    const signal = AbortSignal.any([closing.signal, ...asked]);
    const stream = { kind, requestId, format, lengthMs, body, signal } as const;
    const exportRoot = join(storage.roots(projectId).project, 'exports');
    const stored = await storeRenderedStream(stream, exportRoot, convert);
    const { outputPath, idempotent } = stored;
    // The hash and the probe are taken from the stored file on every call, also when idempotent is
    // set.
    return {
      ok: true,
      projectId,
      nodeId,
      requestId,
      outputPath,
      ...(await hashInBlocks(outputPath)),
      probe: await mediaProbe.probe(outputPath),
      renderMode: kind === 'director' ? 'director-camera-timeline' : 'brevlo-exact',
      idempotent,
    };
  }

  return Object.freeze({
    // Runs are kept by project and node, so progress and cancel find an export by its card alone.
    // The tracking lies outside, which lets dispose wait for it.
    export: (request: ClipExportRequest) =>
      tracked(exports.run(keyOf(request), (own) => exportTimeline(request, own))),
    /** From 0 to 1. */
    progress: async (card: ClipExportCard) => ({ done: (await exports.progress(keyOf(card))) ?? null }),
    cancel: (card: ClipExportCard) => ({ cancelled: exports.stop(keyOf(card)) }),
    frame: (request: ClipFrameRequest) => tracked(frameOf(request)),
    finalizeRendered: (request: RenderedStream) => tracked(storeRendered(request)),
    /** Ends what still runs, with its processes and files. */
    async dispose(): Promise<void> {
      // The abort comes first; otherwise the wait would last until every film is done.
      closing.abort();
      await Promise.all(running);
    },
  });
}

/**
 * Written as JSON so that two ids can't run together: joined by commas, "a" with "b,c" and "a,b"
 * with "c" would give the same key. The format isn't part of it, so an mp4 and a wav of one node
 * share a key.
 */
const keyOf = ({ projectId, nodeId }: ClipExportCard): string => JSON.stringify([projectId, nodeId]);

/**
 * Only film and sound need the places for their work; the two XML formats take the asset paths
 * alone, and subtitles just the timeline. There is no default, so under strict types a new format
 * without a case doesn't compile.
 */
function planOf(
  timeline: NormalizedClipTimeline,
  format: FileFormat,
  places: RenderPlaces,
  settings: PictureSettings,
  fonts: CaptionFonts,
): ClipExportPlan {
  switch (format) {
    case 'fcpxml':
      return buildFcpxml(timeline, places.assetPaths);
    case 'premiere':
      return buildPremiereXml(timeline, places.assetPaths);
    case 'srt':
      return buildSrt(timeline);
    case 'wav':
      return buildAudioPlan(timeline, places);
    case 'mp4':
      return buildPlan(timeline, places, settings, fonts);
  }
}

/**
 * A file that is missing and one of zero bytes count as the same failure, whatever the run before
 * it reported.
 */
async function requireContent(path: string): Promise<void> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.size) throw new Error('clip_export_empty');
}
