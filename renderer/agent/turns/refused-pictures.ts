// Not every model can see. One that refuses a request with pictures is asked again without them, and goes by what is told of them.
// So is one that gets none by its user's settings.
import { objectOf } from '../../../config/contracts/json-values.ts';

/** Of what it was sent; other statuses speak of keys, limits and the like. */
const REFUSALS: readonly unknown[] = [400, 404, 415, 422, 500, 501];

export function refusesRequest(error: unknown): boolean {
  const { httpStatus, code } = objectOf(error);
  return REFUSALS.includes(httpStatus) || code === 'AGENT_PROVIDER_IMAGE_INPUT_DISABLED';
}
