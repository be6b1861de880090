// A picture of a model beside its reference: the pixels are compared elsewhere, and what comes back is believed only as a whole.
import { hasOnly, isFiniteNumber, isObject, isText, isTextUpTo, type JsonObject } from '../../json-values.ts';
import type {
  DirectorComparisonFailure,
  DirectorComparisonMetrics,
  DirectorComparisonRequest,
} from '../../media/director-snapshots.ts';
import { randomUUID } from '../../values/random-uuid.ts';
import { DirectorError } from './scene.ts';

/**
 * Both are optional: without compare the comparison is refused as not ready, without cancel an
 * abort is simply not passed on. The request id ties a cancel to its compare.
 */
export interface ComparisonAuthority {
  compare?(
    request: DirectorComparisonRequest,
  ): Promise<DirectorComparisonMetrics | DirectorComparisonFailure>;
  cancel?(requestId: string): unknown;
}

const LONGEST_PATH = 320;
/**
 * Catches data URLs, drive letters such as "c:" and a leading slash or backslash, in either case.
 */
const ELSEWHERE = /^(?:data:|[a-z]:|[\\/])/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no path has one
const UNSAFE = /^\.{0,2}$|[:\u0000-\u001f]/;
const UPLOADS = '.vesk/.tmp/uploads/';
/**
 * Tested against the last segment alone, for example capture-ab_1-f12.jpg. Folders between the
 * uploads folder and the file are allowed.
 */
const SEPARATE_CAPTURE = /^capture-[A-Za-z0-9_-]+-f\d+\.jpg$/;

/**
 * Returns the path with forward slashes, so use the result and not the value given. A render has
 * to meet stricter rules than a reference.
 */
export function checkComparisonPath(value: unknown, kind: 'render' | 'reference'): string {
  const refuse = (code: string, message: string) => new DirectorError(code, message, { phase: 'input' });
  if (!isTextUpTo(value, LONGEST_PATH) || value === '' || ELSEWHERE.test(value)) {
    throw refuse('INVALID_PATH', `${kind}Path must be a bounded workspace-relative JPEG`);
  }
  // Runs of separators count as one, so both a\b.jpg and a//b.jpg become a/b.jpg.
  const segments = value.split(/[\\/]+/);
  // Segments that are empty, "." or ".." are refused rather than resolved: a/../b.jpg fails even
  // though it would stay inside. A trailing slash leaves an empty last segment and fails as well.
  if (segments.some((segment) => UNSAFE.test(segment)) || !/\.jpe?g$/i.test(value)) {
    throw refuse('INVALID_PATH', `${kind}Path is unsafe or not JPEG`);
  }
  const path = segments.join('/');
  // The prefix is compared after the separators are made uniform, so a path written with
  // backslashes can match too.
  if (kind === 'render' && !(path.startsWith(UPLOADS) && SEPARATE_CAPTURE.test(segments.at(-1)!))) {
    throw refuse('INVALID_RENDER_ARTIFACT', 'renderPath must be a D-05 separate capture artifact');
  }
  return path;
}

/**
 * Paths are checked before anything is asked of the authority. The phase on each error tells how
 * far it came: input, readiness, worker or protocol.
 */
export async function compareModelCapture(
  { projectId, renderPath: render, referencePath: reference }: JsonObject,
  signal: AbortSignal,
  authority: ComparisonAuthority,
): Promise<DirectorComparisonMetrics> {
  const renderPath = checkComparisonPath(render, 'render');
  const referencePath = checkComparisonPath(reference, 'reference');
  const aborted = (message: string) => new DirectorError('WORKER_ABORTED', message, { phase: 'worker' });
  // A signal that is already aborted won't fire its event for a listener added later, so it has to
  // be asked here.
  if (signal.aborted) throw aborted('comparison was aborted before execution');
  if (!authority.compare) {
    const message = 'controlled Python comparison authority is unavailable';
    throw new DirectorError('COMPARE_AUTHORITY_NOT_READY', message, { phase: 'readiness' });
  }
  const requestId = randomUUID().replaceAll('-', '');
  // Nobody waits for the cancel. Wrapping it takes plain results and promises alike, and a
  // rejection is swallowed so that it doesn't surface as unhandled.
  const cancel = () => void Promise.resolve(authority.cancel?.(requestId)).catch(() => {});
  // Set before the call, so that an abort while it runs reaches the authority.
  signal.addEventListener('abort', cancel, { once: true });
  let answer: DirectorComparisonMetrics | DirectorComparisonFailure;
  try {
    answer = await authority.compare({ requestId, projectId: String(projectId), renderPath, referencePath });
  } finally {
    // Also runs when the call rejects; a signal that outlives this request would otherwise keep
    // the listener.
    signal.removeEventListener('abort', cancel);
  }
  // An abort during the wait wins over whatever answer came back, even a good one.
  if (signal.aborted) throw aborted('comparison was aborted');
  // An answer of undefined passes this test and is refused by the check at the end. For a failure,
  // each missing field gets its own default.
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

/**
 * The answer must have exactly these members: a missing one and an extra one are refused alike.
 */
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
const CELLS_A_ROW = 4;
const VERDICTS: readonly unknown[] = ['strong', 'moderate', 'weak'];

/**
 * At most three decimals: 0.125 passes, while 0.1234 lies 0.0004 from 0.123 and fails. The small
 * tolerance absorbs floating-point error.
 */
const isRounded = (value: unknown): value is number =>
  isFiniteNumber(value) && Math.abs(value - Math.round(value * 1000) / 1000) < 1e-10;
const isShare = (value: unknown): value is number => isRounded(value) && value >= 0 && value <= 1;
const isRatio = (value: unknown): value is number => isRounded(value) && value > 0;
/**
 * Equal counts together with no foreign name mean that no name is missing.
 */
const hasExactly = (value: JsonObject, names: readonly string[]): boolean =>
  Object.keys(value).length === names.length && hasOnly(value, names);

/** What is wrong with it: the part, and how a page tells it. Its worker and the page that shows it both ask. */
export function comparisonFault(answer: unknown): readonly [part: string, text: string] | undefined {
  // Stops at the first fault. Shapes are tested before the values in them, so later lines can rely
  // on what earlier ones found.
  if (!isObject(answer)) return ['scalar metrics', 'acknowledgement must be an object'];
  if (!hasExactly(answer, MEMBERS)) {
    return ['scalar metrics', 'acknowledgement contains missing or extra fields'];
  }
  const { aspect_ratio: aspect, grid_diff_4x4_row_major: grid, worst_cell: worst, verdict, caveat } = answer;
  const scalars = [answer.silhouette_iou, answer.color_similarity, answer.composite_score];
  if (answer.ok !== true || !scalars.every(isShare)) return ['scalar metrics', 'scalar metrics are invalid'];
  if (!isObject(aspect)) return ['aspect metrics', 'aspect metrics are invalid'];
  if (!hasExactly(aspect, ['delta_ratio', 'reference', 'render'])) {
    return ['aspect metrics', 'aspect metrics contain missing or extra fields'];
  }
  // The two ratios may exceed 1, but their delta has to lie from 0 to 1.
  if (!isRatio(aspect.render) || !isRatio(aspect.reference) || !isShare(aspect.delta_ratio)) {
    return ['aspect metrics', 'aspect metrics are invalid'];
  }
  if (!Array.isArray(grid) || grid.length !== CELLS_A_ROW ** 2 || !grid.every(isShare)) {
    return ['grid metrics', 'grid metrics are invalid'];
  }
  // The worst cell is worked out again from the grid. Cells run row by row, so a largest value at
  // index 6 means row 1, column 2, both from 0. Among equal values the first counts, and an answer
  // naming a later one is refused.
  const largest = Math.max(...grid);
  const at = grid.indexOf(largest);
  const isWorst =
    isObject(worst) &&
    hasExactly(worst, ['col', 'diff', 'row']) &&
    worst.row === Math.floor(at / CELLS_A_ROW) &&
    worst.col === at % CELLS_A_ROW &&
    worst.diff === largest;
  if (!isWorst) return ['worst-cell metrics', 'worst cell is invalid'];
  // The caveat must contain these words in lower case, whatever else it says.
  const isTold = VERDICTS.includes(verdict) && isText(caveat) && caveat.includes('final acceptance');
  return isTold ? undefined : ['verdict/caveat', 'verdict/caveat is invalid'];
}

function checkComparisonAnswer(answer: unknown): DirectorComparisonMetrics {
  // Just the text of the fault goes into the message; the part is for other callers.
  const fault = comparisonFault(answer);
  if (fault)
    throw new DirectorError('INVALID_SURFACE_ACK', `model.compare ${fault[1]}`, { phase: 'protocol' });
  return answer as DirectorComparisonMetrics;
}
