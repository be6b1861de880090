// A small interface for other programs of this machine: to look into projects, change a canvas and have the agent do something.
import { type Failure, finding, refusal } from '../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../config/contracts/json-values.ts';
import { PROJECTS } from '../config/contracts/operations/projects.ts';
import type { AgentRuns } from '../local-backend/agents/turns/agent-runs.ts';
import type { BridgeRequestBoundary } from './bridgeBrowserOrigins.ts';
import type { LocalBackendFacade } from './composition/local-backend-facade.ts';
import { createIntegrationTasks } from './integration-tasks.ts';
import { createIntegrationTokens } from './integration-tokens.ts';
import { json } from './json-answer.ts';
import { readBody } from './read-body.ts';
import type { BridgeRequest } from './request-target.ts';

export interface IntegrationServices {
  boundary: Pick<BridgeRequestBoundary, 'validBridgeToken'>;
  backend: Pick<LocalBackendFacade, 'answer' | 'canvasService'>;
  agentRuns: Pick<AgentRuns, 'start' | 'run' | 'cancel'>;
}

/**
 * The slash at the end matters: `route` cuts off exactly this many characters, and the endpoints
 * below are appended to it directly.
 */
export const INTEGRATION_PATH = '/api/integration/v1/';
const MAX_OPERATIONS = 100;

/**
 * Sent as it stands to whoever asks for `capabilities`. The paths for events and assets lie
 * outside the prefix and are not answered by `route`.
 */
const CAPABILITIES = Object.freeze({
  ok: true,
  schema: 'fabrio.integration.v1',
  boundary: 'loopback-only',
  authentication: 'scoped-token',
  capabilities: [
    ...['capability-discovery', 'project-list', 'canvas-read', 'canvas-transactions', 'agent-tasks'],
    ...['agent-task-events', 'agent-cancel', 'asset-read', 'asset-write', 'project-events-ws'],
  ],
  endpoints: {
    projects: `${INTEGRATION_PATH}projects`,
    canvas: `${INTEGRATION_PATH}canvas`,
    transactions: `${INTEGRATION_PATH}canvas/transactions`,
    tasks: `${INTEGRATION_PATH}agent/tasks`,
    events: '/api/events',
    assets: '/api/assets',
  },
});

/**
 * Maps the operation types that callers send to methods of the canvas service. It is also the list
 * of what is allowed: a type without an entry here never reaches the service.
 */
const EDITS = {
  'add-node': 'addNode',
  'update-node': 'updateNode',
  'delete-nodes': 'deleteNodes',
  'add-edge': 'addEdge',
  'delete-edges': 'deleteEdges',
} as const;

/**
 * What a route hands to the handler at the end. `status` and `fault` are taken off there, a
 * missing status means 200, and the other members become the body.
 */
interface Answer {
  status?: number;
  fault?: Failure;
  [member: string]: unknown;
}

/**
 * The first segment decides, before it is known whether the route exists. Whatever has no case of
 * its own, `capabilities` and unknown paths included, needs `projects:read`, so a token without it
 * gets 401 there and not 404.
 */
function scopeFor(segment: string, method: string): string {
  if (segment === 'agent') return 'agent:run';
  if (segment === 'canvas') return method === 'GET' ? 'canvas:read' : 'canvas:write';
  return segment === 'assets' ? 'assets:read' : 'projects:read';
}

/**
 * Tokens and tasks live in the memory of this one router; a second router would know neither.
 */
export function createIntegrationApiRouter({ boundary, backend, agentRuns }: IntegrationServices) {
  const tokens = createIntegrationTokens();
  const tasks = createIntegrationTasks(agentRuns);
  // Text that is no JSON throws here, which the handler answers with 400. `route` calls this after
  // its checks of the token.
  const bodyOf = async ({ req }: BridgeRequest) => objectOf(JSON.parse(await readBody(req)));

  /** Each operation is a write of its own: one that comes too late is told so, and the next still runs. */
  async function transact(body: JsonObject): Promise<Answer> {
    const operations = listOf(body.operations).map(objectOf);
    // Counted before the first write, so that a list of 0 or 101 operations changes nothing.
    if (operations.length < 1 || operations.length > MAX_OPERATIONS) {
      return { status: 400, fault: finding('integration_operations_count') };
    }
    const receipts: JsonObject[] = [];
    for (const { type, payload: given, idempotencyKey } of operations) {
      const name = textOf(type);
      // Own members only, or inherited names such as `toString` would pass.
      if (!Object.hasOwn(EDITS, name)) throw new Error(`INTEGRATION_OPERATION_UNSUPPORTED:${name}`);
      const payload = objectOf(given);
      // The payload is spread first so that the members below win. The project of the body goes
      // before that of the payload, but an operation's own revision goes before the common one:
      // with 4 in the body and 7 in the payload, 7 is expected.
      const result = await backend.canvasService[EDITS[name as keyof typeof EDITS]]({
        ...payload,
        projectId: body.projectId ?? payload.projectId,
        expectedRevision: payload.expectedRevision ?? body.expectedRevision,
        idempotencyKey: idempotencyKey ?? body.idempotencyKey,
      });
      receipts.push({ type: name, result });
    }
    return { receipts };
  }

  // Takes the segments after `agent/tasks`: an id and perhaps `events`. Undefined means that there
  // is no such route, while a known route with an unknown id gets a 404 of its own.
  function answerTask(
    method: string,
    [id = '', events, more]: readonly string[],
    after: number,
  ): Answer | undefined {
    if (more !== undefined || (events !== undefined && events !== 'events')) return undefined;
    // Decoded after the path was split, so `task%2F1` is one segment and becomes `task/1`. A
    // malformed escape throws and ends as 400.
    const known = decodeURIComponent(id);
    const isRead = method === 'GET';
    if (!isRead && (method !== 'DELETE' || events)) return undefined;
    const task = isRead ? tasks.read(known) : tasks.cancel(known);
    if (!task) return { status: 404, fault: finding('integration_task_unknown') };
    return { ...(events && { events: tasks.eventsAfter(known, after) }), task };
  }

  async function route(request: BridgeRequest): Promise<Answer> {
    const { req, method, path, url } = request;
    const place = path.slice(INTEGRATION_PATH.length);
    const [segment = '', ...rest] = place.split('/');
    const isSession = boundary.validBridgeToken(req);
    // Stands before the check of scopes, so that a scoped token can't make further tokens, not
    // even one with `*`.
    if (method === 'POST' && place === 'tokens') {
      if (!isSession) return { status: 401, fault: finding('integration_session_required') };
      const issued = tokens.issue(await bodyOf(request));
      return 'fault' in issued ? issued : { status: 201, ...issued };
    }
    const scope = scopeFor(segment, method);
    if (!isSession && !tokens.allows(req.headers['x-quillion-token'], scope)) {
      return { status: 401, fault: finding('integration_scope_missing', { scope }) };
    }
    if (method === 'GET' && place === 'capabilities') return CAPABILITIES;
    if (method === 'GET' && place === 'projects') {
      return { projects: await backend.answer(PROJECTS.projectList) };
    }
    if (method === 'GET' && place === 'canvas') {
      const projectId = url.searchParams.get('projectId') || 'default';
      return { canvas: await backend.canvasService.get(projectId) };
    }
    if (method === 'POST' && place === 'canvas/transactions') return transact(await bodyOf(request));
    if (method === 'POST' && place === 'agent/tasks') return tasks.create(await bodyOf(request));
    // A missing or unreadable number becomes 0, which is before the first event, so all of them
    // are sent.
    const after = Number(url.searchParams.get('after')) || 0;
    const [area, ...named] = rest;
    const found = segment === 'agent' && area === 'tasks' && named[0] && answerTask(method, named, after);
    return found || { status: 404, fault: finding('Integration route not found') };
  }

  // No timer clears old tokens and tasks; each request does so before it is answered. Whatever the
  // route throws becomes a 400.
  return async (request: BridgeRequest): Promise<void> => {
    tokens.prune();
    tasks.prune();
    try {
      const { status = 200, fault, ...answer } = await route(request);
      json(request.res, status, fault ? refusal(fault) : { ok: true, ...answer });
    } catch (error) {
      json(request.res, 400, refusal(error));
    }
  };
}
