/*
 * Decides whether a request to inspect weights is well formed, and throws one and the same code
 * for whatever is wrong with it. The request is about either a product or a single artifact;
 * loras, a mode and a runtime check make sense for a product alone, and parameters only along with
 * a mode.
 */
import { hasOnly, isNonEmptyText, isObject, isTextUpTo } from '../../../config/contracts/json-values.ts';
import type { ModelProductInspectRequest } from '../../../config/contracts/models/registry/registry-catalog.ts';

export const INSPECT_REQUEST_INVALID = 'MODEL_WEIGHT_INSPECTION_REQUEST_INVALID';

const MAX_NAME_LENGTH = 240;
const MAX_LORAS = 64;
const MAX_PARAMETERS = 256;
const MAX_PARAMETERS_LENGTH = 65536;

const isName = (value: unknown): boolean => isNonEmptyText(value) && isTextUpTo(value, MAX_NAME_LENGTH);

export function requireInspectRequest(value: unknown): ModelProductInspectRequest {
  if (!isInspectRequest(value)) throw new Error(INSPECT_REQUEST_INVALID);
  return value;
}

function isInspectRequest(value: unknown): value is ModelProductInspectRequest {
  const flags = ['verifyContent', 'force', 'runtimeCheck'];
  if (!hasOnly(value, ['productId', 'artifactId', 'loraIds', 'modeId', 'parameters', ...flags])) return false;
  const { productId, artifactId, loraIds, modeId, parameters, runtimeCheck } = value;
  if (!flags.every((flag) => value[flag] === undefined || typeof value[flag] === 'boolean')) return false;
  // Equal answers mean that both ids are given or neither is; exactly one has to be.
  if ((productId === undefined) === (artifactId === undefined) || !isName(productId ?? artifactId))
    return false;
  const isOfProduct = productId !== undefined;
  const areLoras = Array.isArray(loraIds) && loraIds.length <= MAX_LORAS && loraIds.every(isName);
  // The number of keys is checked before the parameters are turned into text, whose length is
  // counted in UTF-16 units, not bytes.
  return (
    (loraIds === undefined || (isOfProduct && areLoras)) &&
    (!runtimeCheck || (isOfProduct && value.verifyContent !== true)) &&
    (modeId === undefined || (isOfProduct && isName(modeId))) &&
    (parameters === undefined ||
      (modeId !== undefined &&
        isObject(parameters) &&
        Object.keys(parameters).length <= MAX_PARAMETERS &&
        JSON.stringify(parameters).length <= MAX_PARAMETERS_LENGTH))
  );
}
