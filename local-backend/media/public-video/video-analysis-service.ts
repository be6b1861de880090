/*
 * Takes a film apart for an agent: its shots, how they follow each other, and what it was made of. The film is one of the
 * project, a file of the web, or a page of a video platform. The program that looks is the user's; nothing of it stays, and
 * nothing is written into the project.
 */
import { readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { hasOnly, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { identifyVexloVideoLink } from '../../../config/contracts/media/vexlo-video-input.ts';
import type { VexloVideoAnalysisReport } from '../../../config/contracts/media/video-analysis.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { pictureEndOf } from '../../assets/probe-report.ts';
import { renameWithSharingRetry } from '../../files/atomic-file.ts';
import { createFileDigests, type FileDigests } from '../../files/file-digests.ts';
import { validateDownloadedMedia } from '../../files/file-identity.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { inTemporaryFolder } from '../../files/temporary-folder.ts';
import { downloadRemoteMedia } from '../../network/remote-media-download.ts';
import { placeOfProgram, withProgramsOf } from '../../processes/search-path.ts';
import type { ApplicationResourceLayout } from '../../runtime/application-resources.ts';
import { inspectVisualFrames } from '../inspection/visual-frames.ts';
import { type AssetFiles, readStoredAsset } from '../transform/transform-source.ts';
import { withoutPaths } from '../transform/without-paths.ts';
import {
  type ExecuteProgram,
  isReaderLacking,
  type ProgramError,
  resolvePublicVideoRuntime,
} from './public-video-runtime.ts';
import { resolvePublicVideoSource } from './public-video-source.ts';
import { outputSummary } from './video-structure.ts';

export interface VideoAnalysisOptions {
  /**
   * Where listAssets is lacking, no copy made by the browser can be found, and such a link is
   * simply downloaded.
   */
  readonly repository: AssetFiles['repository'] & {
    listAssets?(projectId: string): Promise<readonly ProjectAsset[]>;
  };
  readonly storage: Pick<ProjectFileStorage, 'resolveAsset' | 'roots'>;
  readonly mediaProbe: Pick<MediaProbeService, 'inspect' | 'probe'>;
  readonly layout: Pick<ApplicationResourceLayout, 'resourceRoot' | 'dataRoot' | 'toolRoot'>;
  /**
   * The first candidate that can be placed on this machine is used; its folder also goes into the
   * search path of the analysing program.
   */
  readonly ffmpegCandidates: readonly string[];
  readonly execute?: ExecuteProgram;
  readonly download?: typeof downloadRemoteMedia;
  readonly digests?: FileDigests;
}

interface Film {
  readonly file: string;
  /** Of a film of the project: it must still be this one when all was looked at. */
  readonly sha256?: string;
  /**
   * Set when a link was answered with an asset of the project instead of a download; the report
   * passes it on.
   */
  readonly reusedAssetId?: string;
}

/** Where one analysis works, and what its programs are started with. */
interface Workplace {
  readonly work: string;
  readonly env: NodeJS.ProcessEnv;
}

/**
 * Ten minutes, in milliseconds.
 */
const ANALYSIS_TIMEOUT = 10 * 60_000;
/**
 * 32 MiB. The size is read from the file system, so a larger report is refused before it is
 * loaded.
 */
const MAX_REPORT_BYTES = 32 * 1024 ** 2;
const REQUEST = ['projectId', 'assetId', 'url', 'lang', 'includeFrames'];
/**
 * Shares of the duration: a film of 50 seconds is shown at 5, 20, 30 and 45 seconds.
 */
const SHOWN_AT = [0.1, 0.4, 0.6, 0.9];
const SHOWN_SIDE = 768;
/** What takes long and needs models of its own. */
const LEFT_OUT = ['--no-vlm', '--no-ocr', '--no-asr', '--no-speakers', '--no-stems'];

const isThere = (asset: ProjectAsset | null | undefined): asset is ProjectAsset & { artifactPath: string } =>
  isPresentAsset(asset) && asset.kind === 'video' && Boolean(asset.artifactPath);

/**
 * One analysis gets its film first, from the project or from a link, then measures it, lets the
 * program take it apart, and condenses the report that the program wrote. Frames are added last,
 * if asked for. A film of the project carries a digest from the start, and it is compared again
 * after the steps that read the file, because the user may replace the file meanwhile. A
 * downloaded film has no digest, as it lies in the folder of this one analysis.
 */
export function createVexloVideoAnalysisService({
  repository,
  storage,
  mediaProbe,
  layout,
  ffmpegCandidates,
  execute,
  download = downloadRemoteMedia,
  digests = createFileDigests(),
}: VideoAnalysisOptions) {
  const runtime = resolvePublicVideoRuntime(layout.resourceRoot, execute, layout);

  // Takes the digest anew and returns it. A file that can't be read counts as changed. Without an
  // expected digest there is nothing to compare, and the present one is returned, which is how a
  // film gets its digest in the first place.
  async function requireUnchanged({ file, sha256 }: Film): Promise<string> {
    const now = await digests.digestOf(file).catch(() => undefined);
    if (!now || (sha256 !== undefined && now.sha256 !== sha256)) throw new Error('VEXLO_VIDEO_ASSET_CHANGED');
    return now.sha256;
  }

  async function filmOfProject(projectId: string, assetId: string): Promise<Film> {
    const stored = await readStoredAsset({ repository, storage }, projectId, assetId);
    if (stored?.asset.kind !== 'video') throw new Error('VEXLO_VIDEO_ASSET_UNAVAILABLE');
    const { asset, file } = stored;
    // An asset without a recorded digest is held to the one its file has now; one with a digest
    // must match it already here.
    return { file, sha256: await requireUnchanged({ file, ...(asset.sha256 && { sha256: asset.sha256 }) }) };
  }

  /** Some platforms only show a film to people; what they have brought into the project serves in its place. */
  async function existingBrowserVideo(projectId: string, url: string): Promise<Film | undefined> {
    // Both links go through the same identification, so two spellings of one page can still be
    // equal. The digest is required because the copies are compared by it below.
    const isCopy = (asset: ProjectAsset) => {
      const { source, sourceUrl } = objectOf(asset.provenance);
      const isOfBrowser = isThere(asset) && Boolean(asset.sha256) && source === 'browser-extension';
      return isOfBrowser && identifyVexloVideoLink(sourceUrl)?.url === url;
    };
    const copies = ((await repository.listAssets?.(projectId)) ?? []).filter(isCopy);
    // The copies must agree on one content. No copy gives a size of 0, two different recordings
    // give 2, and both lead to a download; two assets with the same bytes give 1 and will do.
    if (new Set(copies.map(({ sha256 }) => sha256)).size !== 1) return undefined;
    for (const { assetId } of copies) {
      // A copy whose file is gone or changed is passed over, and the next one with the same digest
      // is tried.
      const film = await filmOfProject(projectId, assetId).catch(() => undefined);
      if (film) return { ...film, reusedAssetId: assetId };
    }
    return undefined;
  }

  // A link to a file is downloaded as it is. The page of a platform must first be resolved to the
  // address of its film, and for one platform a copy in the project is preferred to both steps.
  async function filmOfLink(projectId: string, given: unknown, { work, env }: Workplace): Promise<Film> {
    const link = identifyVexloVideoLink(given);
    if (!link) throw new Error('VEXLO_VIDEO_LINK_UNSUPPORTED');
    const isPage = link.kind === 'platform';
    const existing =
      isPage && link.platform === 'douyin' && (await existingBrowserVideo(projectId, link.url));
    if (existing) return existing;
    const [url] = isPage
      ? await resolvePublicVideoSource(link, runtime, { cwd: work, env }).catch((cause) => {
          const reason = failureOf(cause);
          // The reason is told when the reader of such pages is lacking, since the user can act on
          // that. Other failures keep theirs in the cause alone.
          const isMissing = isReaderLacking(reason);
          throw failure('VEXLO_VIDEO_PLATFORM_UNAVAILABLE', isMissing ? { reason } : {}, { cause });
        })
      : [link.url];
    const targetPath = join(work, 'reference-video');
    await download({
      url: url!,
      targetPath,
      accept: 'video/*,application/octet-stream;q=0.5',
      inactivityOnly: true,
      ...(isPage && { referer: link.url }),
    });
    // The download has a name without an extension; the check of its content supplies one, and the
    // file is renamed before any program opens it.
    const file = targetPath + validateDownloadedMedia(targetPath, 'video').extension;
    await renameWithSharingRetry(targetPath, file);
    return { file };
  }

  // Runs the program on the film and returns where its report lies. The report is neither opened
  // nor checked here.
  async function decompose({ file }: Film, lang: unknown, { work, env }: Workplace) {
    const output = join(work, 'analysis');
    // Any language but "en", a missing one included, becomes "zh", so that the value of a request
    // never reaches the command line itself.
    const args = ['decompose', file, '--out', output, '--lang', lang === 'en' ? 'en' : 'zh', ...LEFT_OUT];
    const limits = { cwd: work, env, timeout: ANALYSIS_TIMEOUT };
    // A run that was ended by its time limit gets a code of its own; every other failure counts as
    // a failed analysis.
    await runtime.launch('vexlo_video', [...args, '--workers', '2'], limits).catch((cause: ProgramError) => {
      const isLate = cause.endedBy === 'timeout';
      throw failure(isLate ? 'VEXLO_VIDEO_TIMEOUT' : 'VEXLO_VIDEO_ANALYSIS_FAILED', {}, { cause });
    });
    return join(output, 'breakdown.json');
  }

  /** Four moments of the film. That they can't be shown takes nothing from what was found. */
  async function momentsOf(film: Film, duration: number, ffmpeg: string) {
    const { file } = film;
    // Probing stands inside this function so that its failure, like that of the frames, ends in
    // the catch below.
    const look = async () =>
      inspectVisualFrames({
        file,
        kind: 'video',
        pictureEnd: pictureEndOf(await mediaProbe.probe(file)),
        times: SHOWN_AT.map((share) => share * duration),
        maxDim: SHOWN_SIDE,
        ffmpegCandidates: [ffmpeg],
      });
    const shown = await look().catch(() => undefined);
    if (!shown) return { frameError: 'VEXLO_VIDEO_FRAMES_UNAVAILABLE' } as const;
    // This stands outside the catch on purpose: missing frames are tolerated, but a film of the
    // project that changed meanwhile fails the whole analysis. For a download it merely supplies
    // the digest.
    return { ...shown, sourceSha256: await requireUnchanged(film) };
  }

  async function analyzed(
    projectId: string,
    { assetId, url, lang, includeFrames }: JsonObject,
    ffmpeg: string,
    place: Workplace,
  ): Promise<VexloVideoAnalysisReport> {
    const film =
      assetId === undefined
        ? await filmOfLink(projectId, url, place)
        : await filmOfProject(projectId, textOf(assetId));
    const { width, height, duration } = await mediaProbe.inspect(film.file, 'video');
    // A duration of zero would put all four moments at the same place, and a film without a size
    // has no picture to take apart.
    if (!width || !height || !duration) throw new Error('VEXLO_VIDEO_INVALID');
    const report = await decompose(film, lang, place);
    // The program has read the file for a while; its findings count only if the file is still the
    // one that was chosen.
    if (film.sha256) await requireUnchanged(film);
    if ((await stat(report)).size > MAX_REPORT_BYTES) throw new Error('VEXLO_VIDEO_REPORT_TOO_LARGE');
    const { reusedAssetId } = film;
    // The summary is made before the frames are taken, so an invalid report fails without the work
    // of decoding them.
    return {
      ok: true,
      engine: 'vexlo-video',
      basis: 'local-heuristics',
      ...outputSummary(JSON.parse(await readFile(report, 'utf8'))),
      ...(reusedAssetId && { reusedAssetId }),
      ...(includeFrames === true && (await momentsOf(film, duration, ffmpeg))),
    };
  }

  return Object.freeze({
    async analyze(request: unknown): Promise<VexloVideoAnalysisReport> {
      if (!isRequest(request)) throw new Error('VEXLO_VIDEO_SOURCE_INVALID');
      const projectId = projectIdFrom(request);
      // Candidates that are not found give nothing and are skipped.
      const ffmpeg = ffmpegCandidates.map((candidate) => placeOfProgram(candidate)).find(Boolean);
      if (!ffmpeg || !(await runtime.has('vexlo_video'))) throw new Error('VEXLO_VIDEO_RUNTIME_UNAVAILABLE');
      return inTemporaryFolder('Fabrio-vexlo-video-', async (work) => {
        // The program keeps its profile in the working folder of this one analysis. Its models lie
        // under the data root instead, where the next analysis finds them too.
        const env = {
          ...withProgramsOf(dirname(ffmpeg), process.env),
          VEXLO_VIDEO_HOME: join(work, 'profile'),
          VEXLO_VIDEO_MODELS: join(layout.dataRoot, '.quillion', 'vexlo-video', 'models'),
        };
        try {
          // The await is needed: without it a rejected analysis would leave the try block before
          // the catch could see it.
          return await analyzed(projectId, request, ffmpeg, { work, env });
        } catch (error) {
          // Messages of programs often name files; the working folder and the folder of the
          // project are taken out before the error goes on.
          throw withoutPaths(error as Error, [work, storage.roots(projectId).project]);
        }
      });
    },
  });
}

/**
 * Exactly one of assetId and url must be given: both or neither is refused. A null counts as
 * given. The language is not checked here, because everything but "en" falls back later.
 */
const isRequest = (given: unknown): given is JsonObject =>
  hasOnly(given, REQUEST) &&
  (given.assetId === undefined) !== (given.url === undefined) &&
  ['undefined', 'boolean'].includes(typeof given.includeFrames);
