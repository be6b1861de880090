// Holds what the picture program says it has done against the job, and against the files that are there.
import { join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import { smallTextOf } from '../../../files/path-facts.ts';
import type { PictureSize } from './operation-adapter.ts';
import { pngSize } from './png-header.ts';
import type { ImageProcessingOutput, ImageProcessingResult } from './processing-request.ts';

export interface ReportedJob {
  readonly operation: string;
  readonly sourceSha256: string;
  readonly workDir: string;
  readonly source: PictureSize | undefined;
  /** Of the results, where it isn't that of the source. */
  readonly output: PictureSize | 'as-reported' | undefined;
}

const MAX_REPORT_BYTES = 65_536;
/**
 * A role that matches becomes a file name with ".png" added, so the pattern also keeps folder
 * separators out of the path. "element-12" passes, "element-a" doesn't.
 */
const LAYER_ROLE = /^(element-\d+|remaining-background|layer-preview)$/;
const MASK_FILE = 'foreground-mask.png';
const MASKED = ['remove-background', 'foreground-background'];

/**
 * Judges the report as a whole first, then each output, then the mask. The first thing that
 * doesn't fit throws, so a caller gets a complete result or none.
 */
export async function readProcessingReport(
  job: ReportedJob,
): Promise<Pick<ImageProcessingResult, 'outputs' | 'provenance' | 'mask'>> {
  const text = smallTextOf(join(job.workDir, 'result.json'), MAX_REPORT_BYTES);
  // There was no usable text within the size limit.
  if (text === undefined) throw failure('picture_tool_record_invalid');
  const report = objectOf(JSON.parse(text));
  // For layers the roles come from the report itself, so a bad layer list is told before a wrong
  // version or source.
  const roles = expectedRoles(job.operation, report);
  const provenance = objectOf(report.provenance);
  const { device, providers = [] } = provenance;
  const outputs = listOf(report.outputs).map(objectOf);
  // The digest ties the report to this very source, so one left by a job on another picture is
  // refused. A report without providers passes, but one that names anything except the CPU
  // provider doesn't.
  const isOurs =
    report.version === 1 &&
    report.sourceSha256 === job.sourceSha256 &&
    device === 'cpu' &&
    Array.isArray(providers) &&
    providers.every((provider) => provider === 'CPUExecutionProvider') &&
    outputs.length === roles.length;
  if (!isOurs) throw failure('picture_tool_output_exchanged');
  const size = expectedSize(job, provenance);
  const checked: ImageProcessingOutput[] = [];
  // Outputs are matched to roles by position: for foreground-background, the background listed
  // first fails. The equal lengths checked above make sure that each index has a role.
  for (const [index, output] of outputs.entries()) {
    checked.push(await checkedOutput(output, roles[index]!, job, size));
  }
  const mask = await checkedMask(job, report.mask);
  return { outputs: checked, provenance, ...(mask && { mask }) };
}

/**
 * Most operations fix their roles beforehand. Only element-layers has a number of results that
 * isn't known, so there the report's own list is taken and held to rules.
 */
function expectedRoles(operation: string, { outputs }: JsonObject): string[] {
  if (operation === 'foreground-background') return ['foreground', 'background'];
  if (operation === 'remove-background') return ['foreground'];
  if (operation !== 'element-layers') return [operation];
  const roles = listOf(outputs).map((output) => String(objectOf(output).role));
  // At least one layer must come before the preview, which is last, and no role may repeat, as two
  // would share a file. ["element-1", "remaining-background", "layer-preview"] passes;
  // ["layer-preview"] alone fails.
  const isList =
    roles.length >= 2 &&
    new Set(roles).size === roles.length &&
    roles.every((role) => LAYER_ROLE.test(role)) &&
    roles.at(-1) === 'layer-preview';
  if (!isList) throw failure('picture_tool_layers_invalid');
  return roles;
}

/**
 * A size given by the job wins over that of the source. With "as-reported", sourceDimensions of
 * [800, 600] give width 800 and height 600. A side that stays unknown is left out, and
 * checkedOutput then refuses the output.
 */
function expectedSize({ output, source }: ReportedJob, provenance: JsonObject): Partial<PictureSize> {
  if (output !== 'as-reported') return output ?? source ?? {};
  const [width, height] = listOf(provenance.sourceDimensions) as number[];
  return { ...(width && { width }), ...(height && { height }) };
}

async function checkedOutput(
  output: JsonObject,
  role: string,
  { operation, workDir }: ReportedJob,
  expected: Partial<PictureSize>,
): Promise<ImageProcessingOutput> {
  // Operations with several results name each file after its role; the others write result.png.
  const named = operation === 'foreground-background' || operation === 'element-layers';
  const file = named ? `${role}.png` : 'result.png';
  // The cast checks nothing; isSide does that below, before the numbers are multiplied.
  const { width, height } = output as unknown as PictureSize;
  const { maximumSide, maximumPixels } = IMAGE_PROCESSING;
  const isSide = (side: unknown) => isWholeNumber(side) && side >= 1 && side <= maximumSide;
  const isExpected =
    output.role === role &&
    output.file === file &&
    width === expected.width &&
    height === expected.height &&
    isSide(width) &&
    isSide(height) &&
    width * height <= maximumPixels;
  if (!isExpected) throw failure('picture_tool_format_invalid');
  const path = join(workDir, file);
  // The report's size is held against the file's own header. A file that isn't a PNG gives
  // undefined, which counts as a mismatch.
  const stored = await pngSize(path);
  if (stored?.width !== width || stored.height !== height) throw failure('picture_tool_size_mismatch');
  // Further fields of the report are kept, but the checked values and the path are laid over them.
  return { ...output, role, file, width, height, path };
}

async function checkedMask(
  { operation, workDir, source }: ReportedJob,
  mask: unknown,
): Promise<ImageProcessingResult['mask']> {
  // A mask is required for the two operations in MASKED and refused for all others, element-layers
  // included.
  const isExpected = MASKED.includes(operation);
  if (mask === undefined && isExpected) throw new Error('FOREGROUND_MASK_OUTPUT_REQUIRED');
  if (mask === undefined) return undefined;
  const { file, width, height } = objectOf(mask);
  const path = join(workDir, MASK_FILE);
  // The mask must have the size of the source. If that is unknown, no mask passes: a reported size
  // differs from undefined here, and a missing one differs from the stored size below.
  const isNamed = isExpected && file === MASK_FILE && width === source?.width && height === source?.height;
  const stored = isNamed ? await pngSize(path) : undefined;
  if (!stored || stored.width !== width || stored.height !== height) {
    throw new Error('FOREGROUND_MASK_OUTPUT_INVALID');
  }
  return { path, ...stored };
}
