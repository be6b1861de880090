// What the page of a paired phone offers: the operations that its way to the server lets through. Tools that need others
// find them missing, and don't show.

import type { Operations } from '../../config/contracts/operations/index.ts';
import type { Operation } from '../../config/contracts/operations/operation.ts';
import { parseRoute, queryOf } from '../../config/contracts/operations/routes.ts';
import { allowsMobileBackendRequest } from '../../config/contracts/remote/allowed-requests.ts';
import { WEB_OPERATIONS } from './local-backend-routes.ts';

/** A phone gets less of some answers, and has to say so. */
export const PHONE_VIEWS: Readonly<Record<string, Readonly<Record<string, unknown>>>> = {
  mediaInspect: { view: 'node-preview' },
  codexImageCatalog: { view: 'node-picker' },
  workflowCatalog: { agentOnly: true },
};

export const PHONE_OPERATIONS: Operations = Object.freeze(
  Object.fromEntries(
    Object.entries<Operation>(WEB_OPERATIONS).filter(([name, operation]) =>
      passes(operation, PHONE_VIEWS[name]),
    ),
  ),
);

function passes({ route = [] }: Operation, view: Readonly<Record<string, unknown>> = {}): boolean {
  const [first] = [route].flat();
  if (!first) return false;
  const { verb, path, query } = parseRoute(first as Parameters<typeof parseRoute>[0]);
  const filled = path.replaceAll(/[:*]\w+/g, 'x');
  const search = queryOf(Object.fromEntries(query.map(([name, member]) => [name, view[member]])));
  return allowsMobileBackendRequest(verb, new URL(filled + search, 'http://phone'));
}
