/*
 * Checks a request to change the registry and returns the same object, now typed. Unknown keys and
 * wrong types are refused first, then combinations that contradict each other, and the baseline
 * comes last, under a code of its own. A caller who gets the baseline code therefore knows that
 * the rest of the request was well formed.
 */
import { hasOnly, isDigest, isTextUpTo } from '../../../config/contracts/json-values.ts';
import type { ModelProductConfigureRequest } from '../../../config/contracts/models/registry/registry-snapshot.ts';

const FLAGS = ['checkpointOnly', 'repairInvalid', 'mergeOverrides', 'previewOnly'] as const;
const KEYS = [
  'configuration',
  'expectedRevision',
  'expectedDigest',
  'restoreHistoryRef',
  'recordPatches',
  ...FLAGS,
];

/** Each of these ways to change the registry stands alone. */
export function requireConfigureRequest(value: unknown): ModelProductConfigureRequest {
  const ensure = (holds: boolean, code = 'MODEL_PRODUCT_CONFIG_REQUEST_INVALID') => {
    if (!holds) throw new Error(code);
  };
  ensure(hasOnly(value, KEYS));
  const request = value as ModelProductConfigureRequest;
  const { checkpointOnly, repairInvalid, mergeOverrides, restoreHistoryRef, expectedRevision } = request;
  // A key that is present but undefined counts as not given.
  const has = (key: keyof ModelProductConfigureRequest) => request[key] !== undefined;
  ensure(FLAGS.every((flag) => !has(flag) || typeof request[flag] === 'boolean'));
  ensure(!has('restoreHistoryRef') || isTextUpTo(restoreHistoryRef, 2048));
  ensure(!has('restoreHistoryRef') || !(has('configuration') || checkpointOnly || mergeOverrides));
  // A preview exists only for going back to an earlier state, and not together with a repair.
  ensure(!request.previewOnly || (has('restoreHistoryRef') && !repairInvalid));
  ensure(!mergeOverrides || !(checkpointOnly || repairInvalid));
  ensure(
    !has('recordPatches') ||
      !(
        has('configuration') ||
        has('restoreHistoryRef') ||
        checkpointOnly ||
        repairInvalid ||
        mergeOverrides
      ),
  );
  // Revision 0 is a valid baseline: it is what an installation without changes reports.
  const hasBaseline =
    Number.isSafeInteger(expectedRevision) && expectedRevision >= 0 && isDigest(request.expectedDigest);
  ensure(hasBaseline, 'MODEL_PRODUCT_CONFIG_BASELINE_REQUIRED');
  return request;
}
