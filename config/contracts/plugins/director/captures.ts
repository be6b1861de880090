// Pictures of the stage: which ones are asked for, and whether what was drawn is that.

import { isFiniteNumber, isNonEmptyText, isText, type JsonObject } from '../../json-values.ts';
import type { StagedSnapshots } from '../../media/director-snapshots.ts';
import { DIRECTOR_VIEWS } from '../director-stage-methods.ts';
import { compileCodeModel } from './code-model.ts';
import { resolveCodeModel } from './entities.ts';
import { type DirectorCodeModel, DirectorError, type DirectorScene, type Vector } from './scene.ts';

export type CaptureView = (typeof DIRECTOR_VIEWS)[number];
export interface MultiView {
  readonly label: CaptureView;
  /** From the middle of the model to the camera. */
  readonly direction: Vector;
  readonly up: Vector;
}

const UP: Vector = [0, 1, 0];
/**
 * Typed by view name, so a view added to DIRECTOR_VIEWS does not compile until it has a direction
 * here. The vectors are not of length 1.
 */
const DIRECTIONS: Readonly<Record<CaptureView, Vector>> = {
  front: [0, 0.2, 1],
  back: [0, 0.2, -1],
  left: [-1, 0.2, 0],
  right: [1, 0.2, 0],
  top: [0, 1, 0],
  three_quarter: [0.78, 0.3, 0.78],
  three_quarter_back: [-0.78, 0.3, -0.78],
};
/**
 * From above, the line of sight runs along the usual up vector, which then cannot say how the
 * picture is turned. The top view takes -z as its up instead.
 */
export const DIRECTOR_MULTI_VIEWS: readonly MultiView[] = DIRECTOR_VIEWS.map((label) => ({
  label,
  direction: DIRECTIONS[label],
  up: label === 'top' ? [0, 0, -1] : UP,
}));

export interface SheetCell {
  readonly row: number;
  readonly col: number;
}

/**
 * Cells are filled row by row, counting from 0, and the last row may stay partly empty: 3 views
 * take 2 columns and 2 rows, 5 take 3 and 2, 7 take 4 and 2.
 */
export function contactSheetGrid(count: number): { columns: number; rows: number; cells: SheetCell[] } {
  if (!Number.isInteger(count) || count < 1 || count > DIRECTOR_VIEWS.length) {
    throw new Error('contact sheet requires 1..7 views');
  }
  const columns = count <= 2 ? count : count <= 4 ? 2 : count <= 6 ? 3 : 4;
  const cells = Array.from({ length: count }, (_, index) => ({
    row: Math.floor(index / columns),
    col: index % columns,
  }));
  return { columns, rows: Math.ceil(count / columns), cells };
}

/**
 * Once normalized, atTimes and layout are either both there or both missing.
 */
export interface SnapshotParams {
  readonly cameraId?: string;
  readonly aspect: 'auto' | number;
  readonly atTimes?: readonly number[];
  readonly layout?: 'sheet' | 'separate';
}

const ASPECTS: Readonly<Record<string, number>> = { '16:9': 16 / 9, '4:3': 4 / 3, '1:1': 1 };
/**
 * Limits the times of one snapshot, the files of one model capture and the size of a staged batch
 * alike.
 */
const MOST_CAPTURES = 8;
const MOST_SEPARATE = 3;

/**
 * Checks the options of a snapshot and fills in the usual ones. A name it does not know is passed
 * over here, while normalizeCaptureRequest refuses it.
 */
export function normalizeSnapshotParams(params: JsonObject): SnapshotParams {
  const refuse = (message: string) => new DirectorError('INVALID_PARAMS', message);
  const { cameraId, aspect = 'auto', atTimes, layout } = params;
  if (layout !== undefined && atTimes === undefined) throw refuse('layout requires atTimes');
  if (layout !== undefined && layout !== 'sheet' && layout !== 'separate') {
    throw refuse('layout must be sheet or separate');
  }
  if (cameraId !== undefined && !(isText(cameraId) && cameraId.trim() !== '')) {
    throw refuse('cameraId must be a non-empty string');
  }
  // Only the table's own names count; hasOwn keeps an inherited one such as toString from being
  // looked up. Other text stays as it is and is refused below unless it is auto.
  const shape = isText(aspect) && Object.hasOwn(ASPECTS, aspect) ? ASPECTS[aspect]! : aspect;
  if (shape !== 'auto' && !(isFiniteNumber(shape) && shape > 0)) {
    throw refuse('aspect must be auto, 16:9, 4:3, 1:1, or a finite positive number');
  }
  const view: SnapshotParams = {
    ...(isText(cameraId) && { cameraId: cameraId.trim() }),
    aspect: shape as 'auto' | number,
  };
  if (atTimes === undefined) return view;
  // The times keep their order and their repeats; nothing is sorted here.
  const isSound =
    Array.isArray(atTimes) &&
    atTimes.length >= 1 &&
    atTimes.length <= MOST_CAPTURES &&
    atTimes.every(isFiniteNumber);
  if (!isSound) throw refuse('atTimes must contain 1..8 finite timeline millisecond values');
  if (layout === 'separate' && atTimes.length > MOST_SEPARATE) {
    throw refuse("layout:'separate' allows at most 3 atTimes");
  }
  return { ...view, atTimes: atTimes as number[], layout: layout ?? 'sheet' };
}

/**
 * What normalizeCaptureRequest has checked. The order of models and views is binding: frames and
 * sheets are later compared with it by index.
 */
export interface DirectorCaptureRequest {
  readonly models: readonly DirectorCodeModel[];
  readonly views: readonly CaptureView[];
  readonly size: number;
  readonly layout: 'grid' | 'separate';
}

const CAPTURE_OPTIONS = ['id', 'ids', 'views', 'size', 'layout'];
const USUAL_VIEWS: readonly CaptureView[] = ['front', 'three_quarter', 'left', 'top'];
const SIZE = { usual: 768, least: 256, most: 1280 };
const MOST_MODELS = 4;
const MOST_SEPARATE_VIEWS = 2;

/**
 * Turns the options into a request or throws at the first thing that is wrong, with a code of its
 * own for most causes. It draws nothing, so a bad request costs no rendering.
 */
export function normalizeCaptureRequest(scene: DirectorScene, params: JsonObject): DirectorCaptureRequest {
  const refuse = (code: string, message: string) => new DirectorError(code, message);
  const unknown = Object.keys(params).find((name) => !CAPTURE_OPTIONS.includes(name));
  if (unknown) throw refuse('UNSUPPORTED_CAPTURE_OPTION', `${unknown} is not supported by model.capture`);
  const { codeModels = [] } = scene;
  if (codeModels.length === 0) throw refuse('OBJECT_NOT_FOUND', 'code model not found');
  // The usual values stand in for undefined only. A null goes through to the checks and is refused
  // there.
  const { id, ids, views = USUAL_VIEWS, layout = 'grid', size = SIZE.usual } = params;
  if (id !== undefined && ids !== undefined) throw refuse('INVALID_PARAMS', 'use id or ids, not both');
  const areIds =
    Array.isArray(ids) && ids.length >= 1 && ids.length <= MOST_MODELS && ids.every(isNonEmptyText);
  if (ids !== undefined && !areIds) throw refuse('INVALID_MODEL_BATCH', 'ids must contain 1-4 model ids');
  if (id !== undefined && !isNonEmptyText(id))
    throw refuse('INVALID_PARAMS', 'id must be a non-empty string');
  // Without id and ids, the first code model of the scene is taken.
  const wanted = (ids ?? [id ?? codeModels[0]!.id]) as string[];
  const models = wanted.map((each) => resolveCodeModel(codeModels, each));
  // Compares the models that were found and not the ids as written, since two different texts may
  // lead to one model.
  if (new Set(models).size < models.length) throw refuse('DUPLICATE_MODEL_TARGET', 'duplicate model target');
  // Each model is compiled before anything is drawn, so a broken one is reported with its own
  // first issue and not as a failed picture.
  for (const model of models) {
    const compiled = compileCodeModel(model);
    if (compiled.kind === 'model') continue;
    const [{ code, sourceId, detail }] = compiled.issues as [(typeof compiled.issues)[number]];
    throw refuse(code, `${sourceId}: ${detail}`);
  }
  // Typed loosely so that includes accepts whatever the caller sent.
  const labels: readonly unknown[] = DIRECTOR_VIEWS;
  if (
    !Array.isArray(views) ||
    views.length < 1 ||
    views.length > labels.length ||
    !views.every((view) => labels.includes(view))
  ) {
    throw refuse('INVALID_CAPTURE_VIEW', `views must be a non-empty subset of ${labels.join(',')}`);
  }
  if (new Set(views).size < views.length) throw refuse('DUPLICATE_CAPTURE_VIEW', 'duplicate capture view');
  if (layout !== 'grid' && layout !== 'separate') {
    throw refuse('INVALID_CAPTURE_LAYOUT', 'layout must be grid or separate');
  }
  if (layout === 'separate' && views.length > MOST_SEPARATE_VIEWS) {
    throw refuse('CAPTURE_BATCH_TOO_LARGE', 'separate layout allows at most two views');
  }
  // A grid makes one file for each model, separate one for each model and view. Four models with
  // two views come to exactly eight; the check counts as soon as one of those limits is raised.
  if (models.length * (layout === 'grid' ? 1 : views.length) > MOST_CAPTURES) {
    throw refuse('CAPTURE_BATCH_TOO_LARGE', 'capture artifact batch exceeds eight files');
  }
  if (!Number.isInteger(size) || (size as number) < SIZE.least || (size as number) > SIZE.most) {
    throw refuse('INVALID_CAPTURE_SIZE', 'size must be an integer from 256 to 1280');
  }
  return { models, views, size: size as number, layout };
}

const failed = (message: string) => new DirectorError('CAPTURE_FAILED', message);
const JPEG = 'data:image/jpeg;base64,';

/** As the picture itself says. */
export function jpegDataUrlDimensions(dataUrl: unknown): { width: number; height: number } {
  if (!isText(dataUrl) || !dataUrl.startsWith(JPEG)) throw failed('capture is not JPEG');
  let text: string;
  // atob throws on text that is not base64; the catch turns that into the same error type as the
  // other checks.
  try {
    text = atob(dataUrl.slice(JPEG.length));
  } catch {
    throw failed('capture JPEG base64 is invalid');
  }
  const byte = (at: number) => text.charCodeAt(at);
  // JPEG puts the high byte first: 3 and 0 are read as 768.
  const word = (at: number) => byte(at) * 256 + byte(at + 1);
  const end = text.length;
  // Start marker in front, end marker at the back. Four bytes at least, so that the two cannot
  // overlap.
  const isFramed = end >= 4 && word(0) === 0xffd8 && word(end - 2) === 0xffd9;
  if (!isFramed) throw failed('capture JPEG markers are invalid');
  // Walks from segment to segment up to the frame header. The bound leaves room for the width,
  // whose last byte lies at + 8.
  for (let at = 2; at + 8 < end; ) {
    const marker = byte(at + 1);
    // A byte that is no marker is stepped over singly. Start and end markers carry no length, so
    // only their two bytes are skipped.
    if (byte(at) !== 0xff) at += 1;
    else if (marker === 0xd8 || marker === 0xd9) at += 2;
    else if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      // The frame header holds the length, one byte of precision, then height before width. The
      // three excluded markers lie in the same range but start no frame.
      return { height: word(at + 5), width: word(at + 7) };
    } else {
      const length = word(at + 2);
      // The length counts its own two bytes, so less than 2 is broken, and a segment must not run
      // past the end. Either way the search ends in the error below.
      if (length < 2 || at + 2 + length > end) break;
      // The marker's two bytes are not in the length: a segment at 2 with length 16 is followed by
      // one at 20.
      at += 2 + length;
    }
  }
  throw failed('capture JPEG has no dimensions');
}

/**
 * Width and height are what the maker of the frame states; checkCaptureFrames holds them against
 * the JPEG itself.
 */
export interface CaptureFrame {
  readonly modelId: string;
  readonly view: CaptureView;
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
}

export interface CaptureSheet {
  readonly modelId: string;
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
  readonly grid: readonly (SheetCell & { readonly view: CaptureView })[];
}

export function checkCaptureFrames(
  { models, views, size }: DirectorCaptureRequest,
  frames: readonly CaptureFrame[],
) {
  // Models outside, views inside: models a and b with front and top must come as a front, a top, b
  // front, b top. Later steps rely on this order and do not sort.
  const wanted = models.flatMap(({ id }) => views.map((view) => ({ id, view })));
  if (frames.length !== wanted.length) {
    throw failed('capture frame count does not match the requested model/view product');
  }
  for (const [index, { id, view }] of wanted.entries()) {
    const frame = frames[index]!;
    if (frame.modelId !== id || frame.view !== view) {
      throw failed(`capture frame identity/order mismatch at index ${index}`);
    }
    if (frame.width !== size || frame.height !== size) {
      throw failed(`capture frame dimensions mismatch at index ${index}`);
    }
    // The stated size alone is not enough, so the size in the picture's own header must agree as
    // well.
    const { width, height } = jpegDataUrlDimensions(frame.dataUrl);
    if (width !== size || height !== size) {
      throw failed(`capture frame JPEG dimensions mismatch at index ${index}`);
    }
  }
}

/**
 * The keys come out as view, row, col. checkCaptureSheets compares grids as JSON text, so a sheet
 * whose cells have the same values in another key order does not match.
 */
export const sheetGridOf = (views: readonly CaptureView[]): CaptureSheet['grid'] =>
  contactSheetGrid(views.length).cells.map((cell, index) => ({ view: views[index]!, ...cell }));

/**
 * Checks the frames again, so it holds also when called by itself. The pixels of a sheet are not
 * measured here; stageModelCaptures does that before staging.
 */
export function checkCaptureSheets(
  request: DirectorCaptureRequest,
  frames: readonly CaptureFrame[],
  sheets: readonly CaptureSheet[] = [],
) {
  checkCaptureFrames(request, frames);
  const { models, views, size, layout } = request;
  if (layout === 'separate') {
    if (sheets.length > 0) throw failed('separate capture must not contain contact sheets');
    return;
  }
  if (sheets.length !== models.length) {
    throw failed('grid capture must contain exactly one sheet per model');
  }
  const { columns, rows } = contactSheetGrid(views.length);
  const grid = JSON.stringify(sheetGridOf(views));
  for (const [index, { id }] of models.entries()) {
    const sheet = sheets[index]!;
    if (sheet.modelId !== id) throw failed(`capture sheet identity/order mismatch at index ${index}`);
    // Four views of 768 stand two by two, so the sheet must be 1536 each way.
    if (sheet.width !== columns * size || sheet.height !== rows * size) {
      throw failed(`capture sheet dimensions mismatch at index ${index}`);
    }
    if (JSON.stringify(sheet.grid) !== grid) throw failed(`capture sheet grid mismatch at index ${index}`);
  }
}

/**
 * Takes the whole batch at once. It may refuse by its answer as well as by throwing, and
 * stageFiles deals with both.
 */
export interface StagingAuthority {
  stage(batch: { captures: { id: string; dataUrl: string }[] }): Promise<StagedSnapshots | { ok: false }>;
}

/**
 * Kept apart from DirectorError, so that a stopped capture can be told from a failed one by type,
 * name or code.
 */
export class SurfaceAbortError extends Error {
  override readonly name = 'SurfaceAbortError';
  readonly code: string;
  constructor(message: string, code = 'SURFACE_ABORTED') {
    super(message);
    this.code = code;
  }
}
/**
 * Takes in the platform's own AbortError by its name. The optional step is there because anything
 * may be thrown, even undefined.
 */
const isAbort = (error: unknown): boolean =>
  error instanceof SurfaceAbortError || (error as Error)?.name === 'AbortError';
const stagedPath = (id: string): string => `.vesk/.tmp/uploads/${id}.jpg`;
/**
 * The id becomes part of a file path, so slashes and dots are left out.
 */
const CAPTURE_ID = /^[A-Za-z0-9_-]{1,120}$/;

/**
 * Hands the files over and accepts only the path that follows from each id, in the order given.
 * Callers may therefore join paths and captures by index.
 */
async function stageFiles(
  captures: readonly { id: string; dataUrl: string }[],
  authority: StagingAuthority | undefined,
  texts: { failure: string; paths: string },
): Promise<readonly string[]> {
  const refuse = (message: string) => new DirectorError('UPLOAD_FAILED', message);
  if (!authority) throw refuse('Director temporary staging authority is unavailable');
  let answer: StagedSnapshots | { ok: false };
  try {
    answer = await authority.stage({ captures: captures.map(({ id, dataUrl }) => ({ id, dataUrl })) });
  } catch (error) {
    // An abort goes on unchanged, so that it is not reported as a failed upload.
    if (isAbort(error)) throw error;
    throw refuse(texts.failure);
  }
  // A refusal becomes an empty list, which fails the count below and ends in the error about
  // paths.
  const paths = answer.ok ? answer.paths : [];
  const areSound =
    paths.length === captures.length && captures.every(({ id }, index) => paths[index] === stagedPath(id));
  if (!areSound) throw refuse(texts.paths);
  return paths;
}

export interface SnapshotCapture {
  readonly id: string;
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
  readonly cells?: readonly (SheetCell & { readonly tMs: number })[];
  readonly tMs?: number;
}

export async function stageSnapshotCaptures(
  captures: readonly SnapshotCapture[],
  revision: number,
  authority: StagingAuthority | undefined,
) {
  // Ids must differ because each one names a file: two alike would ask for the same path.
  const isSound =
    Number.isInteger(revision) &&
    captures.length >= 1 &&
    captures.length <= MOST_CAPTURES &&
    new Set(captures.map(({ id }) => id)).size === captures.length &&
    captures.every(
      ({ id, dataUrl, width, height }) =>
        CAPTURE_ID.test(id) && dataUrl.startsWith(JPEG) && width >= 1 && height >= 1,
    );
  if (!isSound) throw failed('Director JPEG capture batch is invalid');
  const paths = await stageFiles(captures, authority, {
    failure: 'Director temporary JPEG staging failed',
    paths: 'Director staging returned invalid temporary evidence paths',
  });
  const staged = captures.map(({ width, height, cells, tMs }, index) => ({
    path: paths[index]!,
    width,
    height,
    ...(cells && { cells }),
    ...(tMs !== undefined && { tMs }),
  }));
  return { revision, staged };
}

const NONCE = /^[A-Za-z0-9_-]{8,80}$/;
const GRID_HINT = 'Open the JPEG and inspect every labeled view; capture success is not a visual verdict.';
const BATCH_HINT = 'Open every JPEG; capture success is not a visual verdict.';

/**
 * The entryRevision is the revision of the scene when the capture began; it goes into the answer
 * and into each artifact.
 */
interface ModelCapture {
  request: DirectorCaptureRequest;
  frames: readonly CaptureFrame[];
  sheets?: readonly CaptureSheet[];
  entryRevision: number;
  authority: StagingAuthority | undefined;
  signal: AbortSignal;
  nonce?: string;
}

/**
 * Checks the finished pictures once more, names and stages them, then shapes the answer by the
 * number of models and the layout.
 */
export async function stageModelCaptures(capture: ModelCapture): Promise<JsonObject> {
  const { request, frames, sheets = [], entryRevision: revision, authority, signal } = capture;
  requireRunning(signal);
  checkCaptureSheets(request, frames, sheets);
  // Makes the file names of this batch differ from those of others. Three random numbers with
  // hyphens have at most 32 characters, well within the pattern.
  const nonce = capture.nonce ?? crypto.getRandomValues(new Uint32Array(3)).join('-');
  if (!NONCE.test(nonce)) throw failed('capture identity generator returned an invalid nonce');
  const { models, layout } = request;
  // In a grid layout only the sheets are staged; the frames have done their work by then.
  const files =
    layout === 'separate'
      ? frames.map((frame, index) => ({ ...frame, id: `capture-${nonce}-f${index}` }))
      : sheets.map((sheet, index) => ({ ...sheet, id: `capture-${nonce}-m${index}-grid` }));
  if (files.length < 1 || files.length > MOST_CAPTURES)
    throw failed('model capture artifact batch is invalid');
  // For sheets this is the first look at the size inside the JPEG.
  for (const { id, dataUrl, width, height } of files) {
    const own = jpegDataUrlDimensions(dataUrl);
    if (own.width !== width || own.height !== height) throw failed(`JPEG dimensions do not match ${id}`);
  }
  const paths = await stageFiles(files, authority, {
    failure: 'model capture staging failed',
    paths: 'model capture staging returned invalid paths',
  });
  // The files may be written by now, so this abort has a code of its own: the caller cannot take
  // it that nothing happened.
  if (signal.aborted) {
    throw new SurfaceAbortError(
      'staging completed after abort; outcome unknown',
      'SURFACE_ABORTED_AFTER_AUTHORITY_WRITE',
    );
  }
  // What is left in file holds the picture data as well. Only view or grid is taken from it, so
  // the data does not get into the answer.
  const artifacts = files.map(({ id, modelId, width, height, ...file }, index) => ({
    artifactId: id,
    modelId,
    path: paths[index]!,
    mime: 'image/jpeg',
    width,
    height,
    provenance: { source: 'model.capture', sourceModelId: modelId, sceneRevision: revision },
    ...('view' in file ? { view: file.view } : { grid: file.grid }),
  }));
  const [first] = models;
  if (models.length > 1) {
    const results = models.map(({ id, referencePath = null }) => ({
      id,
      artifacts: artifacts.filter(({ modelId }) => modelId === id),
      referencePath,
    }));
    return { ok: true, layout, results, revision, hint: BATCH_HINT };
  }
  // With a single model its id stands once at the top of the answer, so the artifacts drop theirs.
  const own = artifacts.map(({ modelId: _, ...artifact }) => artifact);
  const { id, referencePath = null } = first!;
  if (layout === 'separate') return { ok: true, id, captures: own, referencePath, revision };
  // One model in a grid has exactly one sheet, so its artifact is spread into the answer itself.
  return { ok: true, id, ...own[0], referencePath, revision, hint: GRID_HINT };
}

/**
 * Reads the signal anew at each call, so it has to be called again after every wait.
 */
export function requireRunning({ aborted }: AbortSignal, message = 'capture aborted'): void {
  if (aborted) throw new SurfaceAbortError(message);
}

export interface ModelCapturePipeline {
  data: DirectorScene;
  params: JsonObject;
  /**
   * May give undefined or no frames while the engine is not ready; captureCodeModels makes
   * ENGINE_NOT_READY of both.
   */
  capture(
    request: DirectorCaptureRequest,
  ): Promise<readonly CaptureFrame[]> | readonly CaptureFrame[] | undefined;
  composeSheets(
    request: DirectorCaptureRequest,
    frames: readonly CaptureFrame[],
    signal: AbortSignal,
  ): Promise<readonly CaptureSheet[]>;
  currentRevision: number;
  authority: StagingAuthority | undefined;
  signal: AbortSignal;
}

/**
 * Leads a capture through request, frames, sheets and staging. After each wait the abort signal is
 * asked again, so that a stopped capture does not go on to the next costly step.
 */
export async function captureCodeModels(pipeline: ModelCapturePipeline): Promise<JsonObject> {
  // The revision is read before the first wait, so the answer names the one at which the capture
  // started.
  const { data, params, signal, authority, currentRevision } = pipeline;
  const request = normalizeCaptureRequest(data, params);
  requireRunning(signal);
  const frames = await pipeline.capture(request);
  if (!frames?.length) {
    throw new DirectorError('ENGINE_NOT_READY', 'Director code-model WebGL capture is not ready');
  }
  // Comes before the sheets are composed, so that none is made of wrong or misplaced frames.
  checkCaptureFrames(request, frames);
  requireRunning(signal);
  const sheets = request.layout === 'grid' ? await pipeline.composeSheets(request, frames, signal) : [];
  checkCaptureSheets(request, frames, sheets);
  requireRunning(signal);
  return stageModelCaptures({ request, frames, sheets, entryRevision: currentRevision, authority, signal });
}
