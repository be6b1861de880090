// Answers the requests to operations: finds the one that a verb and a path mean, and has the backend carry it out. Who
// reads requests and writes answers is the pipeline.
import { failureOf, refusal } from '../config/contracts/failure.ts';
import type { Operation } from '../config/contracts/operations/operation.ts';
import { ROUTES, type RouteTable } from '../config/contracts/operations/route-table.ts';
import { payloadOf } from '../config/contracts/operations/routes.ts';
import { type BinaryFile, FOREIGN } from './binary-response.ts';
import type { LocalBackendFacade } from './composition/local-backend-facade.ts';

export type RouteResult =
  | { status: number; body: unknown }
  | { status: 200; binary: BinaryFile; headers?: Readonly<Record<string, string>> }
  | { status: number; html: string; headers: Readonly<Record<string, string>> };

export interface LocalBackendRouter {
  /** Answers null for what is no route. Errors pass to the caller, unless their operation gives them a status. */
  route(method: string, url: URL, body: unknown, fromPhone?: boolean): Promise<RouteResult | null>;
}

type Backend = Pick<LocalBackendFacade, 'answer' | 'descriptor' | 'domains' | 'methods' | 'capabilities'>;

export function createLocalBackendHttpRouter(
  backend: Backend,
  routes: RouteTable = ROUTES,
): LocalBackendRouter {
  return Object.freeze({
    async route(
      method: string,
      url: URL,
      body: unknown = {},
      fromPhone = false,
    ): Promise<RouteResult | null> {
      const { pathname, searchParams } = url;
      if (method === 'GET' && pathname === '/api/local-backend/status') {
        const { descriptor, domains, methods, capabilities } = backend;
        return { status: 200, body: { ok: true, descriptor, domains, methods, capabilities } };
      }
      const found = routes.find(method, pathname);
      if (!found) {
        const isRefused = routes.refusesOtherVerbs(pathname);
        return isRefused ? { status: 405, body: refusal('method_not_allowed') } : null;
      }
      const { operation } = found;
      try {
        const payload = payloadOf(found, searchParams, body);
        const input = operation.tellsPhones ? { ...payload, fromPhone } : payload;
        return sent(operation, await backend.answer(operation, input));
      } catch (error) {
        const status = operation.statuses?.[failureOf(error).code] ?? operation.statuses?.['*'];
        if (status === undefined) throw error;
        return { status, body: refusal(error) };
      }
    },
  });
}

/** A result as it came from its service: conflicts are results like any other. */
function sent({ sends }: Operation, result: unknown): RouteResult {
  if (sends === 'file') return { status: 200, binary: result as BinaryFile };
  if (sends === 'foreign-file') return { status: 200, binary: result as BinaryFile, headers: FOREIGN };
  if (sends !== 'html') return { status: 200, body: result };
  const { html, headers } = result as { html: string; headers: Record<string, string> };
  return { status: html ? 200 : 404, html, headers };
}
