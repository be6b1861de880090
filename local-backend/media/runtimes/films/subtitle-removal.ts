// Removes what is burnt into the picture of a video: the user's own models find it and fill the place from other frames.
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { callerText, failure, finding } from '../../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { smallTextOf } from '../../../files/path-facts.ts';
import {
  firstUsableBinary,
  mediaToolsSection,
  resolveMediaBinaryCandidates,
} from '../../../processes/media-binaries.ts';
import { createPythonFinder, missingPython, type PythonModule } from '../find-python.ts';
import { REPAIR_CATEGORY, variantsOf } from '../images/repair-model.ts';
import { createModelDigests } from '../model-digests.ts';
import { findModel, findWorker, type WorkerFolders, within } from '../worker-folders.ts';
import { encodeWithSound } from './film-sound.ts';
import { type FrameProgram, runFramePipe } from './frame-pipe.ts';
import { readTimeline, type VideoTimeline } from './video-timeline.ts';

/**
 * Whatever is left out here falls back to the process environment, the configuration file or the
 * usual candidate paths.
 */
export interface SubtitleRemovalOptions extends WorkerFolders {
  /** Holds `media-tools.json`. */
  readonly configRoot?: string;
  /** In place of that file's section. */
  readonly config?: unknown;
  readonly ffmpegCandidates?: readonly string[];
  readonly ffprobeCandidates?: readonly string[];
}

/**
 * One removal. The workDir receives a job and a trace under fixed names, so two removals running
 * at the same time need different folders.
 */
export interface SubtitleRemoval {
  readonly source: string;
  readonly output: string;
  readonly workDir: string;
  /** Where and when: the settings of the action. */
  readonly settings: JsonObject;
  /** Of the film with its sound, in seconds. */
  readonly duration?: number | undefined;
  readonly signal?: AbortSignal;
  onProgress?(percent: number): void;
}

/**
 * isModelDeclaration checks these three fields. Further keys of a declaration are kept and travel
 * on to the worker.
 */
interface ModelDeclaration extends JsonObject {
  readonly fileName: string;
  readonly sha256: string;
  readonly size: number;
}

/**
 * These names serve both as keys of the settings and as keys of the job, where they hold the file
 * paths. The models are proven in this order, so the first one that fails decides which error is
 * seen.
 */
const ROLES = ['detector', 'repair', 'recognizer'] as const;
type Role = (typeof ROLES)[number];

interface RemovalSettings extends JsonObject {
  readonly device: 'auto' | 'cuda' | 'cpu';
  readonly threads: number;
}

/**
 * Used both as the failure for a missing worker or binary and as the text shown when no fitting
 * Python is found.
 */
const MISSING = 'subtitle_removal_tools_missing';
const MODULES: readonly PythonModule[] = ['onnxruntime', 'cv2', 'numpy', 'PIL'];
const TIMEOUT_MS = 15 * 60_000;
const MAX_TRACE_BYTES = 64 * 1024;
/**
 * In pixels of the source, for either side of the search region.
 */
const SMALLEST_SIDE = 16;
/** Seconds. */
const TOLERANCE = 0.001;

/**
 * One digest checker and one Python finder are made here and shared by all runs of this runtime.
 * Settings, binaries and models are resolved anew for each removal, so a changed configuration
 * file counts from the next run.
 */
export function createVideoSubtitleRemovalRuntime(options: SubtitleRemovalOptions = {}) {
  const { resourceRoot, configRoot, config, env = process.env } = options;
  const proveModel = createModelDigests();
  const findPython = createPythonFinder(options);
  const candidates = (name: string) =>
    resolveMediaBinaryCandidates(name, { resourcesRoot: resourceRoot, env });
  // The defaults apply only where a list is undefined. An empty list stays empty and isn't
  // replaced by the usual candidates.
  const { ffmpegCandidates = candidates('ffmpeg'), ffprobeCandidates = candidates('ffprobe') } = options;

  // Looks for a model by its bare file name, with the bundled models folder of the resources given
  // as an extra place.
  const placeOf = (fileName: string) =>
    findModel({ category: REPAIR_CATEGORY, fileName }, options, [
      within(resourceRoot, 'models', REPAIR_CATEGORY, fileName),
    ]);

  /** With the declaration of the one that is there. */
  async function provenModel(declared: unknown): Promise<{ file: string; used: ModelDeclaration }> {
    // Each variant has to be declared properly, even those that aren't used. The first one in
    // declared order whose file is found wins; a later variant isn't tried when that file then
    // fails its size or digest.
    const variants = variantsOf(declared);
    if (!variants.every(isModelDeclaration)) throw failure('subtitle_model_undeclared');
    const used = variants.find(({ fileName }) => placeOf(fileName));
    const file = used && placeOf(used.fileName);
    // Also reached when the list of variants is empty, because every() holds for an empty list.
    if (!file) throw failure('subtitle_models_missing');
    const { sha256, size } = used;
    // The size is compared first because it costs one stat, while the digest has to read the file.
    // A half-copied model is thus refused quickly.
    if ((await stat(file)).size !== size) throw failure('subtitle_model_size_mismatch');
    if ((await proveModel(file, sha256)) !== 'proven') {
      throw failure('subtitle_model_mismatch');
    }
    return { file, used };
  }

  // Gathers what a run needs and throws at the first thing that is absent or wrong. The settings
  // it returns differ from the configured ones: each role that is used holds the single
  // declaration that was chosen.
  async function resolveRuntime(signal?: AbortSignal) {
    // A config passed in the options replaces the section of the file as a whole; the two aren't
    // merged.
    let settings = removalSettings(config ?? mediaToolsSection('burnedSubtitles', configRoot));
    const worker = findWorker('video-subtitle-removal/process.py', options);
    const models: Partial<Record<Role, string>> = {};
    for (const role of ROLES) {
      // Asked before each role, so a cancelled run stops between two models and doesn't go on to
      // prove the next.
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      // Only the recognizer may be left out, and null counts as left out. An absent detector or
      // repair model still goes to provenModel and fails there.
      const isNeeded = role !== 'recognizer' || (settings[role] ?? undefined) !== undefined;
      if (!isNeeded) continue;
      const { file, used } = await provenModel(settings[role]);
      models[role] = file;
      // The copy leaves the caller's config untouched. removalRecord later takes its digests from
      // here, so they name the models that really ran, not the list of choices.
      settings = { ...settings, [role]: used };
    }
    const [ffmpeg, ffprobe] = [firstUsableBinary(ffmpegCandidates), firstUsableBinary(ffprobeCandidates)];
    // Checked after the models, so a missing or damaged model is reported ahead of a missing
    // worker or ffmpeg.
    if (!worker || !ffmpeg || !ffprobe) throw failure(MISSING);
    // A .pt file is a PyTorch model, so torch is asked for only then. With other repair models a
    // Python without torch will do.
    const modules = models.repair?.endsWith('.pt') ? [...MODULES, 'torch' as const] : MODULES;
    const python = await findPython({ variable: 'FABRIO_SUBTITLE_PYTHON', modules });
    if (!python) throw missingPython(modules, { configRoot, text: callerText(finding(MISSING)) });
    return { python, worker, ffmpeg, ffprobe, settings, models };
  }

  // Resolves the tools, measures the film, settles the selection and writes the job; then the
  // worker draws frames into ffmpeg, and the worker's trace is turned into the record. Everything
  // that can be refused from the settings or the film is refused before a folder or file is
  // written.
  async function removeBurned(removal: SubtitleRemoval): Promise<JsonObject> {
    const { source, output, workDir, duration, signal, onProgress } = removal;
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const { python, worker, ffmpeg, ffprobe, settings, models } = await resolveRuntime(signal);
    const timeline = await readTimeline(ffprobe, source, signal);
    // Has to come before the validation. An end taken from a longer sound would otherwise be
    // refused as lying outside the picture.
    const selection = untilPictureEnds(removal.settings, timeline, duration);
    validateRemovalSelection(selection, timeline);
    await mkdir(workDir, { recursive: true });
    const job = join(workDir, 'subtitle-removal-job.json');
    const trace = join(workDir, 'subtitle-removal-trace.json');
    // Later keys win. The models are spread last, so detector, repair and recognizer at the top
    // level are file paths, while their declarations stay under settings.
    await writeFile(job, JSON.stringify({ source, selection, trace, ...timeline, settings, ...models }));

    // Laid over the environment of both programs, so a value set by the user can't raise the
    // thread counts above the settings.
    const limits = { OMP_NUM_THREADS: String(settings.threads), OPENBLAS_NUM_THREADS: '1' };
    // Each program has its own failure code. One that couldn't be started gives the system's
    // message; one that ended badly gives its own words or, if it said nothing, its exit code.
    const program = (failed: string, command: string, args: readonly string[]): FrameProgram => ({
      command,
      args,
      env: { ...env, ...limits },
      failed: (words, { code, error }) =>
        failure(failed, error ? { text: error.message } : { reason: words || String(code) }),
    });
    const size = `${timeline.width}x${timeline.height}`;
    // Raw frames carry no header, so ffmpeg must be told the size, pixel layout and rate. A wrong
    // size would shear the picture, and the rate stays a fraction so that 30000/1001 isn't
    // rounded.
    const pixels = ['-f', 'rawvideo', '-pix_fmt', 'bgr24', '-s:v', size, '-r', timeline.fpsExpression];
    // The film arguments come from encodeWithSound and stand after the piped input and before the
    // output, where ffmpeg reads them as output options. Python runs with -I, which ignores PYTHON
    // variables and the user's own packages, and with -B, which writes no bytecode files.
    await encodeWithSound({ ...timeline, source, ffprobe }, (film) =>
      runFramePipe({
        encoder: program('subtitle_removal_encoding_failed', ffmpeg, [
          ...['-hide_banner', '-loglevel', 'error', '-y', ...pixels, '-i', 'pipe:0'],
          ...film,
          output,
        ]),
        artist: program('subtitle_removal_failed', python, ['-I', '-B', '-X', 'utf8', worker, '--job', job]),
        signal,
        timeout: TIMEOUT_MS,
        timedOut: 'subtitle_removal_timeout',
        onProgress,
      }),
    );
    // Read only after both programs are done. A finished video without a valid trace still counts
    // as a failed removal.
    return removalRecord(readTrace(trace), { selection, settings, timeline });
  }

  return Object.freeze({ resolveRuntime, removeBurned });
}

/** The sound of a film mostly lasts a little longer than its picture, and who chooses its end chooses that of both. */
export function untilPictureEnds(
  selection: JsonObject,
  { expectedFrames, fps }: Pick<VideoTimeline, 'expectedFrames' | 'fps'>,
  duration = 0,
): JsonObject {
  // With 100 frames at 25 a second the picture ends at 4 s. If the sound lasts 4.034 s, an end of
  // 4.034 becomes 4. An end of 5 lies past the sound too, so it stays and is refused by
  // validateRemovalSelection. Without a known duration the selection is left as it is.
  const { eraseEndTime: end } = selection;
  const pictureEnd = expectedFrames / fps;
  const isOfSound = isFiniteNumber(end) && end > pictureEnd && end <= duration + TOLERANCE;
  return isOfSound ? { ...selection, eraseEndTime: pictureEnd } : selection;
}

/** A region as whole pixels, and a time within the film. */
export function validateRemovalSelection(
  selection: JsonObject,
  { width, height, expectedFrames, fps }: Pick<VideoTimeline, 'width' | 'height' | 'expectedFrames' | 'fps'>,
): void {
  // Percentages of the picture. The defaults give a band in its lower part, from 10 to 90 across
  // and from 70 to 90 down.
  const region = [
    selection.eraseRegionX ?? 10,
    selection.eraseRegionY ?? 70,
    selection.eraseRegionWidth ?? 80,
    selection.eraseRegionHeight ?? 20,
  ];
  // The cast only quiets the types; the check that all four are finite numbers follows at once and
  // comes first in the chain.
  const [left, top, across, down] = region as [number, number, number, number];
  // Measured before rounding: a width of 0.5 percent of 1920 is 9.6 pixels and is refused, since
  // 16 are needed.
  const isRegion =
    region.every(isFiniteNumber) &&
    left >= 0 &&
    top >= 0 &&
    left + across <= 100 &&
    top + down <= 100 &&
    (across * width) / 100 >= SMALLEST_SIDE &&
    (down * height) / 100 >= SMALLEST_SIDE;
  if (!isRegion) throw failure('subtitle_search_area_too_small');
  // Start and size are rounded separately, so a region within 100 percent can still stick out. In
  // a picture 35 wide, 50 and 50 percent each give 17.5, rounded to 18, and 18 + 18 = 36 is one
  // too many.
  const pixels = (percent: number, side: number) => Math.round((percent * side) / 100);
  const isInside =
    pixels(left, width) + pixels(across, width) <= width &&
    pixels(top, height) + pixels(down, height) <= height;
  if (!isInside) throw failure('subtitle_search_area_outside');
  const { eraseStartTime: start, eraseEndTime: end } = selection;
  // Without both times the whole film is meant. One time alone isn't completed but refused below.
  if (start === undefined && end === undefined) return;
  const isTime = isFiniteNumber(start) && isFiniteNumber(end) && start >= 0 && end > start;
  // The tolerance takes up rounding in the given time. For a picture of 4 s, 4.0005 passes and
  // 4.002 doesn't.
  if (!isTime || end > expectedFrames / fps + TOLERANCE) {
    throw failure('subtitle_search_times_invalid');
  }
}

/**
 * Only the reference gap and the blend radius have defaults. Any other checked value that is
 * absent makes the whole section count as unconfigured, and keys that aren't checked are passed on
 * unchanged.
 */
function removalSettings(given: unknown): RemovalSettings {
  const settings: JsonObject = {
    ...objectOf(given),
    maximumReferenceGapSeconds: objectOf(given).maximumReferenceGapSeconds ?? 1,
    blendRadius: objectOf(given).blendRadius ?? 3,
  };
  // The type is tested as well as the value, so the text "4" isn't taken for the number 4. With a
  // step of 8, 512 passes and 500 doesn't, as 500 leaves 4.
  const isWhole = (key: string, least: number, most: number, step = 1) => {
    const value = Number(settings[key]);
    return typeof settings[key] === 'number' && value >= least && value <= most && value % step === 0;
  };
  // Unlike the others this may be a fraction: above 0 and up to 2.
  const gap = settings.maximumReferenceGapSeconds;
  const isSound =
    settings.engine === 'ppocr-lama-temporal' &&
    ['auto', 'cuda', 'cpu'].includes(settings.device as string) &&
    isWhole('threads', 1, 4) &&
    isWhole('neighborRadius', 1, 3) &&
    isWhole('maximumModelSide', 64, 1024, 8) &&
    isWhole('blendRadius', 1, 8) &&
    isFiniteNumber(gap) &&
    gap > 0 &&
    gap <= 2;
  if (!isSound) throw failure('subtitle_removal_unconfigured');
  return settings as RemovalSettings;
}

/**
 * The name must be a bare file name, because it is joined to model folders and must not lead out
 * of them. Backslashes are refused on every system, even where basename takes them for ordinary
 * letters. The digest has to be 64 lowercase hex digits.
 */
function isModelDeclaration(declared: unknown): declared is ModelDeclaration {
  const { fileName, sha256, size } = objectOf(declared);
  const isPlain =
    isNonEmptyText(fileName) && basename(fileName) === fileName && !/[\\/]|^\.\.?$/.test(fileName);
  return isPlain && /^[0-9a-f]{64}$/.test(String(sha256)) && isPositiveWhole(size);
}

/**
 * A trace that can't be had as a small text, with 64 KiB as the limit, fails as unrecorded. Text
 * that isn't JSON throws the parser's own error.
 */
function readTrace(file: string): JsonObject {
  const text = smallTextOf(file, MAX_TRACE_BYTES);
  if (text === undefined) throw failure('subtitle_removal_unrecorded');
  return objectOf(JSON.parse(text));
}

/** What was done, for whoever looks at the result later. A program that tells something else has not done it. */
function removalRecord(
  { device, summary: told }: JsonObject,
  {
    selection,
    settings,
    timeline,
  }: { selection: JsonObject; settings: RemovalSettings; timeline: VideoTimeline },
): JsonObject {
  const summary = objectOf(told);
  const { frames, detectedBoxes, maskedPixels, temporalPixels, modelPixels, boundaryMatchedPixels } = summary;
  // Three things must agree: as many frames as were measured, at least one box found, and each
  // masked pixel filled in exactly one way. With 1000 masked pixels, 900 from other frames and 100
  // from the model pass; 900 and 90 don't.
  const isWhole =
    frames === timeline.expectedFrames &&
    Boolean(detectedBoxes) &&
    maskedPixels === Number(temporalPixels) + Number(modelPixels);
  if (!isWhole) throw failure('subtitle_removal_incomplete');
  const usedModel = Number(modelPixels) > 0;
  // The device matters only if the model filled something. A film set to cuda but mended wholly
  // from other frames may report cpu; with a single model pixel that is refused.
  const isExpected = !usedModel || settings.device === 'auto' || device === settings.device;
  if ((device !== 'cpu' && device !== 'cuda') || !isExpected) {
    throw failure('subtitle_removal_device_changed');
  }
  // In inpaint mode the user's region is itself the mask, so the record claims neither text
  // detection nor recognition.
  const isRegion = selection.eraseMode === 'inpaint';
  // A role without a declaration gives undefined, which is how an unused recognizer shows.
  const digest = (role: Role) => (isObject(settings[role]) ? settings[role].sha256 : undefined);
  return withoutAbsent({
    method: isRegion ? 'region-optical-flow-lama' : 'ppocr-optical-flow-lama',
    restorationVersion: 4,
    automaticTextDetection: !isRegion,
    textRecognition: !isRegion && digest('recognizer') !== undefined,
    maskSource: isRegion ? 'user-region' : 'detected-text',
    temporalRestoration: true,
    boundaryMatchingUsed: Number(boundaryMatchedPixels) > 0,
    neuralTemporalModel: false,
    neuralRepairUsed: usedModel,
    device,
    detectorSha256: digest('detector'),
    repairSha256: digest('repair'),
    recognizerSha256: digest('recognizer'),
    summary,
    startTime: selection.eraseStartTime,
    endTime: selection.eraseEndTime,
  });
}
