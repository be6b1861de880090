// What isn't kept in the project is proven by whoever has done it: a receipt that names the very action.
import { isHostProven } from '../../../config/contracts/agents/agent-tools.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { MethodCall, MethodResult } from './agent-method.ts';

/**
 * An answer that the host needn't prove goes back as it came, without being looked at. Otherwise
 * the receipt carries the actionId, which ties it to this one call.
 */
export function withHostReceipt(
  method: string,
  pluginId: string,
  { actionId }: Pick<MethodCall, 'actionId'>,
  answer: unknown,
): MethodResult {
  if (!isHostProven(method, pluginId)) return { data: answer };
  return receipted('host-authority', method, pluginId, answer, { actionId });
}

/**
 * The receipt names the plugin without its prefix: 'plugin:notes' becomes 'notes'. It carries no
 * actionId.
 */
export const withPluginReceipt = (method: string, pluginId: string, answer: unknown): MethodResult =>
  receipted('plugin-runtime', method, pluginId.replace(/^plugin:/, ''), answer, {});

function receipted(
  type: 'host-authority' | 'plugin-runtime',
  method: string,
  pluginId: string,
  answer: unknown,
  own: object,
): MethodResult {
  // The receipt is added as a member of the answer, so text, a number or null can't carry one and
  // is an error.
  if (!isObject(answer)) {
    const code =
      type === 'host-authority' ? 'HOST_AUTHORITY_RESULT_INVALID' : 'PLUGIN_RUNTIME_RESULT_INVALID';
    throw failure(code, { text: `${code}:${method}` });
  }
  const invocationId = randomUUID();
  const hostReceipt = { type, invocationId, ...own, pluginId, method, acknowledged: true };
  // Placed after the spread, so that a hostReceipt in the answer itself is overwritten by this
  // one.
  return { data: { ...answer, hostReceipt } };
}
