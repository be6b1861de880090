// A picture of a model beside its reference: the pixels are compared elsewhere, and what comes back is believed only as a whole.
import { hasOnly, isFiniteNumber, isObject, isText, isTextUpTo, type JsonObject } from '../../json-values.ts';
import type {
  DirectorComparisonFailure,
  DirectorComparisonMetrics,
  DirectorComparisonRequest,
} from '../../media/director-snapshots.ts';
import { randomUUID } from '../../values/random-uuid.ts';
import { DirectorError } from './scene.ts';

export interface ComparisonAuthority {
  compare?(
    request: DirectorComparisonRequest,
  ): Promise<DirectorComparisonMetrics | DirectorComparisonFailure>;
  cancel?(requestId: string): unknown;
}

const LONGEST_PATH = 320;
const ELSEWHERE = /^(?:data:|[a-z]:|[\\/])/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no path has one
const UNSAFE = /^\.{0,2}$|[:\u0000-\u001f]/;
const UPLOADS = '.vesk/.tmp/uploads/';
const SEPARATE_CAPTURE = /^capture-[A-Za-z0-9_-]+-f\d+\.jpg$/;

export function checkComparisonPath(value: unknown, kind: 'render' | 'reference'): string {
  const refuse = (code: string, message: string) => new DirectorError(code, message, { phase: 'input' });
  if (!isTextUpTo(value, LONGEST_PATH) || value === '' || ELSEWHERE.test(value)) {
    throw refuse('INVALID_PATH', `${kind}Path must be a bounded workspace-relative JPEG`);
  }
  const segments = value.split(/[\\/]+/);
  if (segments.some((segment) => UNSAFE.test(segment)) || !/\.jpe?g$/i.test(value)) {
    throw refuse('INVALID_PATH', `${kind}Path is unsafe or not JPEG`);
  }
  const path = segments.join('/');
  if (kind === 'render' && !(path.startsWith(UPLOADS) && SEPARATE_CAPTURE.test(segments.at(-1)!))) {
    throw refuse('INVALID_RENDER_ARTIFACT', 'renderPath must be a D-05 separate capture artifact');
  }
  return path;
}

export async function compareModelCapture(
  { projectId, renderPath: render, referencePath: reference }: JsonObject,
  signal: AbortSignal,
  authority: ComparisonAuthority,
): Promise<DirectorComparisonMetrics> {
  const renderPath = checkComparisonPath(render, 'render');
  const referencePath = checkComparisonPath(reference, 'reference');
  const aborted = (message: string) => new DirectorError('WORKER_ABORTED', message, { phase: 'worker' });
  if (signal.aborted) throw aborted('comparison was aborted before execution');
  if (!authority.compare) {
    const message = 'controlled Python comparison authority is unavailable';
    throw new DirectorError('COMPARE_AUTHORITY_NOT_READY', message, { phase: 'readiness' });
  }
  const requestId = randomUUID().replaceAll('-', '');
  const cancel = () => void Promise.resolve(authority.cancel?.(requestId)).catch(() => {});
  signal.addEventListener('abort', cancel, { once: true });
  let answer: DirectorComparisonMetrics | DirectorComparisonFailure;
  try {
    answer = await authority.compare({ requestId, projectId: String(projectId), renderPath, referencePath });
  } finally {
    signal.removeEventListener('abort', cancel);
  }
  if (signal.aborted) throw aborted('comparison was aborted');
  if (answer?.ok === false) {
    const {
      code = 'COMPARE_FAILED',
      message = 'comparison authority failed',
      phase = 'worker',
    } = answer.error ?? {};
    throw new DirectorError(code, message, { phase });
  }
  return checkComparisonAnswer(answer);
}

const MEMBERS = [
  'ok',
  'silhouette_iou',
  'color_similarity',
  'composite_score',
  'aspect_ratio',
  'grid_diff_4x4_row_major',
  'worst_cell',
  'verdict',
  'caveat',
];
export const isRounded = (value: unknown): value is number =>
  isFiniteNumber(value) && Math.abs(value - Math.round(value * 1000) / 1000) < 1e-10;
export const isShare = (value: unknown): value is number => isRounded(value) && value >= 0 && value <= 1;
const isRatio = (value: unknown): value is number => isRounded(value) && value > 0;

export function checkComparisonAnswer(answer: unknown): DirectorComparisonMetrics {
  const require: (condition: boolean, message: string) => asserts condition = (condition, message) => {
    if (condition) return;
    throw new DirectorError('INVALID_SURFACE_ACK', `model.compare ${message}`, { phase: 'protocol' });
  };
  const hasExactly = (value: JsonObject, names: readonly string[]) =>
    Object.keys(value).length === names.length && hasOnly(value, names);
  require(isObject(answer), 'acknowledgement must be an object');
  require(hasExactly(answer, MEMBERS), 'acknowledgement contains missing or extra fields');
  const { aspect_ratio: aspect, grid_diff_4x4_row_major: grid, worst_cell: worst, verdict, caveat } = answer;
  const scalars = [answer.silhouette_iou, answer.color_similarity, answer.composite_score];
  require(answer.ok === true && scalars.every(isShare), 'scalar metrics are invalid');
  require(isObject(aspect), 'aspect metrics are invalid');
  require(hasExactly(aspect, [
    'delta_ratio',
    'reference',
    'render',
  ]), 'aspect metrics contain missing or extra fields');
  require(isRatio(aspect.render) &&
    isRatio(aspect.reference) &&
    isShare(aspect.delta_ratio), 'aspect metrics are invalid');
  require(Array.isArray(grid) && grid.length === 16 && grid.every(isShare), 'grid metrics are invalid');
  const largest = Math.max(...(grid as number[]));
  const at = (grid as number[]).indexOf(largest);
  require(isObject(worst) &&
    hasExactly(worst, ['col', 'diff', 'row']) &&
    worst.row === Math.floor(at / 4) &&
    worst.col === at % 4 &&
    worst.diff === largest, 'worst cell is invalid');
  const isVerdict = verdict === 'strong' || verdict === 'moderate' || verdict === 'weak';
  require(isVerdict && isText(caveat) && caveat.includes('final acceptance'), 'verdict/caveat is invalid');
  return answer as unknown as DirectorComparisonMetrics;
}
