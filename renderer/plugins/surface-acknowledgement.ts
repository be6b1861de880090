// How an editor answers whoever calls it, and the form in which a call that came to nothing is told.
import { isNonBlank, isObject } from '../../config/contracts/json-values.ts';

export type SurfaceAcknowledgement =
  | { readonly ok: true; readonly data: unknown; readonly [member: string]: unknown }
  | { readonly ok: false; readonly error: { readonly code: string; readonly message: string } };

export const DEFAULT_SURFACE_TIMEOUT_MS = 30_000;
export const MAX_SURFACE_TIMEOUT_MS = 300_000;
export const refused = (code: string, message: string): SurfaceAcknowledgement => ({
  ok: false,
  error: { code, message },
});

/** The answer itself, or what is wrong with it. */
export function validateResponse(method: string, value: unknown): SurfaceAcknowledgement {
  const invalid = (fault: string) => refused('SURFACE_RESPONSE_INVALID', `${method} returned an ${fault}`);
  if (!isObject(value) || typeof value.ok !== 'boolean') return invalid('invalid acknowledgement');
  const { ok, data, error } = value;
  if (ok) {
    const isWhole = data !== undefined && data !== null && !('error' in value);
    return isWhole ? (value as SurfaceAcknowledgement) : invalid('incomplete success acknowledgement');
  }
  const isWhole = isObject(error) && isNonBlank(error.code) && isNonBlank(error.message);
  return isWhole ? (value as SurfaceAcknowledgement) : invalid('incomplete failure acknowledgement');
}
