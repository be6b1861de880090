import type { Operation } from '../../../config/contracts/operations/operation.ts';
import { requestFor } from '../../../config/contracts/operations/routes.ts';
import type { AgentBridgeRequestAuthority } from './server-requests.ts';

/** Has the server carry out an operation, by the route that its descriptor names. */
export function askServer(
  { invoke }: Pick<AgentBridgeRequestAuthority, 'invoke'>,
  operation: Operation,
  payload?: unknown,
): Promise<unknown> {
  const { path, method, body } = requestFor(operation, payload);
  return invoke(path, method, body);
}
