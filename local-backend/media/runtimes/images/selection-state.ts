// What a selection model has left of a picture, for a later selection to go on from. It only serves for the same picture and
// the same model, down to their bytes.
import {
  equalJson,
  hasOnly,
  isCount,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import type { ForegroundSelection } from '../../../../config/contracts/media/image-processing/foreground.ts';
import { smallTextOf } from '../../../files/path-facts.ts';
import type { MaskProducts } from './product-files.ts';

/** What a selection is made of. */
export interface SelectionJob {
  /**
   * Compared as plain text with the state's own digest, so a picture that looks the same but was
   * saved again with other bytes does not qualify.
   */
  readonly canonicalSourceSha256: string;
  readonly dimensions: readonly [width: number, height: number];
  readonly products: MaskProducts;
  /** None when only the mask of an earlier cut-out is corrected. */
  readonly selection?: ForegroundSelection;
}

const SCHEMA = 'fabrio.object-selection-state.v1';
const MEMBERS = [
  'schema',
  'canonicalSourceSha256',
  'sourceDimensions',
  'selectionProduct',
  'processorGeometry',
  'shape',
  'encoding',
  'data',
];
/**
 * Room for the largest data allowed: 65,536 values of 4 bytes are 262,144 bytes, or 349,528
 * characters in base64, which leaves the rest of the JSON ample space below 524,288.
 */
const MAX_BYTES = 512 * 1024;
const MOST_VALUES = 65_536;
const LONGEST_SIDE = 8192;
const FLOAT_BYTES = 4;

/**
 * Returns nothing when the state may be used and throws otherwise. Identity is tested before shape
 * and shape before values, so the error names the first rule broken; text that isn't JSON fails
 * with the parser's own error.
 */
export function validateSelectionState(file: string, job: SelectionJob): void {
  const invalid = (problem = '') => new Error(`OBJECT_MATTE_NATIVE_STATE_${problem}INVALID`);
  const text = smallTextOf(file, MAX_BYTES);
  if (!text) throw invalid();
  const state: unknown = JSON.parse(text);
  if (!isOfJob(state, job)) throw invalid('IDENTITY_');
  const { shape, data, processorGeometry } = state;
  const [rows, columns, ...more] = listOf(shape);
  const isShape = isCount(rows) && isCount(columns) && more.length === 0;
  // Anything but two counts gives 0 and fails the range below, as [256, 257] does with 65,792.
  const count = isShape ? rows * columns : 0;
  const isSized = count >= 1 && count <= MOST_VALUES;
  if (!isGeometry(processorGeometry, job) || !isSized || typeof data !== 'string') throw invalid('SHAPE_');
  const values = Buffer.from(data, 'base64');
  // Node skips characters that aren't base64 instead of failing, so the bytes are encoded again
  // and must give the same text. A shape of [2, 3] needs exactly 24 bytes.
  const isWhole = values.length === count * FLOAT_BYTES && values.toString('base64') === data;
  if (!isWhole) throw invalid('SHAPE_');
  for (let at = 0; at < values.length; at += FLOAT_BYTES) {
    if (!Number.isFinite(values.readFloatLE(at))) throw invalid('VALUES_');
  }
}

function isOfJob(state: unknown, job: SelectionJob): state is JsonObject {
  const { productId, files } = job.products.selection;
  return (
    hasOnly(state, MEMBERS) &&
    Object.keys(state).length === MEMBERS.length &&
    state.schema === SCHEMA &&
    state.canonicalSourceSha256 === job.canonicalSourceSha256 &&
    equalJson(state.sourceDimensions, job.dimensions) &&
    equalJson(state.selectionProduct, { productId, files }) &&
    state.encoding === 'float32-le-base64'
  );
}

/**
 * The job holds width before height, the state height before width: a picture of 1920 by 1080 must
 * stand here as [[1080, 1920]].
 */
function isGeometry(geometry: unknown, { dimensions: [width, height] }: SelectionJob): boolean {
  const { orientation, originalSizes, pixelValuesShape } = objectOf(geometry);
  const sizes = listOf(pixelValuesShape);
  return (
    orientation === 'exif-transposed-rgb' &&
    equalJson(originalSizes, [[height, width]]) &&
    sizes.length === 4 &&
    sizes[0] === 1 &&
    sizes[1] === 3 &&
    sizes.every((size) => isWholeNumber(size) && size >= 1 && size <= LONGEST_SIDE)
  );
}
