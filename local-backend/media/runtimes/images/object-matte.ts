/*
 * Cuts an object out of a picture from a few hints: one model selects it, another one refines its edge. Their program reads "object-matte-job.json", and leaves the mask, its record, and what a later selection can go on from.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  hasOnly,
  isCount,
  isNonEmptyText,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { ForegroundSelection } from '../../../../config/contracts/media/image-processing/foreground.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { isFile, smallJsonOf } from '../../../files/path-facts.ts';
import { SELECTION_INCOMPLETE } from '../../transform/transform-operations.ts';
import { createPythonFinder } from '../find-python.ts';
import { findWorker } from '../worker-folders.ts';
import {
  describedBy,
  executeObjectMatte,
  OBJECT_MATTE_MODULES,
  type ProductModelOptions,
  withModelPython,
} from './model-worker.ts';
import type { AdapterContext, ImageOperationAdapter, MaskReceipt, MaskRequest } from './operation-adapter.ts';
import { resolveMaskProducts } from './product-files.ts';
import { type SelectionJob, validateSelectionState } from './selection-state.ts';

/**
 * Looked up by `findWorker` among the worker folders of the options.
 */
const WORKER = 'image-processing/object_matte.py';
const RUNTIME_UNAVAILABLE = 'OBJECT_MATTE_RUNTIME_UNAVAILABLE';
/**
 * The record of the program has to carry this very text, both when it has finished and when it has
 * failed, so a change here needs the same change in the program.
 */
const SCHEMA = 'fabrio.object-alpha-matte.v1';
/**
 * The program leaves this file in the work folder. A later job can name it as its
 * `selectionState`.
 */
const STATE = 'object-selection-state.json';
const INPUT = 'object-matte-input.json';
const EXECUTION = 'object-matte-execution.json';
const MAX_RECORD_BYTES = 65_536;
/**
 * The one error of the program that is turned into advice for a person. Any other is passed on as
 * it came.
 */
const TOO_FEW_REGIONS = 'OBJECT_MATTE_TRIMAP_REQUIRES_THREE_REGIONS';
/** Of what a selection parts a picture into, in the words of the message. */
const REGIONS = { background: '明确背景', unknown: '可细化边缘', foreground: '明确主体' };

/**
 * Both methods go through `plan`: `describe` only to see whether it throws, `prepareMask` to use
 * what it finds. What counts as available is thus what a run would start. `run` can be replaced,
 * and is the program with its usual limits otherwise.
 */
export function createObjectAlphaMatteRuntime(options: ProductModelOptions): ImageOperationAdapter {
  const { run = executeObjectMatte, env = process.env, toolRoot } = options;
  const findPython = createPythonFinder(options);

  // Checks the registry first, then the worker, the model files and last the Python, and throws at
  // the first that is lacking. Through `describedBy` that error becomes the `problem` of the
  // state.
  async function plan({ managedRoot, declaration }: AdapterContext) {
    const found = await options.getModelProductConfiguration?.();
    if (found?.status !== 'valid') throw new Error('OBJECT_MATTE_CONFIGURATION_UNAVAILABLE');
    const worker = findWorker(WORKER, options);
    if (!worker) throw new Error(RUNTIME_UNAVAILABLE);
    const places = { managedRoot, ...(toolRoot && { toolRoot }) };
    const wish = { modules: OBJECT_MATTE_MODULES, code: RUNTIME_UNAVAILABLE };
    // The files are resolved before the Python is looked for, so a lacking model is told ahead of
    // a lacking Python.
    const planned = await withModelPython(findPython, wish, () =>
      resolveMaskProducts(found.configuration, declaration, places),
    );
    return { worker, ...planned };
  }

  // Writes the job, runs the program, and believes its result only when the record that it left
  // belongs to this job. With hints it also checks the new state and lists the files to keep.
  async function prepareMask(request: MaskRequest): Promise<MaskReceipt> {
    const { workDir, output, settings, dimensions, signal, maskSource } = request;
    const { python, worker, products } = await plan(request);
    const selection = settings.foregroundSelection as ForegroundSelection | undefined;
    // What a saved state is measured against: the same object serves for the state that comes in,
    // the one that goes out, and the records of the program.
    const job: SelectionJob = {
      canonicalSourceSha256: request.sourceSha256,
      dimensions: [dimensions.width, dimensions.height],
      products,
      ...(selection && { selection }),
    };
    const state = maskSource?.selectionState;
    // Before anything is written or started, so a state of another picture costs no model run.
    if (state) validateSelectionState(state.path, job);
    // The hash below is taken of this exact string, so it must be written as it is and not be put
    // together a second time.
    const text = JSON.stringify({ ...job, source: request.source, output, workDir, ...goneOnFrom(request) });
    const file = join(workDir, 'object-matte-job.json');
    // With `wx` the write fails when the file exists: a work folder serves one job, and a second
    // one can't slip under the records of the first.
    await writeFile(file, text, { flag: 'wx' });
    // The program repeats this in its record. A record from a job with other hints, files or
    // folders has another fingerprint and is not taken for this one.
    const fingerprint = sha256(text);
    const limits = { env, ...(signal && { signal }) };
    // `-s` leaves out the packages of the user's own folder, as it did when the Python was chosen;
    // `-B` writes no bytecode beside the worker. When the run fails, its record may tell that the
    // hints were too few; if it doesn't, the first error is thrown on.
    await run(python, ['-s', '-B', '-X', 'utf8', worker, '--job', file], limits).catch((error) => {
      throw selectionQualityFailure(workDir, job, fingerprint) ?? error;
    });
    const { method, preprocessingVersion } = recordOf(workDir, job, fingerprint);
    const receipt = { path: output, channel: 'alpha', method, preprocessingVersion } as const;
    // Without hints there is nothing that could be told anew to go on from here.
    if (!selection) return receipt;
    // The new state has to pass the same check that a later job makes before it goes on from it,
    // so what is handed out as an attachment can be used again.
    validateSelectionState(join(workDir, STATE), job);
    const { canonicalSourceSha256 } = job;
    // Put together from a few members, and not copied from the job, whose text is full of local
    // paths.
    await writeFile(
      join(workDir, INPUT),
      JSON.stringify({ canonicalSourceSha256, dimensions: job.dimensions, selection }),
    );
    const attachments = [
      { file: STATE, role: 'object-selection-state', mimeType: 'application/json' },
      { file: INPUT, role: 'mask-execution-input', mimeType: 'application/json' },
      { file: 'instance-mask.png', role: 'instance-mask', mimeType: 'image/png' },
    ];
    return { ...receipt, attachments };
  }

  return Object.freeze({
    describe: describedBy(plan),
    prepareMask,
  });
}

/** The files of an earlier cut-out, and what is to be changed of it. */
function goneOnFrom({ maskSource = {}, settings }: MaskRequest): JsonObject {
  // Each of the three is passed on only when the request has it. A member that is undefined, such
  // as `strokes` without corrections, is dropped by `JSON.stringify` and doesn't change the
  // fingerprint.
  const { selectionState, edgeRefinement, path, kind } = maskSource;
  const { edgePixels } = objectOf(settings.foregroundEdgeRefinement);
  const { strokes } = objectOf(settings.foregroundCorrections);
  return {
    ...(selectionState && { selectionState: selectionState.path }),
    ...(edgeRefinement && { edgeRefinement: { edgePixels, instance: edgeRefinement.instance.path } }),
    ...(path && { mask: { path, kind, strokes } }),
  };
}

/** What the program tells of its work, when it is of this job and there is a mask. */
function recordOf(workDir: string, job: SelectionJob, fingerprint: string) {
  // Read only after a run that ended well. An exit without an error isn't enough: schema, status,
  // fingerprint, source and device must all match, and the mask must be there as a file.
  const record = objectOf(smallJsonOf(join(workDir, EXECUTION), MAX_RECORD_BYTES));
  const { method, preprocessingVersion } = record;
  const isOurs =
    record.schema === SCHEMA &&
    record.status === 'completed' &&
    record.jobFingerprint === fingerprint &&
    record.canonicalSourceSha256 === job.canonicalSourceSha256 &&
    record.device === 'cpu' &&
    isNonEmptyText(method) &&
    isNonEmptyText(preprocessingVersion);
  if (!isOurs || !isFile(join(workDir, 'selection-alpha.png')))
    throw new Error('OBJECT_MATTE_OUTPUT_INVALID');
  return { method, preprocessingVersion };
}

/** Says which part of the picture the hints have left out, when that was measured for this very job; otherwise nothing. */
export function selectionQualityFailure(
  workDir: string,
  job: SelectionJob,
  jobFingerprint: string,
): Error | undefined {
  const record = objectOf(smallJsonOf(join(workDir, EXECUTION), MAX_RECORD_BYTES));
  // Whether the job went on from an earlier state. The program has to say the same of itself.
  const nativePriorUsed = job.selection?.state !== undefined;
  // The work that is done when the regions are counted: one selection, and no refinement of the
  // edge yet. A record with other numbers stopped somewhere else.
  const execution = {
    modelLoads: 1,
    selectionImageEncoderCalls: 1,
    selectionMaskDecoderCalls: 1,
    alphaMattingCalls: 0,
  };
  const expected: JsonObject = {
    schema: SCHEMA,
    status: 'failed-no-retry',
    error: TOO_FEW_REGIONS,
    device: 'cpu',
    canonicalSourceSha256: job.canonicalSourceSha256,
    jobFingerprint,
    nativePriorUsed,
    ...execution,
  };
  // Compared strictly, so a member that is missing fails, and so does "1" for 1. Further members,
  // like the counts themselves, don't matter.
  const isMeasured = Object.entries(expected).every(([member, value]) => record[member] === value);
  const { regionCounts: regions } = record;
  const [width, height] = job.dimensions;
  // Every pixel must be in exactly one region. For 200 × 100 the three counts have to add up to
  // 20,000, or nothing is concluded from them.
  if (!isMeasured || !isRegionCount(regions, width * height)) return undefined;
  // Counts of 0 for the background, 400 for the edge and 19,600 for the subject give
  // `['background']`. The order is that of `REGIONS`.
  const missingRegions = Object.keys(REGIONS).filter((region) => regions[region] === 0);
  // With all three regions present the counts contradict the error, and the caller throws the
  // program's own failure.
  if (missingRegions.length === 0) return undefined;
  const names = missingRegions.map((region) => REGIONS[region as keyof typeof REGIONS]).join('、');
  const told = failure(SELECTION_INCOMPLETE, { names });
  const nativeStateAssetId = job.selection?.state?.assetId;
  const diagnostics = {
    dimensions: job.dimensions,
    regions,
    missingRegions,
    nativePriorUsed,
    ...(nativeStateAssetId && { nativeStateAssetId }),
    execution,
  };
  // Stays the same error, with its code and message, and carries the details along. Both levels
  // say that trying again unchanged is of no use.
  return Object.assign(told, {
    retryGeneration: false,
    nativeTransformFailure: {
      code: SELECTION_INCOMPLETE,
      message: told.message,
      noRetry: true,
      retryGeneration: false,
      outputProduced: false,
      diagnostics,
    },
  });
}

/**
 * `isCount` is asked of all three before they are added, so the sum never meets something that is
 * no count.
 */
function isRegionCount(counts: unknown, pixels: number): counts is Record<string, number> {
  const regions = Object.keys(REGIONS);
  if (!hasOnly(counts, regions)) return false;
  const found = regions.map((region) => counts[region]);
  return found.every(isCount) && found.reduce((sum, count) => sum + count, 0) === pixels;
}
