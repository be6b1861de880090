// How long the film of a shot becomes: as its place in the script says, or the nearest that its model can make.
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import { controlsOfMode } from '../../../config/contracts/models/parameter-intent.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { nodeProductSelection } from '../../media-actions/products/product-selection.ts';
import { readNodeModelProduct } from '../../media-actions/products/read-product.ts';
import { providerMediaCapabilities } from '../../model-routes/capabilities/model-capabilities.ts';
import { wishedLength } from '../../model-routes/capabilities/wished-length.ts';
import type { Clip } from './clip-order.ts';

export interface ShotLength {
  readonly wished: number;
  /** What is sent. */
  readonly seconds: number;
  /** All that the model can make, such as "5, 10" or "4–12". */
  readonly lengths: string;
}

type Range = Pick<ModelControl, 'minimum' | 'maximum' | 'step'>;

/** Nothing for a shot without a length. */
export async function shotLength(
  backend: LocalBackend,
  clip: Clip,
  route: MediaRoute | undefined,
): Promise<ShotLength | undefined> {
  const wished = wishedLength(dataOf(clip));
  if (!isFiniteNumber(wished) || wished <= 0) return undefined;
  const range = await lengthsOf(backend, clip, route);
  return { wished, seconds: range ? nearestLength(wished, range) : wished, lengths: lengthsIn(range) };
}

const MOST_NAMED = 4;

/** All of them where they are few. */
export function lengthsIn({ minimum, maximum, step = 0 }: Range = {}): string {
  if (minimum === undefined || maximum === undefined) return '';
  const count = step > 0 ? Math.floor((maximum - minimum) / step) + 1 : Number.POSITIVE_INFINITY;
  if (count > MOST_NAMED) return `${minimum}–${maximum}`;
  return Array.from({ length: count }, (_, at) => minimum + at * step).join(', ');
}

export function nearestLength(
  wished: number,
  { minimum = 0, maximum = Number.POSITIVE_INFINITY, step }: Range,
): number {
  const onGrid = step ? minimum + Math.round((wished - minimum) / step) * step : wished;
  const last =
    step && Number.isFinite(maximum) ? minimum + Math.floor((maximum - minimum) / step) * step : maximum;
  return Number(Math.min(last, Math.max(minimum, onGrid)).toFixed(3));
}

async function lengthsOf(
  backend: LocalBackend,
  clip: Clip,
  route: MediaRoute | undefined,
): Promise<Range | undefined> {
  if (!route) return undefined;
  const { productId, providerId, modelId: id } = route;
  if (!productId) return providerMediaCapabilities('video', { id, providerId })?.duration || undefined;
  // One that can't be read is refused when it is to work, with the reason.
  const product = await readNodeModelProduct(backend, productId).catch(() => undefined);
  if (!product) return undefined;
  const data = dataOf(clip);
  const { modeId } = nodeProductSelection(product, data.mediaProductSelection, data);
  return controlsOfMode(product.capabilityProfile, modeId).find(({ nodeField }) => nodeField === 'duration');
}
