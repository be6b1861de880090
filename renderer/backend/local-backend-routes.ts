// Which server route answers which backend method.
import { failure } from '../../config/contracts/failure.ts';
import { OPERATIONS, type Operations, SERVER_OPERATIONS } from '../../config/contracts/operations/index.ts';
import { type OperationRequest, requestFor } from '../../config/contracts/operations/routes.ts';

/**
 * Without `timeoutMs` the client derives the time-out from path and method.
 */
export interface LocalBackendRequest extends OperationRequest {
  timeoutMs?: number;
}

/** The operations that a page without a host has. */
export const WEB_OPERATIONS: Operations = Object.freeze(
  Object.fromEntries(
    Object.entries<Operations[string]>({ ...OPERATIONS, ...SERVER_OPERATIONS }).filter(
      ([, operation]) => operation.route,
    ),
  ),
);

/**
 * Throws at once for an unknown method, before anything is sent. Callers that pass no `operations`
 * get the web page's set.
 */
export function routeFor(
  method: string,
  payload?: unknown,
  operations: Operations = WEB_OPERATIONS,
): LocalBackendRequest {
  // Own members only: a name such as `toString`, which every object inherits, counts as unknown.
  const operation = Object.hasOwn(operations, method) ? operations[method] : undefined;
  if (!operation) throw failure('local_backend_method_unknown', { method });
  return requestFor(operation, payload);
}
